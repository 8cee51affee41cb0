/** A month of a machine shop that buys by the material planning and also repairs, against a book that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { PURCHASES } from '../../purchasing/orders/orders'
import { INVOICES, SHIPMENTS } from '../../sales/orders/records'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

/**
 * The tests share this app, but each opens books under a number of its own, so none sees the
 * vouchers of another.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('purchases that name no supplier are paid once, and a repair bears the parts that the store hands out for it', async () => {
  const books = await openBooks(app, 775)
  const { inside, post, get, keep, voucher, invoice } = books
  const [month] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  // `keep` notes by hand what the program ought to have booked: debits are positive, credits
  // negative, and each call adds up to 0. A wrong entry on either side shows at the next
  // `expectAlike`.
  keep(month, { 1002: 50_000, 4001: -50_000 })
  // Both prices include 13 % tax: 11.30 is 10 without it, and 113 is 100.
  const { sku: steel } = await post('/mat/save', material({ name: '圆钢', unit: 'kg', price: 11.3 }))
  const { sku: seal } = await post('/mat/save', material({ name: '密封', unit: '个', price: 113 }))
  const shaft = { product_code: 'CD-1', product_name: '传动轴' }
  await post('/cost/bom/save', { ...shaft, sku: steel, mat_name: '', qty: 5, loss_pct: 0 })
  // Takes an order as far as its work order. An empty `product_code` stands for work that has no
  // bill of materials, such as the repair below.
  async function order(name: string, product_code: string, qty: number, price: number) {
    const items = [{ product_code, product_name: name, unit: '件', qty, price }]
    // The customer comes back as a text like C-001, while orders want the bare number.
    const customer_id = Number((await books.customer(`${name}的客户`)).slice(2))
    const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id } = await post('/so/save', { ...head, items })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
    return { order_id, wo_id, wo_no }
  }

  // The planning orders 500 kg, and knows no supplier. The accountant says that the invoice is for them.
  const shafts = await order('传动轴', 'CD-1', 100, 226)
  const { plan_id } = await post('/mrp/from-so')
  await post('/mrp/to-po', { plan_id })
  // 100 shafts of 5 kg without loss need 500 kg, which is what is received here.
  const iid = (await inside((change) => PURCHASES.all(change)))[0]!.iid
  await post('/pur/receipt/create', { iid, total: 500, good: 500, why: '其他', wh: 'WH-01', loc: '' })
  // No invoice has come yet, so the goods are booked at the full price: 500 × 11.30 = 5650.
  keep(month, { 1403: 5650, 2202: -5650 })
  const [{ id: delivery }] = (await get('/wms/docs')).list
  // The last argument answers which delivery the invoice is for. Without that link, the goods
  // would be owed once for the delivery and again for the invoice.
  await invoice('10000001', '兴隆钢材', 5000, 650, () => `goods ${delivery}`)
  keep(month, { 2202: 5650, 1002: -5650 })
  // The deductible tax leaves the stock, so a kilogram costs 10 from now on instead of 11.30.
  keep(month, { 2221: 650, 1403: -650 })
  await post('/wo/issue', { wo_id: shafts.wo_id })
  await post('/wo/finish', { wo_id: shafts.wo_id, good_qty: 100, bad_qty: 0 })
  await post('/so/deliver', { order_id: shafts.order_id })
  // Each shaft has drawn 5 kg at 10, so the hundred cost 5000. That is only right because the
  // invoice came before the steel was issued; the store is empty of it afterwards.
  keep(month, { 1122: 22_600, 6001: -22_600, 6401: 5000, 1403: -5000 })

  // No bill of materials says what a repair takes.
  await books.buy(await books.supplier('申联'), seal, 2, 113, 'WH-01')
  keep(month, { 1403: 226, 2202: -226 })
  const repair = await order('水泵维修', '', 1, 1130)
  // Having no bill of materials, the repair is offered for any material that the store hands out,
  // here the seal.
  expect(await get(`/wms/wanted?sku=${seal}`)).toMatchObject([{ no: repair.wo_no, whose: '水泵维修' }])
  const out = { kind: '出库', sku: seal, qty: 1, wh: 'WH-01', loc: '', rel: '', by: '' }
  // Naming the work order makes the seal a cost of the repair. It must happen before the work is
  // finished and delivered, so that the sale finds its cost.
  await post('/wms/doc/book', { ...out, order: repair.wo_no })
  await post('/wo/finish', { wo_id: repair.wo_id, good_qty: 1, bad_qty: 0 })
  await post('/so/deliver', { order_id: repair.order_id })
  // No invoice has parted the tax from the seal's price, so the cost is the full 113. The second
  // seal stays in stock.
  keep(month, { 1122: 1130, 6001: -1130, 6401: 113, 1403: -113 })

  await books.expectAlike()
  const { items } = await get('/fin/health')
  expect(items.find(({ name }: { name: string }) => name === '库存成本')).toMatchObject({ state: 'ok' })
})

test('what a customer sends back is taken off the bill, and the sale, the money and the tax follow', async () => {
  const books = await openBooks(app, 777)
  const { post, get, keep, voucher } = books
  const [month] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  keep(month, { 1002: 50_000, 4001: -50_000 })
  const customer_id = Number((await books.customer('江北泵业')).slice(2))
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const item = { product_code: '', product_name: '泵轴', unit: '件', price: 113 }
  // Orders, makes and delivers pump shafts without drawing any material, so only the receivable
  // and the revenue are kept by hand.
  async function deliver(qty: number) {
    const { id: order_id, order_no } = await post('/so/save', { ...head, items: [{ ...item, qty }] })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
    await post('/so/deliver', { order_id })
    keep(month, { 1122: 113 * qty, 6001: -113 * qty })
    return order_no as string
  }
  const bill = async (order: string) =>
    (await get('/ar/list')).list.find(({ order_no }: { order_no: string }) => order_no === order)
  // The bill is read again first, because `was` must match its present amount. A return changes
  // only the stock; the bill is lowered by this separate step.
  const lower = async (order: string, amount: number) => {
    const before = await bill(order)
    return post('/ar/save', { id: before.id, was: { amount: before.amount }, now: { amount } })
  }

  // Three of a hundred come back before they are paid for. Whoever sells, inspects or bills hears of it from the store.
  const first = await deliver(100)
  const { sku } = (await get('/stock/list')).list.find(({ name }: { name: string }) => name === '泵轴')
  const [shipment] = await get(`/wms/sent?sku=${sku}`)
  expect(shipment).toMatchObject({ order: first, whose: '江北泵业', qty: 100, unit: '件' })
  // What comes back names the shipment and not the order, so that its quantity can be held against
  // what was sent.
  const back = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '', order: shipment.no }
  await expect(post('/wms/doc/book', { ...back, qty: 101 })).rejects.toThrow('只收到 100 件')
  expect(await post('/wms/doc/book', { ...back, qty: 3 })).toMatchObject({ qty: 3 })
  expect((await get('/wms/docs')).list[0]).toMatchObject({ rel: `客户退货 ${first} · 江北泵业`, qty: 3 })
  // Returned goods wait for inspection without anybody asking for it.
  const [waiting] = (await get('/qc/insp/list')).list
  expect(waiting).toMatchObject({ source_type: 'return', source_no: first, qty: 3, result: '待检' })
  const findings = { ok_qty: '1', ng_qty: '2', defect_type: '', note: '' }
  await post('/qc/insp/submit', { id: waiting.id, ...findings })
  const { vno } = await lower(first, 113 * 97)
  expect(vno).toBeTruthy()
  // The bill falls from 11,300 to 113 × 97 = 10,961. It isn't paid yet, so the 339 simply come off
  // receivable and revenue.
  keep(month, { 1122: -339, 6001: 339 })
  await post('/ar/receive', { id: (await bill(first)).id, amount: String(113 * 97), way: '银行转账', at: '' })
  keep(month, { 1002: 113 * 97, 1122: -113 * 97 })

  // Two more come back after that. Their money pays for the next delivery, and the invoice is to be written anew.
  const party = `C-${String(customer_id).padStart(3, '0')}`
  // 9700 plus 13 % is 10,961, the whole bill of 97 pieces.
  const asked = { party, order: first, amt: 9700, taxRate: 13, title: '' }
  await post('/sales/invoice/issue', { id: (await post('/sales/invoice/save', asked)).id })
  // The bill is now 10,735, but 10,961 are invoiced. The answer tells that amount, so that the
  // invoice can be reversed.
  const { invoiced } = await lower(first, 113 * 95)
  expect(invoiced).toBe(113 * 97)
  await post('/sales/invoice/reverse', { id: (await books.inside((change) => INVOICES.all(change)))[0]!.id })
  // These two pieces were paid already, so their 226 become an advance of the customer instead of
  // lowering a receivable.
  keep(month, { 6001: 226, 2203: -226 })
  expect(await bill(first)).toMatchObject({ amount: 113 * 95, bal: 0 })
  expect(await get('/sales/uninvoiced')).toMatchObject([{ order: first, amount: 113 * 95 }])
  await books.expectAlike()
  const second = await deliver(5)
  // The delivery of 5 comes to 565. The advance pays 226 of it at once, and 339 stay open.
  keep(month, { 2203: 226, 1122: -226 })
  expect(await bill(second)).toMatchObject({ received: 226, bal: 339 })

  // Bought goods come back at their cost, without a question at the month's end.
  const { sku: seal } = await post('/mat/save', material({ name: '密封圈', unit: '个', price: 50 }))
  await books.buy(await books.supplier('申联'), seal, 10, 50, 'WH-02')
  keep(month, { 1403: 500, 2202: -500 })
  const sale = { party, order: '', sku: seal, whId: 'WH-02', loc: '', carrier: '', qtyN: 4, qty: '4 个' }
  // With an amount of 0 the goods leave the store without any revenue, so only their cost is left
  // to book.
  await post('/sales/shipment/save', { ...sale, amount: 0, st: '已发货' })
  const [{ no: sent }] = await get(`/wms/sent?sku=${seal}`)
  // The store that sent them counted in thousands.
  await books.inside(async (change) => {
    // The 4 pieces are now written as 0.004 thousand. The return is still entered in pieces, so
    // the comparison has to convert: 5 are refused, 1 is accepted.
    await SHIPMENTS.put(change, { ...(await SHIPMENTS.get(change, sent))!, qtyN: 0.004, unit: '千个' })
  })
  const returned = { ...back, sku: seal, order: sent }
  await expect(post('/wms/doc/book', { ...returned, qty: 5 })).rejects.toThrow('只收到 0.004 千个')
  await post('/wms/doc/book', { ...returned, qty: 1 })
  await post('/fin/stock/settle')
  // Four went out and one came back, so three at 50 are the cost of sales, booked when the month
  // is settled.
  keep(month, { 6401: 150, 1403: -150 })

  // A debt that is written off by hand is collected no more.
  const lost = await voucher('6701', '1122', 339, `坏账 江北泵业 ${second}`)
  // The summary names customer and order, and by that the voucher finds the bill whose 339 it
  // writes off.
  expect(lost.lost).toEqual([`江北泵业 ${second} ¥339`])
  keep(month, { 6701: 339, 1122: -339 })
  const check = async () =>
    (await get('/fin/health')).items.find(({ name }: { name: string }) => name === '应收账款')
  expect(await bill(second)).toMatchObject({ bal: 0 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
  // What is entered later of the same amount is another debt.
  const another = { customer: '江北泵业', amount: 339, received: '', order_no: '', invoice_no: '' }
  const { id } = await post('/ar/save', { ...another, bill_date: `${month}-01`, due_date: '' })
  expect(await check()).toMatchObject({ action: 'typedBills' })
  await post('/ar/del', { id })

  // All of a delivery comes back after it was paid. It is no sale any more, and nothing of it can come back again.
  const third = await deliver(2)
  await post('/ar/receive', { id: (await bill(third)).id, amount: '226', way: '银行转账', at: '' })
  keep(month, { 1002: 226, 1122: -226 })
  // The bill can't be deleted while its goods are still with the customer; the refusal asks for
  // their return first.
  const gone = async () => post('/ar/del', { id: (await bill(third)).id })
  await expect(gone()).rejects.toThrow('退货入库')
  const [{ no }] = await get(`/wms/sent?sku=${third}-1`)
  const all = { ...back, sku: `${third}-1`, order: no, qty: 2 }
  await post('/wms/doc/book', all)
  await expect(post('/wms/doc/book', all)).rejects.toThrow('已退回 2 件')
  await gone()
  // The 226 were paid before, so deleting the bill turns the revenue into an advance that the
  // customer can still use or get back.
  keep(month, { 6001: 226, 2203: -226 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')

  // The books alone still hold a debt of who has paid all bills: the check proposes to take it off.
  await voucher('1122', '6001', 50, '应收 江北泵业')
  // The vouchers from here on are made to provoke the check, and the books aren't compared again,
  // so none is kept by hand.
  expect(await check()).toMatchObject({ state: 'part', voucher: { summary: '冲减应收 江北泵业' } })
  await voucher('6001', '1122', 50, '冲减应收 江北泵业')
  // Who has paid after all what was written off was no loss.
  await voucher('1002', '1122', 339, '收款 江北泵业')
  // The payment took 339 off a receivable that the loss had already cleared, which left it at
  // -339. The proposed voucher lifts it to 0 and takes the loss back.
  const items = [
    { code: '1122', debit: 339, credit: 0 },
    { code: '6701', debit: 0, credit: 339 },
  ]
  expect(await check()).toMatchObject({ voucher: { summary: '收回坏账 江北泵业', items } })
  await voucher('1122', '6701', 339, '收回坏账 江北泵业')
  expect(await check()).toMatchObject({ state: 'na' })
  // Also where no bill is left of it, and by a part.
  await books.customer('南山水泵')
  await voucher('1122', '6001', 80, '应收 南山水泵')
  await voucher('6701', '1122', 80, '坏账 南山水泵')
  await voucher('1002', '1122', 30, '收款 南山水泵')
  // Here 80 were owed and written off and 30 came in, so the receivable stands at -30. That is
  // enough for the proposal, though the customer has no bill.
  expect(await check()).toMatchObject({ voucher: { summary: '收回坏账 南山水泵' } })
})

test('a customer who pays after all takes back the loss, and the payment can be taken back, too', async () => {
  const books = await openBooks(app, 783)
  const { keep, voucher, post } = books
  const [month] = books.months
  const party = await books.customer('南山水泵')
  await voucher('1122', '6001', 80, '应收 南山水泵')
  await voucher('6701', '1122', 80, '坏账 南山水泵')
  // The receivable rose by 80 and fell by 80, so only the loss and the revenue are left to keep.
  keep(month, { 6701: 80, 6001: -80 })
  const paid = { party, amount: 100, way: '银行转账', at: '', note: '' }
  // This answers the question that the payment raises: the money is for the debt that was written
  // off. Without it nothing is booked.
  const twins = { [`loss ${party}`]: 'same' }
  await expect(post('/sales/payment/save', { ...paid, twins: {} })).rejects.toThrow('已核销的坏账 ¥80')
  const { no } = await post('/sales/payment/save', { ...paid, twins })
  // Of the 100, 80 take back the loss. Nothing else is owed, so the other 20 are an advance.
  keep(month, { 1002: 100, 6701: -80, 2203: -20 })
  await books.expectAlike()
  await post('/sales/payment/undo', { no })
  keep(month, { 1002: -100, 6701: 80, 2203: 20 })
  await books.expectAlike()
})

test('a voucher that writes a bill off settles that one, and what comes in for the other pays the other', async () => {
  const books = await openBooks(app, 784)
  const { keep, post, get } = books
  const [month] = books.months
  const party = await books.customer('南山水泵')
  const sku = await books.stocked('钢板', 20)
  // The first bill is 400, the second 300. The awaits run one after the other, so the first is
  // also the older.
  const orders = [await books.sell(party, sku, 10, 40), await books.sell(party, sku, 10, 30)]
  keep(month, { 1122: 700, 6001: -700 })
  const owed = async () => {
    const { list } = await get('/ar/list')
    return orders.map((order) => list.find((each: any) => each.order_no === order).bal)
  }
  const { id } = await books.voucher('6701', '1122', 300, '坏账 南山水泵')
  // No order is named, so the loss goes to the older bill: 400 - 300 = 100 stay open there.
  expect(await owed()).toEqual([100, 300])
  // Its summary names the order that was meant.
  const summary = `坏账 南山水泵 ${orders[1]}`
  await post('/fin/voucher', { id, was: { summary: '坏账 南山水泵' }, now: { summary } })
  // The amounts are kept only now and only once, since the new summary moves the loss to another
  // bill but nothing between the accounts.
  keep(month, { 6701: 300, 1122: -300 })
  expect(await owed()).toEqual([400, 0])
  const paid = { party, way: '银行转账', at: '', note: '', confirmed: true }
  await post('/sales/payment/save', { ...paid, amount: 400 })
  keep(month, { 1002: 400, 1122: -400 })
  // The second bill is settled by the loss, so all of the 400 go to the first.
  expect(await owed()).toEqual([0, 0])
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')

  // They pay a part of the loss after all.
  const twins = { [`loss ${party}`]: 'same' }
  const { no } = await post('/sales/payment/save', { ...paid, amount: 150, twins })
  // 150 of the 300 come back, so half of the loss remains until the payment is undone.
  keep(month, { 1002: 150, 6701: -150 })
  await books.expectAlike()
  await post('/sales/payment/undo', { no })
  keep(month, { 1002: -150, 6701: 150 })
  // What they pay ahead doesn't pay the loss, whatever else changes in its voucher.
  const ahead = await post('/sales/payment/save', { ...paid, amount: 50 })
  // Any change makes the voucher settle its bills again. The 50 must stay an advance all the same,
  // and not be drawn to the bill that the loss has settled.
  await post('/fin/voucher', { id, was: { attach: 0 }, now: { attach: 1 } })
  expect([await owed(), (await get('/ar/list')).advance]).toEqual([[0, 0], 50])
  await post('/sales/payment/undo', { no: ahead.no })
  const [receipt] = await get(
    `/ar/receipts?id=${(await get('/ar/list')).list.find((each: any) => each.order_no === orders[1]).id}`,
  )
  // The loss stands among the receipts of its bill, but it is no payment. It can only be taken
  // back through its voucher, which the refusal names by its summary.
  await expect(post('/sales/payment/undo', { no: receipt.no })).rejects.toThrow(summary)
  await post('/fin/voucher/del', { id })
  keep(month, { 6701: -300, 1122: 300 })
  // The loss is gone, so the second bill is owed in full again, while the first stays paid.
  expect(await owed()).toEqual([0, 300])
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
})

test('what is paid for an order after its loss recovers that, though other goods are still to be paid', async () => {
  const books = await openBooks(app, 789)
  const { keep, post } = books
  const [month] = books.months
  const party = await books.customer('南山水泵')
  const sku = await books.stocked('钢板', 20)
  // The order that is written off below and paid after all. The other sale of 300 stays open
  // throughout.
  const note = await books.sell(party, sku, 10, 40)
  await books.sell(party, sku, 10, 30)
  await books.voucher('6701', '1122', 400, `坏账 南山水泵 ${note}`)
  const twins = { [`loss ${party}`]: 'same' }
  // The note names the lost order. Without it, the 400 might go to the 300 that are still owed,
  // and the loss would stay.
  await post('/sales/payment/save', {
    party,
    amount: 400,
    way: '银行转账',
    at: '',
    note,
    twins,
    confirmed: true,
  })
  // All of the steps in one sum: 700 are sold, 400 of them lost, and the payment takes the whole
  // loss back. So 6701 ends at 0 and isn't listed, and 300 are still owed.
  keep(month, { 1002: 400, 1122: 300, 6001: -700 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
})
