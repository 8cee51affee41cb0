/** One payment counts once, whichever of its screens it is entered on, and two payments count twice. */
import { expect, test } from 'vitest'
import { dayText, thisMonth } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { person } from '../../testing/people'

const app = await shareTestApp()
await app.database.change(
  ({ sql }) => sql`update members set role = 'admin' where company = ${OTHER_COMPANY} and user_id = 2`,
)
/**
 * There are two of them because the questions are about what a colleague has entered. The first
 * enters an event, and the second comes with it again.
 */
const [first, second] = [
  await person(app, 'admin', OTHER_COMPANY),
  await person(app, 'manager', OTHER_COMPANY),
]
type Person = typeof first

/** What the money accounts hold. */
async function money() {
  // Earlier tests leave their money in this figure, so compare it only with a reading taken
  // before.
  return (await first.must(`GET /fin/report?period=${thisMonth()}`)).cash_bs
}

/**
 * Both lines carry the same amount, so the voucher balances. Without `twins`, the body has no such
 * key at all, which is not the same as an empty one.
 */
const voucher = (by: Person, debit: string, credit: string, amount: number, twins?: object) => {
  const items = [
    { code: debit, debit: amount, credit: 0 },
    { code: credit, debit: 0, credit: amount },
  ]
  return by.call('POST /fin/voucher', {
    period: thisMonth(),
    vdate: dayText(),
    attach: 0,
    summary: '银行流水',
    items,
    ...twins,
  })
}

/** Each road pays the same amount; a question is answered by `twins`. */
type Road<Of> = (by: Person, of: Of, twins?: object) => Promise<Answer>
/**
 * Where the server asks, `twin.id` is the key under which the next call has to give its answer.
 */
type Answer = { ok: boolean; twin?: { id: string }; msg?: string }

/**
 * Makes amounts and names unique, so that no test meets the payments of another. The patterns
 * below expect ¥1, and three digits, so it has to stay below 1000.
 */
let count = 0

/** Each ordered pair of roads. Two people enter one event, then the second one enters another. */
function tryPairs<Of>(roads: Record<string, Road<Of>>, prepare: (amount: number) => Promise<Of>) {
  // A road is also paired with itself, and both orders are tried: five roads make 25 tests, three
  // make 9.
  const pairs = Object.keys(roads).flatMap((one) => Object.keys(roads).map((other) => [one, other] as const))
  test.each(pairs)('%s, then %s', async (one, other) => {
    const amount = 1000 + ++count
    const event = await prepare(amount)
    const before = await money()
    expect(await roads[one]!(first, event)).toMatchObject({ ok: true })
    const paid = (await money()) - before
    // Money that goes out lowers the balance, so `paid` is negative for purchases and positive for
    // sales.
    expect(Math.abs(paid)).toBe(amount)

    // With empty `twins`, the server may ask about what looks the same. Without the key, as
    // further down, it books without asking.
    const again = await roads[other]!(second, event, { twins: {} })
    // Whether the second entry is asked about or turned down, no money may have moved yet. The
    // reply's message is passed along to show up if this fails.
    expect((await money()) - before, again.msg).toBe(paid)
    // Not every pair has to lead to a question. Where one comes, it is answered with `same`, and
    // the balance still must not change.
    if (again.twin) {
      expect(again.msg).toMatch(/ 已登记过 ¥1,\d{3}（.+）。是同一笔吗？/)
      const twins = { [again.twin.id]: 'same' }
      await roads[other]!(second, event, { twins })
    }
    expect((await money()) - before).toBe(paid)

    // The counterpart: another event over the very same amount. Entered without `twins`, it has to
    // be booked, which makes twice the money.
    const different = await prepare(amount)
    expect(await roads[other]!(second, different)).toMatchObject({ ok: true })
    expect((await money()) - before).toBe(2 * paid)
  })
}

const IMAGE = 'data:image/png;base64,AAAA'
const transfer = { date: '', way: '银行转账', serial: '', proof: [IMAGE] }
/**
 * Both the invoice of the payment request and the one that is registered take their number from
 * here, so no number comes up twice.
 */
let invoices = 10_000_000

/** Goods of a supplier's that were accepted, with all the papers by which somebody might pay them. */
async function bought(amount: number) {
  // The supplier is new each time. Otherwise, payments of other tests to the same one could be
  // taken for this event.
  const supplier = { kind: 'supplier', name: `金桥${++count}`, contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await first.must('POST /archive/add', supplier)
  const order = { supId, name: `钢板${count}`, qty: 1, price: amount, expectDate: dayText() }
  const blank = { unit: '个', contractNo: '', payTerm: '', terms: '' }
  const { no: po } = await first.must('POST /pur/po/save', { ...order, ...blank })
  const signed = { name: '王', img: IMAGE }
  await first.must('POST /pur/po/receive', {
    po,
    date: '',
    whId: 'WH-01',
    bin: 'A-02',
    counts: [{ ok: 1, bad: 0 }],
    photos: { delivery: [IMAGE], receipt: [IMAGE] },
    signs: { delivery: signed, receiver: signed, reviewer: signed },
  })
  const request = { po, planDate: '', budgetItem: '', memo: '' }
  const invoice = {
    type: '电子发票',
    code: '',
    no: String(++invoices),
    date: dayText(),
    amt: amount,
    img: [IMAGE],
  }
  // The same amount now gets three papers: this request, a registered invoice and an expense
  // claim. Each of them leads to its own road, while prepayments need only the supplier, and
  // vouchers only the amount.
  const { no: payment } = await first.must('POST /pur/pay/request', { ...request, invoice })
  const typed = {
    code: '',
    idate: '',
    seller: '',
    seller_taxno: '',
    check_code: '',
    category: '',
    applicant: '',
  }
  const { id } = await first.must('POST /fin/invoice/save', {
    ...typed,
    id: 0,
    itype: 'normal',
    number: String(++invoices),
    amount,
    tax: 0,
    total: '',
  })
  const { depts, items } = await first.must('GET /expense/choices')
  const claim = { dept: depts[0]!, item: items[0]!, amt: amount, memo: '' }
  const { no: expense } = await first.must('POST /expense/claim', claim)
  return { amount, supId, payment, invoice: id, expense }
}

// Along all of these roads money leaves the company. The voucher by hand names neither supplier
// nor paper, so it has only its accounts, day and amount in common with the others.
tryPairs<Awaited<ReturnType<typeof bought>>>(
  {
    '/pur/pay/confirm': (by, { payment: no, amount: cash }, twins) =>
      by.call('POST /pur/pay/confirm', { ...transfer, no, cash, ...twins }),
    '/pur/prepay/save': (by, { supId, amount: amt }, twins) =>
      by.call('POST /pur/prepay/save', {
        ...transfer,
        supId,
        po: '',
        amt,
        budgetItem: '',
        memo: '',
        ...twins,
      }),
    '/fin/invoice/to-voucher': (by, { invoice }, twins) =>
      by.call('POST /fin/invoice/to-voucher', {
        ids: [invoice],
        // What the accountant is shown as paid already is proposed.
        ...(!twins && { uses: { [invoice]: 'expense' } }),
      }),
    '/expense/claim/decide': (by, { expense: no }, twins) =>
      by.call('POST /expense/claim/decide', { no, act: 'pass', ...twins }),
    '/fin/voucher': (by, { amount }, twins) => voucher(by, '2202', '1002', amount, twins),
  },
  bought,
)

// Here money comes in. One road names the customer, one a single bill, and the voucher neither of
// them.
tryPairs<{ party: string; amount: number; bills: number[] }>(
  {
    '/sales/payment/save': (by, { party, amount }, twins) =>
      by.call('POST /sales/payment/save', {
        party,
        amount,
        way: '银行转账',
        at: '',
        note: '',
        confirmed: true,
        ...twins,
      }),
    '/ar/receive': (by, { bills, amount }, twins) =>
      by.call('POST /ar/receive', { id: bills.at(-1)!, amount: String(amount), ...twins }),
    '/fin/voucher': (by, { amount }, twins) => voucher(by, '1002', '1122', amount, twins),
  },
  owing,
)

/** A customer with two open bills of this amount. */
async function owing(amount: number) {
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party, n: name } = await first.must('POST /bizdata/customer/save', {
    ...blank,
    n: `宏达${++count}`,
  })
  const bills = []
  // With a second bill open, the customer still owes something after the first payment. A repeated
  // one can't be turned down merely because nothing is left to pay.
  for (const _ of [1, 2]) bills.push((await first.must('POST /ar/save', bill(name, amount))).id)
  return { party, name, amount, bills }
}

const bill = (customer: string, amount: number, order_no = '') => {
  const texts = { received: '', order_no, invoice_no: '', bill_date: dayText(), due_date: '' }
  return { id: 0, customer, amount: String(amount), ...texts }
}

test.each(['typed first', 'typed afterwards'])(
  'what is typed as received and entered as a payment: %s',
  async (order) => {
    const { party, amount, bills } = await owing(1000 + ++count)
    // This road edits the bill itself: `was` holds the figure before the edit, and `now` the one
    // after it.
    const typed = (twins?: object): Promise<Answer> =>
      first.call('POST /ar/save', {
        id: bills[1]!,
        was: { received: 0 },
        now: { received: amount },
        ...twins,
      })
    const paid = (twins?: object): Promise<Answer> =>
      second.call('POST /sales/payment/save', {
        party,
        amount,
        way: '现金',
        at: '',
        note: '',
        confirmed: true,
        ...twins,
      })
    // Both orders share one body. Whichever comes second has to ask.
    const [one, other] = order === 'typed first' ? [typed, paid] : [paid, typed]
    expect(await one()).toMatchObject({ ok: true })
    const asked = await other({ twins: {} })
    expect(asked.msg).toMatch(/已.+¥1,\d{3}.+是同一笔吗？/)
    const same = await other({ twins: { [asked.twin!.id]: 'same' } })
    // The replies differ by order. A payment that was already typed as received is dropped with a
    // message, while typing what a payment has brought is accepted.
    expect(same).toMatchObject(order === 'typed first' ? { msg: '已经登记过，没有重复登记' } : { ok: true })
    const back = async () =>
      (await first.must('GET /sales/customer-names')).find((each: { id: string }) => each.id === party)!.back
    // Either way the customer has paid this amount once; counted twice, it would be double.
    expect(await back()).toBe(amount)
  },
)

test('a bill that two people type counts once, and goes on with the delivery of its order', async () => {
  // Only the customer is needed here. Bills of 7 can't be mistaken for the one of 5000.
  const { name } = await owing(7)
  await first.must('POST /ar/save', bill(name, 5000))
  const asked = await second.call('POST /ar/save', { ...bill(name, 5000), twins: {} })
  expect(asked).toMatchObject({ ok: false, twin: { drops: true } })
  expect(asked.msg).toContain('已登记过')
  // The same bill without `twins` is stored as a second one, so a customer may well have two
  // alike.
  expect(await second.call('POST /ar/save', bill(name, 5000))).toMatchObject({ ok: true })

  // Half of it was paid ahead, and another bill of the order is for its transport.
  const { party } = await owing(8)
  // 100 pieces at 60 come to 6000, the amount of the bill that is typed ahead of the delivery.
  const items = [{ product_code: '', product_name: '支架', unit: '件', qty: 100, price: 60 }]
  const texts = { customer_name: '', order_date: '', deliver_date: '' }
  // The customer's number is the party's id without its first two characters.
  const { id: order_id, order_no } = (await first.must('POST /so/save', {
    customer_id: Number(party.slice(2)),
    ...texts,
    items,
  })) as { id: number; order_no: string }
  const customer = (await first.must('GET /sales/customer-names')).find(
    (each: { id: string }) => each.id === party,
  )!.name
  const { id: ahead } = await first.must('POST /ar/save', bill(customer, 6000, order_no))
  await first.must('POST /ar/receive', { id: ahead, amount: '3000' })
  const { id: transport } = await first.must('POST /ar/save', bill(customer, 500, order_no))
  // The work orders come into being with the first call, so the order is read again afterwards to
  // learn their ids. All 100 pieces have to be finished before they can be delivered.
  const { wos } = await first
    .must(`POST /so/to-wo`, { order_id })
    .then(() => first.must(`GET /so/detail?id=${order_id}`))
  await first.must('POST /wo/finish', { wo_id: wos[0]!.id, good_qty: 100, bad_qty: 0 })
  expect(await second.call('POST /so/deliver', { order_id, twins: {} })).toMatchObject({ ok: true })
  const { list } = await first.must('GET /ar/list')
  const own = list.filter((each: { order_no: string }) => each.order_no === order_no)
  // Two bills and not three: the delivery went on with the one of 6000 and kept the 3000 received.
  // The transport bill has another amount and is left alone.
  expect(own).toMatchObject([
    { id: transport, bal: 500 },
    { amount: 6000, received: 3000 },
  ])

  // Also after the delivery, typing the order's bill once more has to raise the question.
  const late = await second.call('POST /ar/save', { ...bill(customer, 6000, order_no), twins: {} })
  expect(late.msg).toContain('已登记过')
})

test('an asset that a colleague has registered is asked about, and a claim shows the document of the same expense', async () => {
  const texts = { cat: 'machine', spec: '', buy_date: dayText(), use_dept: '', location: '', keeper: '' }
  const asset = { id: 0, name: '激光机', ...texts, origin_value: 90_000, dep_years: 10, salvage_rate: 5 }
  await first.must('POST /fin/asset/save', asset)
  const asked = await second.call('POST /fin/asset/save', { ...asset, twins: {} })
  expect(asked.msg).toContain('岚峪已登记 FA-0001 激光机（原值 ¥90,000')
  // Two machines of one kind are possible, so without `twins` the second is registered.
  expect(await second.call('POST /fin/asset/save', asset)).toMatchObject({ ok: true })

  const { depts, items } = await first.must('GET /expense/choices')
  const [dept, item] = [depts[0]!, items[0]!]
  // Department, item and amount are the same as in the claim below. By these the claim can point
  // to the document, although different people entered them.
  const quick = { name: '李小满', dept, item, amt: 321, date: dayText(), reason: '车票', attach: [] }
  const noInvoice = { reason: '其他', memo: '路边摊' }
  const { no: document } = await second.must('POST /expense/reimburse', { ...quick, noInvoice })
  const { no } = await first.must('POST /expense/claim', { dept, item, amt: 321, memo: '' })
  const { list } = await second.must('GET /expense/claims')
  const own = list.find((claim: { no: string }) => claim.no === no)
  expect(own).toMatchObject({ alike: { no: document } })

  // The manager's claim is passed and paid. What is paid out for the document was the same money.
  await second.must('POST /expense/claim/decide', { no, act: 'pass' })
  // Read after the claim was paid, so the payment for the document must add nothing to it.
  const before = await money()
  const proof = { amt: 321, date: dayText(), way: '现金', serial: '', imgs: [IMAGE] }
  const questions: string[] = []
  // Goes through the approval step by step. State and step are read anew after each decision, and
  // the loop ends when the document no longer waits for one.
  for (let { st, step } = await first.must(`GET /approval/doc?no=${document}`); st === '待审批';) {
    const decision = { no: document, step, ok: true, op: '', proof }
    const reply: Answer = await first.call('POST /approval/decide', { ...decision, twins: {} })
    const twins = reply.twin ? { [reply.twin.id]: 'same' } : {}
    if (reply.twin) questions.push(reply.msg!)
    // Without a question, the first call has already decided the step, and a second one would hit
    // the next. Only an open question needs the call again, with its answer.
    if (reply.twin) await first.must('POST /approval/decide', { ...decision, twins })
    ;({ st, step } = await first.must(`GET /approval/doc?no=${document}`))
  }
  // Over all the steps, the question comes exactly once.
  expect(questions).toEqual([expect.stringMatching(/^陈国梁 已登记过 ¥321/)])
  expect(await money()).toBe(before)
})

test('of a bank statement that was booked in one voucher, each payment gives way alone', async () => {
  const amounts = [1000 + ++count, 2000 + ++count]
  const parties = [await owing(amounts[0]!), await owing(amounts[1]!)]
  const before = await money()
  // The voucher has a debit line for each payment but a single credit for their sum. With 1105 and
  // 2106, that one is 3211, which matches neither payment.
  const items = [
    ...amounts.map((debit) => ({ code: '1002', debit, credit: 0 })),
    { code: '1122', debit: 0, credit: amounts[0]! + amounts[1]! },
  ]
  const statement = { period: thisMonth(), vdate: dayText(), attach: 0, summary: '银行流水', items }
  await second.must('POST /fin/voucher', statement)
  for (const { party, amount } of parties) {
    const payment = { party, amount, way: '银行转账', at: '', note: '', confirmed: true }
    const asked: Answer = await first.call('POST /sales/payment/save', { ...payment, twins: {} })
    expect(asked.msg).toMatch(/^陈国梁 已登记过 ¥/)
    await first.must('POST /sales/payment/save', { ...payment, twins: { [asked.twin!.id]: 'same' } })
    // Checked after each payment: the first must not use up the whole voucher, or the second would
    // find no twin and be booked on top.
    expect((await money()) - before).toBe(amounts[0]! + amounts[1]!)
  }
})
