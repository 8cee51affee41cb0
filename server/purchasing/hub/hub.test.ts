/*
 * Drives the purchasing hub through its HTTP endpoints, from order to shipment, receipt, payment
 * request, offset and payment, and checks the totals, stock and ledger that follow. Nearly all
 * tests share one app and one company, so records pile up and the order of the tests matters: the
 * first reads the bare demonstration data, and later ones use other suppliers or goods, or compare
 * with a snapshot. Small builders make the request bodies, and their `seen` part tells the server
 * what the sender's form last showed. The two tests about exact sums open companies of their own.
 */
import { expect, test } from 'vitest'
import { exceeds } from '../../../api/purchasing/amounts'
import type { Figures, Order, OrderFile } from '../../../api/purchasing/hub/records'
import { HUB_ORDER_STATES } from '../../../api/purchasing/hub/states'
import { dayText, thisMonth } from '../../../api/times'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { bookedFor } from '../../testing/books'
import { openCompany } from '../../testing/company'
import { MATERIALS } from '../../warehouse/masters/materials'
import { stockRows } from '../../warehouse/stock/rows'
import { goodsToCome, orderedLines } from '../goods-to-come'
import { demoFiles, demoPayments } from './demo'
import { saveOrder } from './records'

const app = await shareTestApp()
const PICTURE = 'data:image/png;base64,AAAA'
const post = (path: string, body: object, token = app.admin) => app.call(`POST ${path}`, { token, body })
const get = async (path: string, token = app.admin): Promise<any> =>
  (await app.call(`GET ${path}`, { token })).data
// The grant is made before any test runs and stays in force for the whole file.
await post('/stock/perm/set', { user_id: 2, see_price: 1 })

/** Two people send the same at once. Exactly one of them succeeds. */
async function byBoth(path: string, body: object) {
  // The body is built once, so both senders claim to have seen the same state. Whichever is
  // handled second therefore holds an outdated `seen`.
  const sent = { ...body, twins: {} }
  const replies = await Promise.all([app.admin, app.manager].map((token) => post(path, sent, token)))
  // A plain sort compares the booleans as text, so false stands before true whichever reply won.
  // The first reply's message is shown if the expectation fails.
  expect(replies.map(({ ok }) => ok).sort(), replies[0]!.msg).toEqual([false, true])
  return replies.find(({ ok }) => ok)!.data
}

async function newOrder(supId: string, name: string, qty: number, price: number) {
  const texts = { unit: '个', contractNo: '', payTerm: '', terms: '' }
  // The count is read right before the order is sent, so an order sent singly has no unseen orders
  // to be compared with. When byBoth sends one such body twice, the second finds one unseen order
  // with the same supplier, name, quantity and price, and is refused.
  const { orders } = await get('/pur/hub')
  return { seen: { orders }, supId, name, qty, price, expectDate: dayText(), ...texts }
}

async function order(...goods: Parameters<typeof newOrder>): Promise<string> {
  return (await post('/pur/po/save', await newOrder(...goods))).data.no
}

/**
 * `receipts` is how many receipts of this order the sender knows of, so a test must raise it with
 * each one taken in, including one that had nothing but rejects. `counts` has a single entry
 * because newOrder makes orders of one line.
 */
function receipt(po: string, ok: number, bad = 0, receipts = 0) {
  const signed = { name: '王', img: PICTURE }
  const signs = { delivery: signed, receiver: signed, reviewer: signed }
  const photos = { delivery: [PICTURE], receipt: [PICTURE] }
  return {
    po,
    seen: { receipts },
    date: '',
    whId: 'WH-01',
    bin: 'A-02',
    counts: [{ ok, bad }],
    photos,
    signs,
  }
}

/**
 * `amt` is the sum on the invoice and `open` the payable sum that the form showed. They are the
 * same unless a test wants an outdated form, a part payment or an invoice that differs from the
 * goods' value.
 */
function request(po: string, amt: number, no: string, open = amt) {
  const invoice = { type: '电子发票', code: '', no, date: dayText(), amt, img: [PICTURE] }
  return { po, seen: { open }, planDate: '', budgetItem: '', memo: '', invoice }
}

const transfer = { date: '', way: '银行转账', serial: '', proof: [PICTURE] }
/**
 * `seen.prepayments` counts those of the supplier, so a second prepayment to the same supplier has
 * to override the 0.
 */
const prepayment = (supId: string, amt: number) => ({
  ...transfer,
  supId,
  seen: { prepayments: 0 },
  po: '',
  amt,
  budgetItem: '',
  memo: '',
})
const accountOf = async (supId: string) => (await get(`/pur/statement?supId=${supId}`)).account
/**
 * Gives an empty array, not a row with quantity 0, for goods that were never stocked.
 */
const stocked = async (name: string) =>
  (await stockRows({ sql: app.database.sql, session: { company: COMPANY } })).filter(
    (row) => row.name === name,
  )

// Has to run first, since the other tests of this company add to these totals. Quantities are kept
// apart by unit, while amounts are one sum.
test('the demonstration company’s totals follow from its records', async () => {
  expect(await get('/pur/hub')).toEqual({
    orders: 3,
    awaiting: 3,
    payableOrders: 1,
    paid: 45_504,
    settled: 45_504,
    receipts: 2,
    accepted: [
      { qty: 398, unit: '令' },
      { qty: 37_920, unit: '个' },
    ],
    notes: 2,
    payments: 1,
    prepayments: 2,
    transit: {
      qty: [
        { qty: 302, unit: '令' },
        { qty: 40, unit: 'kg' },
      ],
      amt: 26_156,
      count: 2,
      overdue: 1,
      unshipped: [
        { qty: 80, unit: '个' },
        { qty: 40, unit: 'kg' },
      ],
    },
  })
})

// The figures run through the whole test: 350 ordered at 14.6 make 5110, and the 95 + 95 good
// pieces of the first two receipts make 190 × 14.6 = 2774 payable.
test('every step from the order to the payment counts once when two people send it', async () => {
  const { no: po } = await byBoth('/pur/po/save', await newOrder('S003', '哑膜', 350, 14.6))
  // The demonstration company already has three orders, so the next count is 4, padded to three
  // digits.
  expect(po).toMatch(/^PO-\d{4}-004$/)
  await byBoth('/pur/po/ship', {
    po,
    seen: { shipments: 0 },
    date: '',
    eta: '',
    carrier: '',
    tracking: '',
    quantities: [110],
  })
  await byBoth('/pur/po/receive', receipt(po, 95))
  // The second receipt names one receipt as seen. Together the two bring 220 pieces though 110
  // were shipped: what was ordered sets the bound here, not what was announced as shipped.
  await byBoth('/pur/po/receive', receipt(po, 95, 30, 1))
  // The newest inspection comes first. Its quantity holds good and bad pieces together, 95 + 30 =
  // 125.
  expect((await get('/qc/insp/list?limit=2')).list).toMatchObject([
    { source_type: 'purchase', result: '部分合格', qty: 125, ng_qty: 30 },
    { result: '合格', qty: 95 },
  ])
  const delivered = { vid: 'S003', tried: [{ unit: '个', all: 220, good: 190, reports: 2 }] }
  expect(await get('/pur/receipt/quality')).toContainEqual(expect.objectContaining(delivered))
  // The 30 rejected pieces don't reach the stock, which holds 95 + 95 = 190.
  const [film] = await stocked('哑膜')
  expect(film).toMatchObject({ qty: 190, loc: 'A-02', cat: '采购入库', unit: '个' })
  // What nobody had entered is worth what was paid for it.
  const company = { sql: app.database.sql, session: { company: COMPANY } }
  expect(await MATERIALS.get(company, film!.sku)).toMatchObject({ name: '哑膜', price: 14.6 })

  await byBoth('/pur/prepay/save', prepayment('S003', 900))
  // This form still shows 95 × 14.6 = 1387, the value of the first receipt alone. The refusal
  // names the present sum, so that the user can decide anew.
  expect((await post('/pur/pay/request', request(po, 2774, '10000001', 1387))).msg).toContain(
    '可付金额已变为 ¥2,774',
  )
  // Different invoice numbers make these two distinct requests, not a repeated one. Still one
  // alone can win, because it claims the whole 2774.
  const rivals = await Promise.all(
    ['10000001', '10000002'].map((no) => post('/pur/pay/request', request(po, 2774, no))),
  )
  expect(rivals.filter(({ ok }) => ok)).toHaveLength(1)
  // Either invoice may have won, so its number is taken from the reply for the later check that it
  // can't be used again.
  const { no, invoice } = rivals.find(({ ok }) => ok)!.data

  // No money has gone out yet.
  expect(await accountOf('S003')).toMatchObject({ recv: 2774, paid: 0, payable: 2774 })
  // Each offset names the total offset so far, first 0 and then 400. That lets two equal offsets
  // be told from one that was sent twice.
  await byBoth('/pur/pay/offset', { no, seen: { offset: 0 }, amt: 400 })
  await byBoth('/pur/pay/offset', { no, seen: { offset: 400 }, amt: 500 })
  const toPay = async () => {
    const { groups } = (await app.call('GET /todo/board', { token: app.admin })).data!
    return groups.flatMap((group) => (group.type === 'payment' ? group.items : []))
  }
  // The cashier's list shows what is left to transfer: 2774 - 400 - 500 = 1874.
  expect(await toPay()).toContainEqual(expect.objectContaining({ no, amt: 1874 }))
  // The cash is right here and only the offset is outdated, so this shows that `seen` is checked
  // by itself. The next request has it the other way round.
  expect(
    (await post('/pur/pay/confirm', { ...transfer, no, seen: { offset: 0 }, cash: 1874 })).msg,
  ).toContain('刚被冲抵')
  expect(
    (await post('/pur/pay/confirm', { ...transfer, no, seen: { offset: 900 }, cash: 2774 })).msg,
  ).toContain('超过应付 ¥1,874')
  // The reply gives the payment's full amount, the 900 offset included, not the 1874 of cash.
  expect(
    await byBoth('/pur/pay/confirm', { ...transfer, no, seen: { offset: 900 }, cash: 1874 }),
  ).toMatchObject({
    amt: 2774,
  })
  expect(await toPay()).not.toContainEqual(expect.objectContaining({ no }))
  expect(await accountOf('S003')).toMatchObject({
    amt: 5110,
    recv: 2774,
    paid: 2774,
    payable: 0,
    preBal: 0,
  })

  // The last 160 good pieces complete the order, as 190 + 160 = 350. The 30 rejects don't count
  // towards it, or the order would have room for just 130.
  await post('/pur/po/receive', receipt(po, 160, 0, 2))
  // The sum is right, 160 × 14.6 = 2336, which leaves the used invoice number as the reason for
  // the refusal.
  expect((await post('/pur/pay/request', request(po, 2336, invoice.no))).msg).toContain(`已用于付款单 ${no}`)
  expect(await get(`/approval/invoice?no=${invoice.no}`, app.staff)).toEqual({ used: no })
  const { order: stored, receipts } = await get(`/pur/po/detail?no=${po}`)
  expect(stored.st).toBe('已验收')
  // The signature went in as a data URL. What the record holds is an address that the app itself
  // answers with the picture.
  expect((await app.fastify.inject(receipts[0].signs.reviewer.img)).headers['content-type']).toBe('image/png')
})

// The order is first brought to the state of partial receipt and given a payment order, since
// offset and confirm need one to be refused on.
test('nothing of an order whose state forbids it is shipped, received or paid, but its goods are asked for', async () => {
  const po = await order('S002', '封口贴', 50, 2)
  await post('/pur/po/receive', receipt(po, 20))
  const { no } = (await post('/pur/pay/request', request(po, 40, '90000002'))).data
  // The table of states is shared by the server code in this same process, so changing it here
  // changes what the endpoints allow. The optional type is what lets TypeScript accept the delete.
  const state: { placed?: true } = HUB_ORDER_STATES['部分验收']
  delete state.placed
  try {
    const ship = { po, date: '', eta: '', carrier: '', tracking: '', quantities: [30] }
    for (const [path, body] of [
      ['/pur/po/ship', ship],
      ['/pur/po/receive', receipt(po, 30, 0, 1)],
      ['/pur/pay/request', request(po, 60, '90000001', 0)],
      ['/pur/pay/offset', { no, seen: { offset: 0 }, amt: 10 }],
      ['/pur/pay/confirm', { ...transfer, no, seen: { offset: 0 }, cash: 40 }],
      ['/pur/prepay/save', { ...prepayment('S002', 10), po }],
    ] as const)
      expect((await post(path, body)).msg, path).toContain('不能发货、验收或付款')
    // The state forbids acting on the order, but its remaining 50 - 20 = 30 pieces are still
    // reported as to come, marked as not placed.
    const lines = await orderedLines({ sql: app.database.sql, session: { company: COMPANY } })
    expect(lines.find((line) => line.no === po)).toMatchObject({ toCome: 30, placed: false })
  } finally {
    // Put back even when an expectation fails, as the tests below take further goods in on partly
    // received orders.
    state.placed = true
  }
})

test('what never comes of an order is no longer awaited, and what came is still paid', async () => {
  // Earlier tests left open orders in this company, so the overview is compared by its change and
  // not by its totals.
  const before = (await get('/chain/overview')).purchase
  const company = { sql: app.database.sql, session: { company: COMPANY } }
  const po = await order('S002', '护角', 100, 10)
  const ship = { po, seen: { shipments: 0 }, date: '', eta: '', carrier: '', tracking: '', quantities: [100] }
  await post('/pur/po/ship', ship)
  await post('/pur/po/receive', receipt(po, 95))
  // The order was typed by name alone. Its stock number is read from the stock, which has the
  // goods once the first receipt is in.
  const [goods] = await stocked('护角')
  // Goods of which nothing is to come may be absent from the map, which counts as 0.
  const coming = async () => (await goodsToCome(company)).get(goods!.sku)?.qty ?? 0
  expect(await coming()).toBe(5)
  const trade = async () => {
    const { open_orders, open_amount, month_amount } = (await get('/chain/overview')).purchase
    return [
      open_orders - before.open_orders,
      open_amount - before.open_amount,
      month_amount - before.month_amount,
    ]
  }
  // One more open order, with 5 missing pieces at 10 still open, out of 100 × 10 ordered this
  // month.
  expect(await trade()).toEqual([1, 50, 1000])
  await byBoth('/pur/po/end', { no: po })
  expect(await coming()).toBe(0)
  // Ending the order takes the missing 50 out of the month's purchases too, leaving 95 × 10 = 950.
  expect(await trade()).toEqual([0, 0, 950])
  const { rows } = await get('/pur/po/list')
  const figures = { isFull: true, transitQty: 0, unshipped: 0, payable: 950 }
  expect(rows.find((row: Order) => row.no === po)).toMatchObject(figures)
  const ended = { no: po, st: '不再到货' }
  expect((await get('/pur/statement?supId=S002')).orders).toContainEqual(expect.objectContaining(ended))
  // What was on the road may arrive all the same, and no more than that.
  expect((await post('/pur/po/receive', receipt(po, 6, 0, 1))).msg).toContain('待收 5')
  // The late goods are taken in, yet the order keeps its ended state instead of turning into a
  // fully received one.
  expect(await post('/pur/po/receive', receipt(po, 5, 0, 1))).toMatchObject({ ok: true })
  expect((await get(`/pur/po/detail?no=${po}`)).order.st).toBe('不再到货')
  // The five late pieces are payable as well: 950 + 50 = 1000.
  expect((await post('/pur/pay/request', request(po, 1000, '30000009'))).ok).toBe(true)
})

test('paying less opens the difference again, and a prepayment may settle a payment order wholly', async () => {
  const po = await order('S004', '纸箱', 100, 10)
  // Three stages are told apart: no receipt at all, a receipt with nothing but rejects, and goods
  // in stock. Only the last can be paid for.
  expect((await post('/pur/pay/request', request(po, 0, '20000001'))).msg).toBe('尚无验收单，无法生成付款单')
  expect((await post('/pur/po/receive', receipt(po, 0, 5))).data).toMatchObject({ isStocked: false })
  expect((await post('/pur/pay/request', request(po, 0, '20000001'))).msg).toContain('尚无入库单')
  expect(await stocked('纸箱')).toEqual([])

  // The receipt that brought 5 rejects counts as seen, and its rejects leave the full 100 to be
  // delivered.
  await post('/pur/po/receive', receipt(po, 100, 0, 1))
  const first = (await post('/pur/pay/request', request(po, 1000, '20000001'))).data
  // Cash of 0 is refused here because nothing is offset. Further down the same 0 is accepted,
  // where a prepayment covers the whole sum.
  expect(
    (await post('/pur/pay/confirm', { ...transfer, no: first.no, seen: { offset: 0 }, cash: 0 })).msg,
  ).toBe('请填写实付金额')
  await post('/pur/pay/confirm', { ...transfer, no: first.no, seen: { offset: 0 }, cash: 900 })
  // The request was for 1000 and 900 went out, so 100 is payable again and can be requested with
  // another invoice.
  expect(await accountOf('S004')).toMatchObject({ payable: 100 })

  const { no } = (await post('/pur/pay/request', request(po, 100, '20000002'))).data
  await post('/pur/prepay/save', prepayment('S004', 250))
  await post('/pur/pay/offset', { no, seen: { offset: 0 }, amt: 100 })
  expect(
    (await post('/pur/pay/confirm', { ...transfer, no, seen: { offset: 100 }, cash: 0 })).data,
  ).toMatchObject({
    amt: 100,
  })
  // Paid counts cash and offset alike, 900 + 100. Of the prepayment, 250 - 100 = 150 is left.
  expect(await accountOf('S004')).toMatchObject({ paid: 1000, payable: 0, preBal: 150 })
  // Each entry names an account with its signed amount, and the amounts cancel out. The debt of
  // 1000 is booked once, however many payments settle it.
  expect(await bookedFor(app, app.admin, '恒泰包装')).toEqual([
    '1403 1000, 2202 -1000',
    '2202 900, 1002 -900',
    '1123 250, 1002 -250',
    '2202 100, 1123 -100',
  ])

  // The purchase has booked its invoice, so the finance register doesn't pay it again.
  const blank = {
    code: '',
    idate: '',
    seller: '',
    seller_taxno: '',
    check_code: '',
    category: '',
    applicant: '',
  }
  // This carries the number of the invoice that was paid above, which is how the register finds
  // the payment and makes no voucher for it.
  const typed = { ...blank, id: 0, itype: 'special', number: '20000002', amount: 100, tax: 0, total: '' }
  await post('/fin/invoice/save', typed)
  const [entered] = (await get('/fin/invoice/list')).list
  expect(entered).toMatchObject({ number: typed.number, payment: no })
  expect((await post('/fin/invoice/to-voucher', { ids: [entered.id] })).data).toMatchObject({ created: 0 })

  // One that was posted from the register first isn't paid again.
  const { id } = (await post('/fin/invoice/save', { ...typed, number: '20000003' })).data
  await post('/fin/invoice/to-voucher', { ids: [id], uses: { [id]: 'expense' } })
  const another = await order('S004', '纸箱', 10, 10)
  await post('/pur/po/receive', receipt(another, 10))
  expect((await post('/pur/pay/request', request(another, 100, '20000003'))).msg).toContain('发票已入账')

  // What was paid ahead for the order itself is a part of its payment.
  await post('/pur/prepay/save', { ...prepayment('S004', 30), seen: { prepayments: 1 }, po: another })
  // Nobody calls offset here: the 30 prepaid for this very order is deducted as the payment order
  // is raised.
  const waiting = (await post('/pur/pay/request', request(another, 100, '20000004'))).data
  expect(waiting).toMatchObject({ amt: 100, offset: 30 })
  // A prepayment made while the payment order waits is deducted as well, 30 + 50 = 80. The amount
  // itself stays at 100.
  await post('/pur/prepay/save', { ...prepayment('S004', 50), seen: { prepayments: 2 }, po: another })
  expect(await get(`/pur/pay?no=${waiting.no}`)).toMatchObject({ amt: 100, offset: 80 })
})

test('a supplier who also buys is paid by what they owe, and with the bill of exchange that a customer gave', async () => {
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const buyer = { kind: 'supplier', name: '两头做', contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = (await post('/archive/add', buyer)).data
  const po = await order(supId, '垫片', 10, 50)
  await post('/pur/po/receive', receipt(po, 10))
  // The goods are worth 10 × 50 = 500. Naming 300 as `amt` requests a part, and the other 200 is
  // requested separately below.
  const { no } = (await post('/pur/pay/request', { ...request(po, 300, '40000001', 500), amt: 300 })).data
  const pay = (way: string, of = no, cash = 300) =>
    post('/pur/pay/confirm', { ...transfer, no: of, seen: { offset: 0 }, cash, way })
  // Offsetting against receivables finds the customer by the supplier's name, so it is refused
  // until a customer of that name exists.
  expect((await pay('抵应收')).msg).toContain('客户档案中没有「两头做」')
  const { id: party } = (await post('/bizdata/customer/save', { ...untyped, n: '两头做' })).data
  const bill = { customer: '两头做', amount: '400', received: '', order_no: '', invoice_no: '' }
  await post('/ar/save', { id: 0, ...bill, bill_date: '', due_date: '' })
  expect(await pay('抵应收')).toMatchObject({ ok: true })
  const second = (await post('/pur/pay/request', request(po, 200, '40000002'))).data
  // The first offset used 300 of the customer's debt of 400, which leaves 100 against the 200
  // wanted.
  expect((await pay('抵应收', second.no, 200)).msg).toContain('应收只有 ¥100')
  expect(await pay('票据背书', second.no, 200)).toMatchObject({ ok: true })
  // Each way of paying lowers the same payable account against another one: 1122 for the
  // customer's debt, 1121 for the endorsed bill.
  expect(await bookedFor(app, app.admin, '两头做')).toEqual([
    '1403 500, 2202 -500',
    '2202 300, 1122 -300',
    '2202 200, 1121 -200',
  ])
  expect(await accountOf(supId)).toMatchObject({ paid: 500, payable: 0 })
  const [receipted] = (await get('/ar/list')).list.filter(({ customer }: any) => customer === '两头做')
  const [offset] = await get(`/ar/receipts?id=${receipted.id}`)
  // The receipt belongs to a purchase payment. Undoing it from the sales side would bring back the
  // customer's debt while the supplier still counted as paid, so the user is sent to the purchase
  // side.
  expect((await post('/sales/payment/undo', { no: offset.no, isWithDebt: true })).msg).toContain(
    '请在「采购付款」撤回',
  )
  // Both come back together, and the cashier offsets them once more.
  expect(await post('/pur/pay/confirm/undo', { no })).toMatchObject({ ok: true })
  expect(await get(`/ar/receipts?id=${receipted.id}`)).toEqual([])
  // The undoing adds an entry with opposite signs and leaves the first one standing.
  expect((await bookedFor(app, app.admin, '两头做')).at(-1)).toBe('2202 -300, 1122 300')
  expect(await pay('抵应收')).toMatchObject({ ok: true })
  expect(party).toBeTruthy()

  // A dearer invoice raises what the goods have cost, and no later debt falls by it.
  const dearer = await order(supId, '垫圈', 10, 10)
  await post('/pur/po/receive', receipt(dearer, 10))
  // The form saw 100 payable and the invoice says 130. The difference of 30 is booked to the goods
  // as the payment is confirmed.
  const { no: third } = (await post('/pur/pay/request', request(dearer, 130, '40000003', 100))).data
  expect(await pay('银行转账', third, 130)).toMatchObject({ ok: true })
  expect((await bookedFor(app, app.admin, '两头做')).slice(-2)).toEqual([
    '2202 130, 1002 -130',
    '1403 30, 2202 -30',
  ])
  // The dearer invoice raises what was received too: 500 + 130 = 630. Otherwise the account would
  // show 30 overpaid.
  expect(await accountOf(supId)).toMatchObject({ recv: 630, paid: 630, payable: 0 })

  // So does that of the second delivery, where the first one is paid. What its invoice doesn't tell isn't paid.
  const parts = await order(supId, '垫圈', 10, 10)
  await post('/pur/po/receive', receipt(parts, 6))
  await pay('银行转账', (await post('/pur/pay/request', request(parts, 60, '40000004'))).data.no, 60)
  // The second delivery is worth 4 × 10 = 40 and is invoiced at 44, so 44 is the bound for its
  // payment, and the total becomes 630 + 60 + 44 = 734.
  await post('/pur/po/receive', receipt(parts, 4, 0, 1))
  const { no: last } = (await post('/pur/pay/request', request(parts, 44, '40000005', 40))).data
  expect((await pay('银行转账', last, 45)).msg).toContain('超过应付 ¥44')
  expect(await pay('银行转账', last, 44)).toMatchObject({ ok: true })
  expect(await accountOf(supId)).toMatchObject({ recv: 734, paid: 734, payable: 0 })
})

test('a crowd stocks a delivery, spends a prepayment and pays a debt only once', async () => {
  // Sends every body three times at the same moment. Refusals are expected, but a server error
  // isn't, so a clash inside the database can't pass for a refusal.
  const crowd = async (path: string, bodies: object[]) => {
    const replies = await Promise.all([...bodies, ...bodies, ...bodies].map((body) => post(path, body)))
    expect(replies.filter(({ status }) => status >= 500)).toEqual([])
    return replies.filter(({ ok }) => ok).map(({ data }) => data)
  }
  const { id } = (
    await post('/archive/add', {
      kind: 'supplier',
      name: '众人纸业',
      contact: '',
      tel: '',
      addr: '',
      tag: '',
    })
  ).data
  // The same order again is taken from who has seen the first.
  const orders: string[] = []
  // The orders are raised one after another, so each reads a fresh count. It also leaves the
  // numbers ascending, on which the comparison with the sorted payments relies.
  for (let count = 0; count < 4; count++) orders.push(await order(id, '灰板', 100, 10))

  expect(
    await crowd(
      '/pur/po/receive',
      orders.map((po) => receipt(po, 30)),
    ),
  ).toHaveLength(4)
  // Twelve requests arrive, and one for each of the four orders counts: 4 × 30 = 120 in a single
  // stock row.
  expect(await stocked('灰板')).toMatchObject([{ qty: 120 }])

  // One invoice number for four orders: a single order gets it, and which one is left open.
  const [first] = await crowd(
    '/pur/pay/request',
    orders.map((po) => request(po, 300, '40000000')),
  )
  // Two further invoices compete for each order, numbered from 40000010 to 40000023. The order
  // that won above has nothing left to request, so three more payments come of this.
  const invoices = orders.flatMap((po, at) => [1, 2].map((other) => request(po, 300, `400000${other}${at}`)))
  const payments = [first, ...(await crowd('/pur/pay/request', invoices))]
  expect(payments.map(({ po }) => po).sort()).toEqual(orders)

  await post('/pur/prepay/save', prepayment(id, 300.01))
  const offsets = (amt: number) => payments.map(({ no }) => ({ no, seen: { offset: 0 }, amt }))
  // The prepayment of 300.01 covers 300 once. The other payments then find a single fen.
  expect(await crowd('/pur/pay/offset', offsets(300))).toHaveLength(1)
  // One fen is left, and two are within the tolerance.
  expect(await crowd('/pur/pay/offset', offsets(0.02))).toHaveLength(1)

  const proofs = []
  for (const { no } of payments) {
    // Which payments got an offset depends on the race, so it is read back and the cash made up to
    // 300. Where the prepayment covered everything, the cash is 0.
    const { offset } = await get(`/pur/pay?no=${no}`)
    proofs.push({ ...transfer, no, seen: { offset }, cash: 300 - offset })
  }
  expect(await crowd('/pur/pay/confirm', proofs)).toHaveLength(4)
  expect(await accountOf(id)).toMatchObject({ recv: 1200, paid: 1200, payable: 0, preBal: 0 })
})

// Has to run before the roles are tested, because that test leaves the staff user with the price
// right.
test('no price reaches who lacks the price right, and no record another company', async () => {
  const { no: po } = (await get('/pur/po/list')).rows[0]
  const reads = 'hub po/list po/detail po/numbers po/suppliers inbound pay accounts statement'.split(' ')
  for (const path of reads) {
    expect((await app.call(`GET /pur/${path}?no=${po}`, { token: app.staff })).status, path).toBe(403)
  }
  const lists =
    'purchases vendors supplierQuotations priceBook goodsReceipts inboundNotes supplierPayments prepayments'
  // The names become query keys without values, as in `purchases=&vendors=`.
  const mirrored = JSON.stringify(await get(`/lists?${lists.replaceAll(' ', '=&')}=`, app.staff))
  // Shows that the lists do hold orders, without which the missing prices below would prove
  // nothing. The pattern takes the quotes along, so it matches whole keys such as "price" and not
  // "priceBook".
  expect(mirrored).toContain('PO-3301')
  expect(mirrored).not.toMatch(/"(price|amt|paid|p|photos)"/)

  const stranger = await app.signIn('admin', OTHER_COMPANY)
  expect(await get(`/pur/po/detail?no=${po}`, stranger)).toBeNull()
  expect((await post('/pur/po/receive', receipt(po, 1), stranger)).msg).toBe('单据不存在')
})

// Each row gives a role's name, its permissions and the paths it may change. The paths stand in
// the same order as in `paths` below, since the filtered result is compared as a list.
test.each([
  ['an onlooker', ['wms.view', 'erp.view', 'fin.view'], []],
  ['a storekeeper', ['wms.edit'], ['po/save', 'po/receive', 'vendor/save']],
  ['a buyer', ['erp.edit', 'wms.view'], ['po/save', 'po/receive', 'vendor/save', 'pay/request']],
  ['a cashier', ['fin.edit'], ['pay/request', 'pay/offset', 'pay/confirm', 'prepay/save']],
])(
  '%s with the price right reads the hub, and changes only what the role may',
  async (name, perms, allowed) => {
    await post('/perm/role/save', { id: 0, name, perms, note: '' })
    const { id } = (await get('/perm/roles')).find((role: { name: string }) => role.name === name)
    await post('/perm/assign', { uid: 3, roleId: id })
    const paths = 'po/save po/receive vendor/save pay/request pay/offset pay/confirm prepay/save'.split(' ')
    // Empty bodies are enough, as any status but 403 means that the right was there. Promise.all
    // keeps the order of the paths, so the reply at an index belongs to the path there.
    const admitted = async (see_price: number) => {
      await post('/stock/perm/set', { user_id: 3, see_price })
      const replies = await Promise.all(paths.map((path) => post(`/pur/${path}`, {}, app.staff)))
      return paths.filter((_, at) => replies[at]!.status !== 403)
    }
    // Goods are taken in by quantities alone.
    expect(await admitted(0)).toEqual(allowed.filter((path) => path === 'po/receive'))
    expect(await admitted(1)).toEqual(allowed)
    expect(await get('/pur/hub', app.staff)).toHaveProperty('orders')
  },
)

// Both are the first shipment of their order, so numbers counted within an order would be the
// same.
test('shipments of different orders never share a number', async () => {
  const orders = [await order('S003', '亮膜', 10, 1), await order('S003', '磨砂膜', 10, 1)]
  const numbers = []
  for (const po of orders) {
    const texts = { date: '', eta: '', carrier: '', tracking: '' }
    numbers.push(
      (await post('/pur/po/ship', { po, seen: { shipments: 0 }, quantities: [5], ...texts })).data.no,
    )
  }
  expect(numbers[0]).toMatch(/^SH-\d{4}-\d{3}$/)
  expect(numbers[1]).not.toBe(numbers[0])
})

test('the head counts as payable exactly the orders that the list shows so, to the fen', async () => {
  // A company of its own keeps the counts exact. The `get` taken from it hides the helper of the
  // same name above.
  const { inside, get } = await openCompany(app, 731)
  const [{ order, receipts }] = demoFiles().filter((file) => file.receipts.length) as [OrderFile]
  const [payment] = demoPayments()
  const [line] = receipts[0]!.lines
  // The records are written directly, because the endpoints would refuse some of these pairs, such
  // as 5 paid for 4.
  await inside(async (change) => {
    // Each pair is what was accepted and what was paid. Binary fractions put 0.03 - 0.02 a little above a fen.
    for (const [count, [payable, paid]] of [
      [0.03, 0.02],
      [1.1, 1.09],
      [1.11, 1.09],
      [5, 5],
      [4, 5],
      [8, 0],
    ].entries()) {
      const no = `PO-${count}`
      // One piece at the wanted price makes the accepted value equal to `payable`.
      const items = [{ ...order.items[0]!, name: line!.name, qty: 1, price: payable! }]
      await saveOrder(change, {
        order: { ...order, no, items },
        receipts: [{ ...receipts[0]!, lines: [{ ...line!, ok: 1 }] }],
        payments: [{ ...payment!, amt: paid! }],
      })
    }
  })
  const { rows } = await get('/pur/po/list')
  const open = rows.filter(({ payable, paid }: Figures) => exceeds(payable, paid))
  // The newest comes first. PO-5 has 8 open and PO-2 two fen, while one fen open, as in PO-0 and
  // PO-1, counts as paid, and so does the overpaid PO-4.
  expect(open.map(({ no }: Order) => no)).toEqual(['PO-5', 'PO-2'])
  expect(await get('/pur/hub')).toMatchObject({ orders: 6, payableOrders: open.length })
  // However short the list, what awaits goods or money is on it.
  const waits = ({ isFull, payable, paid }: Figures) => !isFull || exceeds(payable, paid)
  const short = await get('/pur/po/list?newest=1')
  // The limit of 1 holds for the newest orders alone. Those that wait are joined to it, so the
  // result can be longer than the limit.
  expect(short.rows).toEqual(rows.filter((each: Figures, at: number) => !at || waits(each)))
  expect([short.rows.length < rows.length, short.more]).toEqual([true, true])
})

test('the hub owes its suppliers, and has prepaid them, what the books say, at every step and to the fen', async () => {
  // These `post` and `get` belong to the new company and give the data itself, without the
  // wrapping reply.
  const { post, get } = await openCompany(app, 732)
  const archive = { kind: 'supplier', name: '远山纸业', contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', archive)
  // Compares the supplier's account in the hub with the closing balances of the ledger. An account
  // without entries has no row yet and counts as 0.
  async function agrees() {
    const [account] = await get('/pur/accounts')
    const { list } = await get(`/fin/trial?period=${thisMonth()}`)
    const booked = (code: string) => list.find((row: { code: string }) => row.code === code)?.end ?? 0
    expect([account.payable, account.preBal]).toEqual([booked('2202'), booked('1123')])
    return account.payable
  }
  const texts = { unit: 'kg', contractNo: '', payTerm: '', terms: '' }
  // Prices finer than a fen make rounding matter. At 0.333 the good quantities round to 1.12 +
  // 1.05 + 1.15 = 3.32 one by one, but their total of 9.95 rounds to 3.31, so hub and books must
  // round at the same point.
  for (const [orders, price] of [0.333, 7.0005].entries()) {
    const typed = { seen: { orders }, supId, name: `料${orders}`, qty: 10, price, expectDate: dayText() }
    const { no: po } = await post('/pur/po/save', { ...typed, ...texts })
    for (const [receipts, ok] of [3.35, 3.15, 3.45].entries()) {
      await post('/pur/po/receive', receipt(po, ok, 0.05, receipts))
      await agrees()
    }
    const { payable } = (await get('/pur/po/list')).rows[0]
    const { no } = await post('/pur/pay/request', request(po, payable, `6000000${orders}`))
    const owed = await agrees()
    // Each round makes one prepayment, so the round's index is also the number already seen.
    await post('/pur/prepay/save', { ...prepayment(supId, 1.5), seen: { prepayments: orders } })
    await post('/pur/pay/offset', { no, seen: { offset: 0 }, amt: 1.11 })
    // The subtraction in the test may leave a binary remainder, so the figures are compared to ten
    // decimals, far finer than a fen.
    expect(await agrees()).toBeCloseTo(owed - 1.11, 10)
    await post('/pur/pay/confirm', { ...transfer, no, seen: { offset: 1.11 }, cash: 1.01 })
    // The cash falls short of the request on purpose. Just the 1.11 + 1.01 = 2.12 that was settled
    // leaves the debt, and the rest stays owed in both places.
    expect(await agrees()).toBeCloseTo(owed - 2.12, 10)
  }
})
