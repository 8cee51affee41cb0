/*
 * Drives purchases, sales, invoices and hand-written vouchers through the app's endpoints, then
 * checks that the value of the stock agrees with the books or differs by exactly the parts that
 * the gap endpoint reports. The tests share one app, but each opens a company under its own
 * number, so their books don't mix. Within a test the steps build on one another: balances and
 * stock values run on, so a step that is moved or dropped changes the figures expected after it.
 * Some tests also note the postings they expect with keep and compare them with the real books
 * through expectAlike.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { dayText, monthBefore, thisMonth } from '../../../api/times'
import { PURCHASES } from '../../purchasing/orders/orders'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { on, openBooks } from '../../testing/hand-kept'
import { material, newSupplier } from '../../testing/materials'

const app = await shareTestApp()
// Later tests set the date with on, and thisMonth() and dayText() depend on it. Without this
// reset, one test's date would carry over into the next.
afterEach(() => void vi.useRealTimers())

test('what was booked by hand counts once, a deleted voucher can be made again, and a sale that came back needs none', async () => {
  const { post, get } = await openCompany(app, 54)
  const { sku } = await post('/mat/save', material({ name: '圆钢', unit: '公斤', price: 10 }))
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const shipment = { party, order: '', sku, whId: 'WH-02', loc: '', amount: 100, carrier: '', st: '待发货' }
  const sell = (qtyN: number) => post('/sales/shipment/save', { ...shipment, qtyN, qty: `${qtyN} 公斤` })
  // A movement booked like this has no account of its own to bear it. Unless a hand-written
  // voucher covers it, it shows up among the rests, and settling then needs a rest account.
  const takeIn = (qty: number) =>
    post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-02', qty, loc: '', rel: '', by: '' })
  // Both lines carry the same amount, so the voucher balances. The settlement counts such vouchers
  // against the movements that are still unbooked, by account and month.
  const book = (debited: string, credited: string, amount: number) => {
    const items = [
      { code: debited, debit: amount, credit: 0 },
      { code: credited, debit: 0, credit: amount },
    ]
    const head = { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary: '手工' }
    return post('/fin/voucher', { ...head, items })
  }
  // Causes become pairs of account and amount, rests become bare amounts after them. Since toEqual
  // compares the whole list, an unexpected extra part fails the test too.
  const gap = async () => {
    const { causes, rests } = await get('/fin/stock/gap')
    return [
      ...causes.map(({ code, amount }: any) => [code, amount]),
      ...rests.map(({ amount }: any) => amount),
    ]
  }

  // Bought, sent back to the supplier and partly sold: all but 30 yuan of it is in the books already.
  await takeIn(100)
  // Entering the lot adds nothing to the value of the stock, but sending it back takes 20 × 10 =
  // 200 out. With the sale of 5, the stock is worth 1000 - 200 - 50 = 750.
  await post('/inv/batch/in', { sku, qty: 20, exp_date: dayText(5) })
  const [{ id }] = await get('/lot/list')
  await post('/lot/dispose', { id, way: '退货' })
  await sell(5)
  await book('1403', '2202', 1000)
  await book('2202', '1403', 200)
  await book('6401', '1403', 20)
  // The books hold 1000 - 200 - 20 = 780 against a stock worth 750. The sale cost 50, of which 20
  // is booked on 6401 already, so only 30 is left to settle.
  expect(await gap()).toEqual([['6401', -30]])

  // No rest account is needed here, because the one open part is a sale, which has its own account
  // 6401.
  const { vnos } = await post('/fin/stock/settle')
  expect(await gap()).toEqual([])
  const { list } = await get(`/fin/voucher/list?period=${thisMonth()}`)
  // Settling returns only voucher numbers, while deletion wants an id, so the voucher is looked up
  // in the month's list. Deleting it must reopen the very part it had settled.
  await post('/fin/voucher/del', { id: list.find((each: any) => each.vno === vnos[0]).id })
  expect(await gap()).toEqual([['6401', -30]])
  await post('/fin/stock/settle')

  await sell(4)
  await takeIn(4)
  // The sale of 4 lowers the stock by 40 and the 4 taken in raise it by 40. They stay separate
  // parts although the total gap is 0.
  expect(await gap()).toEqual([['6401', -40], 40])
  // With 6401 bearing the rest as well, -40 and 40 cancel on one account. No voucher is posted,
  // yet both parts must be marked as settled, or they would come up again.
  expect(await post('/fin/stock/settle', { rest: '6401' })).toEqual({ vnos: [] })
  expect(await gap()).toEqual([])
  // Goods that wait for their supplier's bill are owed.
  await takeIn(3)
  await post('/fin/stock/settle', { rest: '2202' })
  // The list begins with the newest voucher. It debits the material and credits 2202 with 3 × 10 =
  // 30.
  const [newest] = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list
  expect(newest).toMatchObject({ debit: 30, credit: 30 })
})

test('an invoice for accepted goods settles their debt, and its tax lowers what they have cost', async () => {
  const { inside, post, get } = await openCompany(app, 55)
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const { id: supplier_id } = await post('/pur/vendor/save', newSupplier({ name: '金桥钢材' }))
  async function buy() {
    const order = { supplier_id, expect_date: dayText(), wh: 'WH-02', items: [{ sku, qty: 10, price: 113 }] }
    const { id } = await post('/pur/order/save', order)
    // Saving the order returns only the order's id, but a receipt is booked against an order line,
    // so the line is read from the database.
    const line = (await inside((change) => PURCHASES.all(change))).find(({ oid }) => oid === id)!
    await post('/pur/receipt/create', {
      iid: line.iid,
      total: 10,
      good: 10,
      why: '其他',
      wh: 'WH-02',
      loc: '',
    })
  }
  // An account that is missing from the trial balance counts as 0. Balances are given on the
  // account's own side: 2221 is a credit account, so deductible tax debited to it reads as -130.
  async function balances(...codes: string[]) {
    const { list } = await get(`/fin/trial?period=${thisMonth()}`)
    return codes.map((code) => list.find((each: { code: string }) => each.code === code)?.end ?? 0)
  }
  await buy()
  const blank = { code: '', idate: '', seller_taxno: '', check_code: '', category: '', applicant: '' }
  const invoice = { ...blank, id: 0, itype: 'special', seller: '金桥钢材', amount: 1000, tax: 130, total: '' }
  const { id } = await post('/fin/invoice/save', { ...invoice, number: '10000001' })
  const [{ purposes }] = (await get('/fin/invoice/to-book')).list
  // The order matters: the debt for the goods comes first, ahead of treating the invoice as an
  // expense.
  expect(purposes.map(({ text }: { text: string }) => text)).toEqual([
    expect.stringMatching(/ 的货款$/),
    '费用 管理费用',
    '暂不入账',
  ])
  // Only the id is sent, without a purpose. The balances show that the payment for the goods was
  // booked: 2202 is back at 0 and nothing went to 6602.
  await post('/fin/invoice/to-voucher', { ids: [id] })
  expect(await balances('1403', '2202', '2221', '1002', '6602')).toEqual([1000, 0, -130, -1130, 0])
  // The tax has to leave the stock's value as well as account 1403. If only one of them fell from
  // 1130 to 1000, a gap of 130 would open.
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000, gap: 0 })

  // By hand, after half of the goods was sold.
  await buy()
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const shipment = { party, order: '', sku, whId: 'WH-02', loc: '', amount: 3000, carrier: '', st: '待发货' }
  // The stock holds 20 sheets worth 1000 + 1130 = 2130, or 106.5 each. Selling 10 takes out 1065
  // and leaves 1065.
  await post('/sales/shipment/save', { ...shipment, qtyN: 10, qty: '10 张' })
  const items = [
    { code: '2221', debit: 130, credit: 0 },
    { code: '1403', debit: 0, credit: 130 },
  ]
  const head = { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary: '进项税额' }
  const { id: voucher } = await post('/fin/voucher', { ...head, items })
  // Nothing tells whose tax that is, so the accountant says who bears it.
  const sold = { worth: 1065, causes: [{ code: '6401', amount: -1065 }] }
  // The voucher lowered 1403 from 2130 to 2000, so the gap is 1065 - 2000 = -935. The sale
  // explains -1065 of it, and the remaining 130 becomes a rest.
  expect(await get('/fin/stock/gap')).toMatchObject({ ...sold, rests: [{ amount: 130 }] })
  // Without the voucher the books hold 2130 again, the sale explains the whole gap, and the empty
  // rest drops out of the list.
  await post('/fin/voucher/del', { id: voucher })
  expect(await get('/fin/stock/gap')).toMatchObject({ ...sold, rests: [] })
})

test('invoices that come after a part of the goods was sold take their tax off what is still there, once', async () => {
  const { post, get, keep, expectAlike, ...books } = await openBooks(app, 58)
  const [month] = books.months
  await books.voucher('1002', '4001', 10_000, '股东投入')
  // In keep, debits are positive and credits negative whatever the account, so the amounts of one
  // call add up to 0. The trial balance signs them differently.
  keep(month, { 1002: 10_000, 4001: -10_000 })
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  for (const _ of [1, 2]) await books.buy(steel, sku, 10, 113)
  const party = await books.customer('北岸机械')
  await books.sell(party, sku, 10, 200)
  keep(month, { 1122: 2000, 6001: -2000 })
  for (const number of ['10000001', '10000002']) await books.invoice(number, '金桥钢材', 1000, 130)
  // This nets the two purchases with their invoices: 2260 was owed and then paid, so 2202 doesn't
  // appear. Of the 2260, 260 is tax and 2000 stays as cost.
  keep(month, { 1403: 2000, 2221: 260, 1002: -2260 })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000, gap: 0 })
  // Ten of the twenty were sold, so the cost of 2000 is shared equally between the sale and the
  // stock.
  keep(month, { 6401: 1000, 1403: -1000 })

  // The next ones are at work when their invoice comes.
  await books.buy(steel, sku, 10, 113)
  keep(month, { 1403: 1130, 2202: -1130 })
  const items = [{ product_code: '', product_name: '机架', unit: '台', qty: 1, price: 9000 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await post('/so/save', { ...head, items })
  const { no } = await post('/prod/wo/save', {
    order,
    qty: 1,
    unit: '台',
    machine: '',
    team: '',
    plan: '',
    due: '',
  })
  await post('/prod/wo/pick', { no, sku, wh: 'WH-02', qty: 20, by: '' })
  // The pick empties the stock: ten at 100 and the new ten at 113 make 2130, which now stands in
  // the work order.
  keep(month, { 5001: 2130, 1403: -2130 })
  const { vno } = await books.invoice('10000003', '金桥钢材', 1000, 130)
  // Nothing is left in stock to bear the tax, so the 130 comes off the work order's cost on 5001,
  // which falls to 2000.
  keep(month, { 2202: 1130, 1002: -1130, 2221: 130, 5001: -130 })
  await expectAlike()
  expect(await get('/fin/stock/gap')).toMatchObject({ causes: [], rests: [] })
  // Half of them come back, and the invoice turns out to be wrong.
  await post('/wms/doc/book', {
    kind: '入库',
    sku,
    wh: 'WH-02',
    qty: 10,
    loc: '',
    rel: '',
    by: '',
    order: no,
  })
  // The 20 pieces now cost 2000, so the 10 that come back are worth 100 each.
  keep(month, { 1403: 1000, 5001: -1000 })
  const { list } = await get(`/fin/voucher/list?period=${month}`)
  await post('/fin/voucher/del', { id: list.find((each: { vno: string }) => each.vno === vno).id })
  // Deleting the voucher restores the debt and the bank balance and brings the 130 back into the
  // cost. By now half of the goods are in stock and half in the work order, so each side takes 65.
  keep(month, { 2202: -1130, 1002: 1130, 2221: -130, 1403: 65, 5001: 65 })
  await expectAlike()
  expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0 })
})

test('a voucher that leaves the books gives back what it has changed in the cost of goods', async () => {
  const { post, get, months, ...books } = await openBooks(app, 56)
  const [month] = months
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  const newest = async () => (await get(`/fin/voucher/list?period=${month}`)).list[0]
  const worth = (value: number) =>
    expect(get('/fin/stock/gap')).resolves.toMatchObject({ worth: value, gap: 0 })
  await books.buy(steel, sku, 10, 113)

  // Dearer than the order.
  await books.invoice('10000001', '金桥钢材', 1100, 143)
  // The invoice's 1100 before tax replaces the order's 1130, so the value can also end up above
  // the 1000 that the order's price would give without tax.
  await worth(1100)
  await post('/fin/voucher/del', { id: (await newest()).id })
  await worth(1130)

  // Paid by hand before the invoice was entered.
  await books.voucher('2202', '1002', 1130, '付金桥钢材货款')
  // The debt is paid already, so this invoice must not pay it again. It may only move the 130 of
  // tax out of the goods.
  await books.invoice('10000002', '金桥钢材', 1000, 130)
  await worth(1000)
  const { list } = await get(`/fin/trial?period=${month}`)
  // The whole list is compared, so a posting to another account would fail here. The bank shows a
  // single payment of 1130.
  expect(list.map(({ code, end }: { code: string; end: number }) => [code, end])).toEqual([
    ['1002', -1130],
    ['1403', 1000],
    ['2202', 0],
    ['2221', -130],
  ])
})

test('each month gets a voucher of its own, for goods sold from stock and for what was taken by hand', async () => {
  const { post, get, keep, expectAlike, ...books } = await openBooks(app, 57)
  const [first, second] = books.months
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 100 }))
  await books.buy(await books.supplier('金桥钢材'), sku, 20, 100)
  keep(first, { 1403: 2000, 2202: -2000 })
  const party = await books.customer('北岸机械')
  const goods = { party, order: '', sku, whId: 'WH-02', loc: '', amount: 0, carrier: '', st: '已发货' }
  const sell = (qtyN: number) => post('/sales/shipment/save', { ...goods, qtyN, qty: `${qtyN} 张` })
  await sell(4)
  const take = (qty: number) =>
    post('/wms/doc/book', { kind: '出库', sku, wh: 'WH-02', qty, loc: '', rel: '', by: '' })
  await take(1)

  // Moving the date puts the next sale and withdrawal into the second month, while the first
  // month's remain unsettled.
  on(`${second}-03`)
  await sell(2)
  await take(3)
  const { causes, rests } = await get('/fin/stock/gap')
  // Parts begin with the oldest month. At 100 a sheet, 4 and 2 were sold, and 1 and 3 were taken
  // by hand.
  expect(causes).toMatchObject([
    { month: first, amount: -400 },
    { month: second, amount: -200 },
  ])
  expect(rests).toEqual([
    { month: first, amount: -100 },
    { month: second, amount: -300 },
  ])
  const { vnos } = await post('/fin/stock/settle', { rest: '6602' })
  keep(first, { 6401: 400, 6602: 100, 1403: -500 })
  keep(second, { 6401: 200, 6602: 300, 1403: -500 })
  await expectAlike()

  // The first month's is deleted, and made again.
  const { list } = await get(`/fin/voucher/list?period=${first}`)
  // The numbers come back in the order of the months, so the first one belongs to the first month.
  // The second month's voucher must stay settled.
  await post('/fin/voucher/del', { id: list.find(({ vno }: { vno: string }) => vno === vnos[0]).id })
  expect(await get('/fin/stock/gap')).toMatchObject({
    causes: [{ month: first, amount: -400 }],
    rests: [{ month: first, amount: -100 }],
  })
  await post('/fin/stock/settle', { rest: '6602' })
  // Nothing new is noted with keep, since the voucher made again must bring the books back to
  // exactly what they were.
  await expectAlike()
})

test('goods whose invoice deducts no tax take none of the next invoice’s', async () => {
  const { post, get, ...books } = await openBooks(app, 59)
  await books.voucher('1002', '4001', 10_000, '股东投入')
  const blank = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { kind: 'supplier', name: '远山包装', ...blank })
  const picture = 'data:image/png;base64,AAAA'
  // Runs an order from signing for the goods to paying for them. The invoice is for all 10 boxes,
  // 1130, while request and payment cover only the accepted ones: with ok = 6 that is 678.
  async function buy(type: string, no: string, ok = 10) {
    const terms = { unit: '个', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
    const { no: po } = await post('/pur/po/save', { supId, name: '木箱', qty: 10, price: 113, ...terms })
    const signed = { name: '王', img: picture }
    const signs = { delivery: signed, receiver: signed, reviewer: signed }
    const photos = { delivery: [picture], receipt: [picture] }
    await post('/pur/po/receive', {
      po,
      date: '',
      whId: 'WH-01',
      bin: 'A-02',
      counts: [{ ok, bad: 0 }],
      photos,
      signs,
    })
    if (ok < 10) await post('/pur/po/end', { no: po })
    const invoice = { type, code: '', no, date: dayText(), amt: 1130, img: [picture] }
    const request = await post('/pur/pay/request', {
      po,
      planDate: '',
      budgetItem: '',
      memo: '',
      amt: ok * 113,
      invoice,
    })
    const transfer = { date: '', way: '银行转账', serial: '', proof: [picture] }
    await post('/pur/pay/confirm', { ...transfer, no: request.no, cash: ok * 113 })
  }
  await buy('增值税普通发票', '30000001')
  // None of the calls above returns the sku, so it is read from the stock table. The company
  // number must match the one given to openBooks.
  const [box] = await books.inside(
    ({ sql }) => sql<{ sku: string }>`select sku from stock where company = 59`,
  )
  await post('/wms/doc/book', { kind: '出库', sku: box!.sku, wh: 'WH-01', qty: 10, loc: '', rel: '', by: '' })
  await buy('增值税专用发票', '30000002')
  await books.invoice('30000002', '远山包装', 1000, 130)
  // The first ten are gone and had no deductible tax, so the new ten bear all of it: 1130 - 130 =
  // 1000. Sharing it across both lots would leave 1065.
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000 })

  // Of the last ten, four never come, so nobody pays the rest of their invoice, nor deducts its tax.
  await buy('增值税专用发票', '30000003', 6)
  await books.invoice('30000003', '远山包装', 1000, 130)
  const proposed = async () => (await get('/fin/invoice/to-book')).list[0].purposes[0].text
  // The goods accepted come to 678 and the invoice to 1130, so no purpose is proposed and the
  // accountant is asked to choose.
  expect(await proposed()).toBe('请选择用途')
  // What the firm is owed for something else is no goods of this invoice.
  await books.voucher('6602', '2202', 1000, '欠远山包装运费')
  expect(await proposed()).toBe('请选择用途')
  // The warehouse buys them from the same firm, so the invoice is for all that came.
  await books.buy(await books.supplier('远山包装'), box!.sku, 4, 113)
  // The 4 boxes add 452 to the 678 already accepted, which makes exactly the invoice's 1130. Now
  // it can be booked along with the payment order.
  const [{ purposes, deliveries }] = (await get('/fin/invoice/to-book')).list
  expect(purposes[1].text).toMatch(/^随 PAY-.* 记账$/)
  // Its payment order has paid them, so there is nothing to tick.
  expect(deliveries).toEqual([])
})

test('goods that were sold long ago without an invoice take none of a later one’s tax', async () => {
  const { post, get, months, ...books } = await openBooks(app, 60)
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  // The first ten come and go four months before the books' first month, without an invoice.
  on(`${monthBefore(months[0], 4)}-10`)
  await books.buy(steel, sku, 10, 113)
  await post('/wms/doc/book', { kind: '出库', sku, wh: 'WH-02', qty: 10, loc: '', rel: '', by: '' })
  on(`${months[1]}-02`)
  await books.buy(steel, sku, 10, 113)
  await books.invoice('10000001', '金桥钢材', 1000, 130)
  // The whole 130 comes off the ten still in stock, 1130 - 130 = 1000. Had the earlier ten taken
  // half, 1065 would remain.
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000 })
})
