/**
 * Two months of a trading company and of one that makes its goods, entered on their screens and closed from them, against a
 * book that is kept by hand beside them.
 */
import { afterAll, expect, test, vi } from 'vitest'
import type { HealthCheck } from '../../../api/finance/ledger/health'
import type { Employee } from '../../../api/org/people'
import { dayText, lastDayOf, monthBefore } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { saveEmployee } from '../../testing/employees'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

/**
 * The tests share this one app, so their books are told apart by the company number given to
 * openBooks: 770, 772, 777, 771 and 773. A further test needs a number of its own.
 */
const app = await shareTestApp()
const IMAGE = 'data:image/png;base64,AAAA'
// The tests move the date with `on`. The real clock comes back once, after the last of them, not
// between two tests.
afterAll(() => void vi.useRealTimers())

test('the ledger, the partners’ debts and the tax equal the hand-kept book, also in the closed month', async () => {
  const company = 770
  const books = await openBooks(app, company)
  const { inside, post, get, keep, voucher, invoice } = books
  const [first, second] = books.months
  // The first code is debited, the second credited. In the hand-kept entries a positive amount is
  // a debit and a negative one a credit, so an entry adds up to zero. Amounts here are yuan, while
  // a VoucherLine on the server holds cents.
  await voucher('1002', '4001', 100_000, '股东投入')
  keep(first, { 1002: 100_000, 4001: -100_000 })
  await voucher('1001', '1002', 5000, '提取现金')
  keep(first, { 1001: 5000, 1002: -5000 })

  // Steel for the store, with its invoice.
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steelSupplier = await books.supplier('金桥钢材')
  const buy = (qty: number) => books.buy(steelSupplier, sku, qty, 113)
  await buy(40)
  // 40 sheets at 113 are 4520, tax included. Goods stand at this gross cost until their invoice is
  // entered.
  keep(first, { 1403: 4520, 2202: -4520 })
  await invoice('10000001', '金桥钢材', 4000, 520)
  // Entering the invoice also books the supplier as paid from the bank. The tax of 520 then leaves
  // the goods, so 4520 becomes 4000, or 100 a sheet, which later costs depend on.
  keep(first, { 2202: 4520, 1002: -4520 })
  keep(first, { 2221: 520, 1403: -520 })

  // Half of it is sold, invoiced, and paid in cash.
  const northern = await books.customer('北岸机械')
  const sell = (qty: number, price: number, party = northern) => books.sell(party, sku, qty, price)
  const order = await sell(20, 226)
  keep(first, { 1122: 4520, 6001: -4520 })
  expect(await get('/sales/uninvoiced')).toMatchObject([{ order, cus: '北岸机械', amount: 4520 }])
  // The amount is net: 4000 at 13 % gives 520 of tax, together the 4520 of the order. Issuing it
  // moves those 520 out of the sales, which the delivery had booked gross.
  const { id: paper } = await post('/sales/invoice/save', {
    party: northern,
    order,
    amt: 4000,
    taxRate: 13,
    title: '',
  })
  await post('/sales/invoice/issue', { id: paper })
  keep(first, { 6001: 520, 2221: -520 })
  const [bill] = (await get('/ar/list')).list
  // 20 less than the bill of 4520. The rest stays open until the receipt is corrected after the
  // month has changed.
  await post('/ar/receive', { id: bill.id, amount: '4500', way: '现金', at: dayText() })
  keep(first, { 1001: 4500, 1122: -4500 })

  // The first month is closed in the next one.
  on(`${second}-02`)
  // 20 sheets at their net cost of 100. This belongs to the first month although the date has
  // moved on, and it leaves 4520 - 520 - 2000 = 2000 in the store, the other 20 sheets.
  keep(first, { 6401: 2000, 1403: -2000 })
  expect(books.keptOn(first, '1403')).toBe(2000)

  // The cash turns out to have been 4,520, and January's wages are paid for the first time.
  const [receipt] = await get(`/ar/receipts?id=${bill.id}`)
  await post('/sales/payment/undo', { no: receipt.no })
  // Entered again under the old receipt's own date, so the difference of 20 falls into the first
  // month and not into the one in which it is typed.
  await post('/ar/receive', { id: bill.id, amount: '4520', way: '现金', at: receipt.at })
  keep(first, { 1001: 20, 1122: -20 })

  await post('/hr/emp/enrol')
  await voucher('1221', '1001', 500, '陈国梁 借支')
  keep(second, { 1221: 500, 1001: -500 })
  // The role has to be in the table before the sign-in below, whose token then saves the
  // employees.
  await inside(({ sql }) => sql`update members set role = 'admin' where company = ${company} and user_id = 3`)
  const token = await app.signIn('staff', company)
  for (const { no, name, dept } of (await get('/hr/emps')) as Employee[])
    await saveEmployee(app, token, { no, name, dept, pos: '', salary: 6000, join: '2020-01-01' })
  // Nothing has been calculated for the first month yet, so the check has to name the wages as
  // undone.
  expect(await books.faults()).toContain('工资')
  const slip = await get(`/hr/pay/slip?month=${first}&no=E002`)
  const { deduct } = slip
  // The 500 lent above are withheld through the slip's deduction, on top of whatever it held
  // before. `was` carries the value that the slip showed.
  await post('/hr/pay/edit', { month: first, no: 'E002', was: { deduct }, now: { deduct: deduct + 500 } })
  const { no: calculation } = await post('/hr/pay/submit', { month: first, dept: '全部部门', note: '' })
  // Walks a document through its approval. The answer to one decision holds the state and step for
  // the next, so the loop ends as soon as the document no longer waits, however many steps it has.
  // The proof goes along with each decision.
  async function approve(no: string, amt = 1) {
    const proof = { amt, date: dayText(), way: '银行转账', serial: '', imgs: [IMAGE] }
    for (let { st, step } = await get(`/approval/doc?no=${no}`); st === '待审批';)
      ({ st, step } = await post('/approval/decide', { no, step, ok: true, op: '', proof }))
  }
  await approve(calculation)
  const { slips } = await get(`/hr/pay/sheet?month=${first}`)
  await post('/hr/pay/pay', { month: first })
  for (const { base, ot, perf, bonus, ins, fund, tax, deduct: cut, no } of slips) {
    // The repaid loan sits inside E002's deduction but isn't a cut in pay, so it is taken out
    // before the gross wage is worked out. With a base of 6000 and no other items, a deduction of
    // 500 still gives a gross of 6000, and the bank pays 500 less.
    const repaid = no === 'E002' ? 500 : 0
    const gross = base + ot + perf + bonus - (cut - repaid)
    // The cost belongs to the month that was worked, the payment to the month in which it is made.
    // What is withheld goes to 2241 and 2221, and the loan is cleared on 1221, so the second entry
    // uses up the whole gross.
    keep(first, { 6602: gross, 2211: -gross })
    keep(second, {
      2211: gross,
      1002: -(gross - ins - fund - tax - repaid),
      2241: -(ins + fund),
      2221: -tax,
      1221: -repaid,
    })
  }

  // Goods of the purchase hub: 300 were paid ahead, and the invoice is 20 lower than the order.
  const transfer = { date: '', way: '银行转账', serial: '', proof: [IMAGE] }
  // Creates the supplier in the archive and orders one kind of goods from it. Nothing is kept by
  // hand for this, since an order alone changes no balance; that starts with a prepayment or a
  // receipt.
  async function orderAtHub(name: string, goods: { name: string; qty: number; price: number }) {
    const blank = { contact: '', tel: '', addr: '', tag: '' }
    const { id: supId } = await post('/archive/add', { kind: 'supplier', name, ...blank })
    const terms = { unit: '个', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
    const { no: po } = await post('/pur/po/save', { supId, ...goods, ...terms })
    return { supId: supId as string, po: po as string }
  }
  // Receives `ok` pieces without rejects. The callers pass the full quantity of the order, so the
  // whole price becomes a debt.
  function receiveAtHub(po: string, ok: number) {
    const signed = { name: '王', img: IMAGE }
    const signs = { delivery: signed, receiver: signed, reviewer: signed }
    const photos = { delivery: [IMAGE], receipt: [IMAGE] }
    const place = { date: '', whId: 'WH-01', bin: 'A-02' }
    return post('/pur/po/receive', { po, ...place, counts: [{ ok, bad: 0 }], photos, signs })
  }
  const { supId, po } = await orderAtHub('远山包装', { name: '木箱', qty: 10, price: 113 })
  await post('/pur/prepay/save', { ...transfer, supId, po, amt: 300, budgetItem: '', memo: '' })
  keep(second, { 1123: 300, 1002: -300 })
  await receiveAtHub(po, 10)
  keep(second, { 1403: 1130, 2202: -1130 })
  const number = '20000001'
  const paid = { type: '增值税专用发票', code: '', no: number, date: dayText(), amt: 1110, img: [IMAGE] }
  const request = { po, planDate: '', budgetItem: '', memo: '', amt: 1110, invoice: paid }
  const payment = await post('/pur/pay/request', request)
  // The request sets the prepayment off by itself: of 1110 invoiced, 300 are covered, which leaves
  // 810 to transfer.
  expect(payment).toMatchObject({ amt: 1110, offset: 300 })
  keep(second, { 2202: 300, 1123: -300 })
  // `isFinal` closes the order below its price. The debt of 1130 goes as 300 + 810 + 20, and the
  // 20 that nobody will pay come off the cost of the goods.
  await post('/pur/pay/confirm', { ...transfer, no: payment.no, cash: 810, isFinal: true })
  keep(second, { 2202: 810, 1002: -810 })
  keep(second, { 2202: 20, 1403: -20 })
  // 982.3 + 127.7 = 1110, the amount already settled. So this invoice moves its tax and pays
  // nothing a second time.
  await invoice(number, '远山包装', 982.3, 127.7)
  keep(second, { 2221: 127.7, 1403: -127.7 })
  expect((await get('/pur/accounts')).find((each: { supId: string }) => each.supId === supId)).toMatchObject({
    payable: 0,
  })

  // An employee has paid the carrier. The tax within that invoice is deducted like any other.
  const choices = await get('/expense/choices')
  const claim = {
    name: '陈国梁',
    dept: choices.depts[0],
    item: '运输费用',
    amt: 109,
    date: dayText(),
    reason: '运费',
  }
  const carrier = { no: '20000002', amt: 109, date: dayText(), imgs: [IMAGE] }
  const { no: claimed } = await post(
    '/expense/reimburse',
    { ...claim, attach: [], invoice: carrier },
    'manager',
  )
  await approve(claimed, 109)
  keep(second, { 6601: 109, 1002: -109 })
  await invoice(carrier.no, '顺达物流', 100, 9)
  // The tax of 9 leaves the account that bore the claim, here 6601 and not the goods, and 100
  // remain as the expense.
  keep(second, { 2221: 9, 6601: -9 })

  // The steel supplier delivers to the hub, too, and buys: what it owes settles that.
  await buy(10)
  keep(second, { 1403: 1130, 2202: -1130 })
  const cut = await orderAtHub('金桥钢材', { name: '锯片', qty: 1, price: 452 })
  await receiveAtHub(cut.po, 1)
  keep(second, { 1403: 452, 2202: -452 })
  // The 452 owed for the hub's delivery aren't counted here, though the ledger now has 1130 + 452
  // = 1582 open for this supplier.
  expect(await get('/pur/receipt/owed')).toBe(1130)
  await sell(2, 226, await books.customer('金桥钢材'))
  keep(second, { 1122: 452, 6001: -452 })
  const blade = { type: '增值税专用发票', code: '', no: '20000003', date: dayText(), amt: 452, img: [IMAGE] }
  const asked = { po: cut.po, planDate: '', budgetItem: '', memo: '', amt: 452, invoice: blade }
  const { no: offset } = await post('/pur/pay/request', asked)
  // Settled against what the supplier owes as a customer, so no bank account moves: 2 sheets at
  // 226 are the same 452 as the blade.
  await post('/pur/pay/confirm', { ...transfer, way: '抵应收', no: offset, cash: 452 })
  keep(second, { 2202: 452, 1122: -452 })
  expect((await get('/ar/list')).sum.bal).toBe(0)

  // A customer's bill of exchange pays for a dearer delivery.
  const ahead = { party: northern, amount: 600, way: '承兑汇票', at: '', note: '', confirmed: true }
  await post('/sales/payment/save', ahead)
  keep(second, { 1121: 600, 2203: -600 })
  const lids = await orderAtHub('南坡五金', { name: '盒盖', qty: 10, price: 50 })
  await receiveAtHub(lids.po, 10)
  keep(second, { 1403: 500, 2202: -500 })
  const lidInvoice = { ...blade, no: '20000004', amt: 500 }
  const { no: endorsed } = await post('/pur/pay/request', {
    ...asked,
    po: lids.po,
    amt: 500,
    invoice: lidInvoice,
  })
  // Another customer has given one, too.
  await post('/sales/payment/save', { ...ahead, party: await books.customer('河西泵业') })
  keep(second, { 1121: 600, 2203: -600 })
  // A bill is handed over whole: 600 for a debt of 500. `twins` carries the answers to the
  // questions about look-alike records.
  const endorse = (twins: object) =>
    post('/pur/pay/confirm', { ...transfer, way: '票据背书', no: endorsed, cash: 600, twins })
  // Answering "other" for the first drawer leads to the question about the second one. The refusal
  // must book nothing, because the same payment is confirmed right after it.
  await expect(endorse({ 'drawer 北岸机械': 'other' })).rejects.toThrow('背书的是 河西泵业 给的票据吗')
  await endorse({ 'drawer 北岸机械': 'same' })
  // The 100 paid beyond the debt make the goods dearer: 500 + 100 = 600, which the invoice below
  // bears out with 530.97 + 69.03.
  keep(second, { 2202: 500, 1403: 100, 1121: -600 })
  await invoice(lidInvoice.no, '南坡五金', 530.97, 69.03)
  keep(second, { 2221: 69.03, 1403: -69.03 })

  // A plain voucher, without any payment screen. The list of unpaid receipts has to recognise it
  // and fall from 1130 to zero.
  await voucher('2202', '1002', 1130, '支付金桥钢材货款')
  keep(second, { 2202: 1130, 1002: -1130 })
  expect(await get('/pur/receipt/owed')).toBe(0)
  // Of 30 sheets, 20 had cost 100 and 10 cost 113.
  keep(second, { 6401: 208.67, 1403: -208.67 })

  await books.expectAlike()
  const partsOf = async (code: string) => (await get(`/fin/ledger?period=${second}&code=${code}`)).parts
  // The steel supplier was entered both in the store and at the hub, yet it has to appear once,
  // with 1130 + 452 owed and both settled.
  expect(await partsOf('2202')).toMatchObject([
    { name: '金桥钢材', end: 0 },
    { name: '远山包装', end: 0 },
    { name: '南坡五金', end: 0 },
  ])
  // The endorsed bill has to leave under the drawer who was confirmed. Had the other one been
  // taken, the totals would be the same and just these names would differ.
  expect(await partsOf('1121')).toMatchObject([{ name: '北岸机械', end: 0 }, { end: 600 }])
  expect(await partsOf('1221')).toMatchObject([{ name: '陈国梁', end: 0 }])
  // Each question was answered by what it was; none was asked in vain.
  expect(await inside(({ sql }) => sql`select id from told_apart where company = ${company}`)).toEqual([])
  // What is left has to be done: nobody is asked for openings, assets or costs that a new trading company hasn't.
  expect(await books.faults()).toEqual(['发票查验', '费用预算'])
})

test('one transfer by hand has paid for several invoices, which then deduct their tax', async () => {
  const books = await openBooks(app, 772)
  const { post, keep, voucher, invoice, buy } = books
  const [first] = books.months
  await voucher('1002', '4001', 10_000, '股东投入')
  keep(first, { 1002: 10_000, 4001: -10_000 })
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  for (const qty of [10, 12]) await buy(steel, sku, qty, 113)
  // One amount for two deliveries: 10 × 113 + 12 × 113 = 1130 + 1356 = 2486. Neither invoice
  // equals it, so matching by a single amount would pay both once more.
  await voucher('2202', '1002', 2486, '支付金桥钢材货款')
  await books.sell(await books.customer('北岸机械'), sku, 22, 226)
  await invoice('10000002', '金桥钢材', 1000, 130)
  await invoice('10000003', '金桥钢材', 1200, 156)
  keep(first, { 1403: 2486, 1002: -2486 })
  keep(first, { 1122: 4972, 6001: -4972 })
  // 130 + 156 of tax and no further payment. The 22 sheets then cost 2486 - 286 = 2200, and as
  // they are all sold, the whole of it goes to 6401.
  keep(first, { 2221: 286, 1403: -286 })
  keep(first, { 6401: 2200, 1403: -2200 })
  // The next invoice is a little lower than its order, and nothing more will be paid.
  await buy(steel, sku, 10, 113)
  keep(first, { 1403: 1130, 2202: -1130 })
  await invoice('10000004', '金桥钢材', 973.45, 126.55)
  // The invoice comes to 973.45 + 126.55 = 1100. That is what the bank pays; the other 30 of the
  // debt reduce the cost of the goods.
  keep(first, { 2202: 1130, 1002: -1100, 1403: -30 })
  keep(first, { 2221: 126.55, 1403: -126.55 })
  await books.expectAlike()
})

test('what a supplier has taken off its price isn’t paid with the next invoice', async () => {
  const books = await openBooks(app, 777)
  const { post, get, keep, voucher, invoice, buy } = books
  const [first] = books.months
  // The columns are code, name, debit and credit. Both sides come to 9000, and the last row leaves
  // its name out.
  await post('/fin/opening/import', {
    text: '1002,银行存款,9000,\n2221,应交税费,,900\n4001,,,8100',
    replace: true,
  })
  keep(first, { 1002: 9000, 2221: -900, 4001: -8100 })
  const { sku } = await post('/mat/save', material({ name: '电钻', unit: '台', price: 113 }))
  const importer = await books.supplier('东海进口')
  await buy(importer, sku, 10, 113)
  keep(first, { 1403: 1130, 2202: -1130 })
  // A transfer for older goods, and the credit note.
  await buy(importer, sku, 20, 113)
  await voucher('2202', '1002', 2260, '支付东海进口货款')
  // Delivery and transfer in one entry: 20 × 113 = 2260 pass through 2202 and leave it unchanged,
  // so 1130 for the first delivery stay open.
  keep(first, { 1403: 2260, 1002: -2260 })
  // The supplier takes 113 off: 100 from the goods and 13 from the tax that was to be deducted.
  const note = [
    { code: '2202', debit: 113, credit: 0 },
    { code: '1403', debit: 0, credit: 100 },
    { code: '2221', debit: 0, credit: 13 },
  ]
  await post('/fin/voucher', {
    id: 0,
    period: first,
    vdate: '',
    attach: 0,
    summary: '东海进口 折让',
    items: note,
  })
  keep(first, { 2202: 113, 1403: -100, 2221: -13 })
  // The invoice is for 1130, but 113 of the debt are gone, so 1017 are left to pay. The last
  // argument names that payment in cents.
  await invoice('10000005', '东海进口', 1000, 130, ([first]) => first!, 'bank 101700')
  keep(first, { 2202: 1017, 1002: -1017 })
  keep(first, { 2221: 130, 1403: -130 })
  await books.voucher('6403', '2221', 12, '计提附加税')
  keep(first, { 6403: 12, 2221: -12 })
  await books.voucher('6801', '2221', 30, '计提所得税')
  keep(first, { 6801: 30, 2221: -30 })
  await books.expectAlike()
  // A positive end is tax still owed, the reverse of the hand-kept signs. The input tax is 13 -
  // 130 = -117, and the four parts add up to the 825 that 2221 holds.
  expect((await get(`/fin/ledger?period=${first}&code=2221`)).parts).toMatchObject([
    { name: '所得税', end: 30 },
    { name: '税金及附加', end: 12 },
    { name: '进项税额', end: -117 },
    { name: '期初余额', end: 900 },
  ])
})

test('what is made costs its material in the month in which it is sold, also where the invoice came later', async () => {
  const books = await openBooks(app, 771)
  const { post, get, keep, voucher, invoice, buy } = books
  const [first, second] = books.months
  await voucher('1002', '4001', 200_000, '股东投入')
  keep(first, { 1002: 200_000, 4001: -200_000 })

  // A frame takes two bars.
  const bar = { name: '型材', unit: '根', price: 113 }
  const { sku } = await post('/mat/save', material(bar))
  const need = { product_code: 'JJ-1', product_name: '机架', sku, mat_name: '型材', qty: 2, loss_pct: 0 }
  await post('/cost/bom/save', need)
  const steel = await books.supplier('金桥钢材')
  await buy(steel, sku, 100, 113, 'WH-01')
  keep(first, { 1403: 11_300, 2202: -11_300 })

  const party = await books.customer('北岸机械')
  async function order(qty: number) {
    const items = [{ product_code: 'JJ-1', product_name: '机架', unit: '台', qty, price: 565 }]
    // The party's id has two characters before the customer's number, and this screen takes the
    // number alone.
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...head, items })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    // The material leaves the store as soon as the order is placed, whereas making and delivering
    // are handed back to the caller, who can put them into different months.
    await post('/wo/issue', { wo_id })
    const make = (good_qty: number) => post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
    return { order_no, make, deliver: () => post('/so/deliver', { order_id }) }
  }
  const whole = await order(20)
  // 20 frames × 2 bars × 113 = 4520, still with tax. After both orders 80 of the 100 bars are at
  // work and 20 are in the store.
  keep(first, { 5001: 4520, 1403: -4520 })
  const half = await order(20)
  keep(first, { 5001: 4520, 1403: -4520 })

  // The invoice comes when most of the material is at work.
  await invoice('10000001', '金桥钢材', 10_000, 1300)
  keep(first, { 2202: 11_300, 1002: -11_300 })
  // The tax follows the bars: 20 % of 1300 comes off the store and 80 % off the work. Each order
  // is left with 4520 - 520 = 4000, or 200 a frame.
  keep(first, { 2221: 1300, 1403: -260, 5001: -1040 })

  await whole.make(20)
  await whole.deliver()
  keep(first, { 1122: 11_300, 6001: -11_300 })
  keep(first, { 6401: 4000, 5001: -4000 })
  const bill = async (order: string, amt: number) => {
    const { id } = await post('/sales/invoice/save', { party, order, amt, taxRate: 13, title: '' })
    await post('/sales/invoice/issue', { id })
    return id
  }
  // The id is kept because this invoice is reversed in the second month.
  const misprinted = await bill(whole.order_no, 10_000)
  keep(first, { 6001: 1300, 2221: -1300 })

  on(lastDayOf(first))
  // The workshop's electricity is collected on 5101 and cleared on the same day, so that account
  // ends the month at zero. Only the second order's 4000 are carried over on 5001.
  await voucher('5101', '1002', 900, '车间电费')
  keep(first, { 5101: 900, 1002: -900 })
  await voucher('6401', '5101', 900, '结转制造费用')
  keep(first, { 6401: 900, 5101: -900 })
  await books.expectAlike()

  on(`${second}-02`)
  // What was under way at the month's end bears its cost now.
  await half.make(15)
  await half.deliver()
  // 15 × 565 = 8475 of sales and 15 × 200 = 3000 of cost. The 5 frames after them bring the
  // remaining 2825 and 1000, which empties the order's 4000.
  keep(second, { 1122: 8475, 6001: -8475 })
  keep(second, { 6401: 3000, 5001: -3000 })
  await half.make(5)
  await half.deliver()
  keep(second, { 1122: 2825, 6001: -2825 })
  keep(second, { 6401: 1000, 5001: -1000 })
  await post('/sales/invoice/reverse', { id: misprinted })
  // The reversal counts in the month in which it is made. The first month keeps its 1300 of tax,
  // as it is closed by then.
  keep(second, { 6001: -1300, 2221: 1300 })
  await bill(whole.order_no, 10_000)
  keep(second, { 6001: 1300, 2221: -1300 })
  await bill(half.order_no, 10_000)
  keep(second, { 6001: 1300, 2221: -1300 })

  // Production makes the third one. Two of its bars are spoilt, and taken from the store once more.
  const items = [{ product_code: 'JJ-1', product_name: '机架', unit: '台', qty: 5, price: 565 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const third = await post('/so/save', { ...head, items })
  const plan = { order: third.order_no, qty: 5, unit: '台', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  for (const qty of [10, 2]) await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty, by: '' })
  // 12 bars at 100, as taken, not the 10 that the parts list gives for 5 frames. These frames
  // therefore cost 240 each instead of 200.
  keep(second, { 5001: 1200, 1403: -1200 })
  await post('/prod/wo/report', { no, qty: 5 })
  await post('/prod/wo/receive', { no, qty: 5, wh: 'WH-02', loc: '', quality: '合格' })
  await post('/so/deliver', { order_id: third.id })
  keep(second, { 1122: 2825, 6001: -2825 })
  keep(second, { 6401: 1200, 5001: -1200 })

  // The second month holds a reversal and two new invoices: -11300 + 11300 + 11300 = 11300, and
  // the tax likewise comes to 1300.
  for (const [month, issued] of [
    [first, 11_300],
    [second, 11_300],
  ] as const)
    expect((await get(`/sales/invoice-totals?month=${month}`)).dated).toEqual({ amount: issued, tax: 1300 })
  const { parts } = await get(`/fin/ledger?period=${second}&code=2221`)
  // The reversal lowers the credit instead of adding a debit: -1300 + 1300 + 1300 = 1300 in the
  // second month, on top of 1300 brought forward.
  expect(parts).toMatchObject([
    { name: '进项税额', open: -1300, end: -1300 },
    { name: '销项税额', open: 1300, credit: 1300, end: 2600 },
  ])
  const { items: checks } = await get('/fin/health')
  const own = checks.filter(({ mod }: { mod: string }) => mod === '月末结账')
  expect(own.filter(({ state }: { state: string }) => !['ok', 'na'].includes(state))).toEqual([])
  await books.expectAlike()
})

test('a delivery costs what its own goods have taken, and what nothing books by itself is told until somebody has', async () => {
  const books = await openBooks(app, 773)
  const { post, get, keep, voucher } = books
  const [first, second] = books.months
  await voucher('1002', '4001', 100_000, '股东投入')
  keep(first, { 1002: 100_000, 4001: -100_000 })
  const { sku } = await post('/mat/save', material({ name: '型材', unit: '根', price: 100 }))
  await books.buy(await books.supplier('金桥钢材'), sku, 100, 100, 'WH-01')
  keep(first, { 1403: 10_000, 2202: -10_000 })
  const bars = { 机架: 2, 托架: 1 }
  for (const [name, qty] of Object.entries(bars))
    await post('/cost/bom/save', {
      product_code: name,
      product_name: name,
      sku,
      mat_name: '型材',
      qty,
      loss_pct: 0,
    })
  const party = await books.customer('北岸机械')
  const items = Object.keys(bars).map((name) => {
    // The prices run against the material: 托架 sells for three times as much and takes half the
    // bars. A cost shared out by sales value would miss the kept figures.
    return { product_code: name, product_name: name, unit: '台', qty: 10, price: name === '机架' ? 300 : 900 }
  })
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const { wos } = await get(`/so/detail?id=${order_id}`)
  const work = (name: string) => wos.find((each: { product_name: string }) => each.product_name === name)
  // Delivering names just the order, so it sends whatever has been finished by then, of either
  // product.
  const make = async (name: string, good_qty: number) => {
    await post('/wo/finish', { wo_id: work(name).id, good_qty, bad_qty: 0 })
    await post('/so/deliver', { order_id })
  }
  // The other product's material comes later.
  await post('/wo/issue', { wo_id: work('机架').id })
  await make('机架', 6)
  keep(first, { 1122: 1800, 6001: -1800 })
  // Ten 机架 took 20 bars, 2000. Six are delivered with 12 bars, 1200, and 800 stay at work for the
  // other four.
  keep(first, { 6401: 1200, 5001: 800, 1403: -2000 })

  // Goods without an order, and a trial piece.
  async function takeAtLine(qty: number, order = '') {
    const goods = { mat_name: '型材', sku, qty, unit: '根', wh: 'WH-01', price: 0 }
    await post('/ops/save', { kind: 'pick', ...goods, order, note: '' })
    const [asked] = (await get('/ops/list?pending=1')).list
    await post('/ops/handle', { id: asked.id, action: 'pass' })
  }
  await takeAtLine(3)
  keep(first, { 5001: 300, 1403: -300 })
  await books.buy(await books.supplier('金桥钢材'), sku, 10, 100)
  keep(first, { 1403: 1000, 2202: -1000 })
  // Goods sent without an order: 4 bars for 600, which no order's delivery will bill or cost.
  const beside = { party, order: '', sku, whId: 'WH-02', loc: '', carrier: '', qtyN: 4, qty: '4 根' }
  await post('/sales/shipment/save', { ...beside, amount: 600, st: '已发货' })

  const open = ['生产成本', '无订单发货', '库存成本']
  // Counting back by -1 goes a month forward. The open points must be told there too, not just in
  // the month right after, and then the date returns.
  on(`${monthBefore(second, -1)}-02`)
  expect(await books.faults()).toEqual(expect.arrayContaining(open))
  on(`${second}-02`)
  expect(await books.faults()).toEqual(expect.arrayContaining(open))
  await post('/fin/stock/settle')
  // The 4 bars sent without an order, at 100 each.
  keep(first, { 6401: 400, 1403: -400 })
  const bill = { customer: '北岸机械', amount: 600, received: '', order_no: '', invoice_no: '', due_date: '' }
  const sent = (await get('/fin/unbilled')).map(({ no }: { no: string }) => no)
  // The bill names the shipments it covers and carries a day of the first month, so its sale is
  // booked there.
  await post('/ar/save', { id: 0, ...bill, sent, bill_date: lastDayOf(first) })
  // The accountant only saves what 数据体检 has filled in.
  const proposed = (await get('/fin/health')).items.flatMap(({ voucher }: HealthCheck) => voucher ?? [])
  // One voucher is left to propose, for the 300 of the trial piece on 5001. It is read before the
  // typed bill is booked, and saved after it.
  expect(proposed).toHaveLength(1)
  await post('/ar/book')
  // The proposal is spread last, so what it fills in wins over the values set here.
  for (const one of proposed) await post('/fin/voucher', { period: first, attach: 0, ...one })
  keep(first, { 1122: 600, 6001: -600, 6401: 300, 5001: -300 })

  await post('/wo/issue', { wo_id: work('托架').id })
  await make('托架', 5)
  keep(second, { 1122: 4500, 6001: -4500 })
  // Ten bars go to work and five are delivered with their goods. The 800 of 机架 must stay untouched
  // by this delivery.
  keep(second, { 6401: 500, 5001: 500, 1403: -1000 })
  await make('托架', 5)
  await make('机架', 4)
  keep(second, { 1122: 5700, 6001: -5700 })
  // Five 托架 at 100 and four 机架 at 200: 500 + 800 = 1300, which clears the order's work.
  keep(second, { 6401: 1300, 5001: -1300 })
  // What the storekeeper enters afterwards has left with the goods.
  await takeAtLine(1, work('机架').wo_no)
  // No goods are left at work to bear this bar, so its 100 go straight to the cost of sales.
  keep(second, { 6401: 100, 1403: -100 })
  await books.expectAlike()
  const faults = await books.faults()
  // Other checks may still be open in these books; the three from above must be gone.
  expect(faults.filter((name) => open.includes(name))).toEqual([])
})
