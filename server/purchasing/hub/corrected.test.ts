/** Purchases that are received, invoiced and paid in parts, and receipts that are corrected after the payment was requested. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { openDeliveries } from '../../warehouse/costs/invoiced'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/**
 * All tests share these books, this supplier and this material, so what one test leaves behind is
 * there for the next. Later tests count on that or compare with a balance that they read first.
 * Their order matters.
 */
const books = await openBooks(app, 794)
/**
 * `keep` notes by hand what a step should change on each account, and `expectAlike` compares that
 * with the real books. Debits are positive, and the amounts of one call add up to zero.
 */
const { post, get, keep } = books
const [month] = books.months
const PICTURE = 'data:image/png;base64,AAAA'
const { sku } = await post('/mat/save', material({ name: '木板', unit: '张', price: 20 }))
const texts = { contact: '', tel: '', addr: '', tag: '' }
const { id: supId } = await post('/archive/add', { kind: 'supplier', name: '林场', ...texts })

/**
 * 100 sheets, so 2,000 at the usual price. Ordering alone changes no account, which is why nothing
 * is kept here.
 */
async function order(price = 20) {
  const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), name: '木板', sku }
  return (await post('/pur/po/save', { ...terms, supId, unit: '张', qty: 100, price })).no as string
}
const signed = { name: '王', img: PICTURE }
const proof = {
  photos: { delivery: [PICTURE], receipt: [PICTURE] },
  signs: { delivery: signed, receiver: signed, reviewer: signed },
}
/**
 * Accepts `ok` sheets and rejects none. `price` isn't sent: it serves the expectation and has to
 * be what the order says at that moment. 60 sheets at 20 put 1,200 on 1403 and owe the supplier as
 * much on 2202. The id is that of the first document in the list, taken for the one just booked.
 */
async function receive(po: string, ok: number, price = 20) {
  await post('/pur/po/receive', { po, date: '', whId: 'WH-01', bin: 'A', counts: [{ ok, bad: 0 }], ...proof })
  keep(month, { 1403: ok * price, 2202: ok * -price })
  return (await get('/wms/docs')).list[0].id as number
}
/**
 * Reckons with a price of 20. A delivery that was entered at another price has to be undone by its
 * own request, with its own expectation.
 */
async function undo(id: number, qty: number) {
  await post('/wms/doc/undo', { id })
  keep(month, { 1403: qty * -20, 2202: qty * 20 })
}
/**
 * `amt` is the total of the invoice, `pay` the part of it that is asked for now, and `grns` names
 * the receipts that it is for. Nothing is kept here, because a request changes the accounts where
 * a prepayment is offset, and the caller knows how much that is.
 */
const request = (po: string, no: string, amt: number, pay = amt, grns?: string[]) => {
  const invoice = { type: '电子发票', code: '', no, date: dayText(), amt, img: [PICTURE] }
  return post('/pur/pay/request', { po, planDate: '', budgetItem: '', memo: '', invoice, amt: pay, grns })
}
/**
 * With `cash` 0 this closes a payment order that a prepayment covers wholly, and the accounts stay
 * as they are. `isFinal` says that no more will be paid, even if the goods were booked dearer.
 */
async function pay(no: string, cash: number, isFinal?: true) {
  const how = { date: '', way: '银行转账', serial: '', proof: [PICTURE] }
  await post('/pur/pay/confirm', { no, cash, isFinal, ...how })
  keep(month, { 2202: cash, 1002: -cash })
}
/**
 * Gives each run of the table of steps its own invoice number, as the runs share their books.
 */
let invoiced = 0
const payment = (no: string) => get(`/pur/pay?no=${no}`)

test('a payment order follows its corrected receipt', async () => {
  // Fills the bank account that the later payments draw on.
  await books.voucher('1002', '4001', 50_000, '股东投入')
  keep(month, { 1002: 50_000, 4001: -50_000 })
  const po = await order()
  const prepaid = { supId, po, amt: 1500, date: '', way: '银行转账', budgetItem: '', serial: '', memo: '' }
  await post('/pur/prepay/save', { ...prepaid, proof: [PICTURE] })
  keep(month, { 1123: 1500, 1002: -1500 })
  const first = await receive(po, 100)
  const { no } = await request(po, '10000001', 2000)
  // The request uses the prepayment at once: 1,500 of the 2,000 are settled by it, which leaves
  // 500 to pay in cash.
  keep(month, { 2202: 1500, 1123: -1500 })
  expect(await payment(no)).toMatchObject({ amt: 2000, offset: 1500 })

  // 60 came. Until they are entered, there is nothing to pay, and the prepayment is whole.
  await undo(first, 100)
  keep(month, { 2202: -1500, 1123: 1500 })
  // Without goods the order shrinks to nothing, but `asked` remembers the 2,000, so that it can
  // grow again with the next receipt.
  expect(await payment(no)).toMatchObject({ amt: 0, offset: 0, asked: 2000 })
  const bare = { no, cash: 2000, date: '', way: '银行转账', serial: '', proof: [PICTURE] }
  await expect(post('/pur/pay/confirm', bare)).rejects.toThrow('重新验收')
  await receive(po, 60)
  // 60 sheets cost 1,200, which is less than the 1,500 prepaid. So all of it is offset, and 300
  // stay prepaid.
  keep(month, { 2202: 1200, 1123: -1200 })
  expect(await payment(no)).toMatchObject({ amt: 1200, offset: 1200, asked: 2000 })
  await books.expectAlike()

  // The cashier's form is older than that.
  await expect(post('/pur/pay/confirm', { ...bare, seen: { offset: 1500, amt: 2000 } })).rejects.toThrow(
    '1,200',
  )
  // All 100 sheets are there again. The remaining 300 of the prepayment are drawn too, and `asked`
  // is gone because the order has reached its full amount.
  const rest = await receive(po, 40)
  keep(month, { 2202: 300, 1123: -300 })
  expect(await payment(no)).toMatchObject({ amt: 2000, offset: 1500 })
  expect(await payment(no)).not.toHaveProperty('asked')
  await undo(rest, 40)
  keep(month, { 2202: -300, 1123: 300 })
  await books.expectAlike()

  // The receipt was another order's. Its invoice is free, and so is the prepayment.
  await post('/pur/pay/withdraw', { no })
  // 60 sheets were left, so withdrawing gives 1,200 back to the prepayment. The debt for those
  // sheets stays, and the next test still finds it.
  keep(month, { 2202: -1200, 1123: 1200 })
  expect(await payment(no)).toBeUndefined()
  const other = await order()
  await receive(other, 100)
  // The same invoice number is accepted for another order once its first payment order is
  // withdrawn. The 1,500 were prepaid for the first order, so this one is paid wholly in cash.
  const again = await request(other, '10000001', 2000)
  await pay(again.no, 2000)
  await expect(post('/pur/pay/withdraw', { no: again.no })).rejects.toThrow('完成付款')
  await books.expectAlike()
})

test('an invoice is paid in three parts, by the order that it is for', async () => {
  const po = await order()
  await receive(po, 30)
  await receive(po, 30)
  await receive(po, 40)
  // The parts are 700, 500 and 800, which make up the invoice's 2,000.
  const first = await request(po, '20000001', 2000, 700)
  await pay(first.no, 700)
  // Each part has to state the same total for the invoice. 2,100 contradicts the first request,
  // and the message names the 2,000 that was given there.
  await expect(request(po, '20000001', 2100, 1300)).rejects.toThrow('2,000')
  const second = await request(po, '20000001', 2000, 500)
  const third = await request(po, '20000001', 2000, 800)
  // All three parts are requested, though just one is paid. Requests use up the invoice, not
  // payments, so even 1 more is refused.
  await expect(request(po, '20000001', 2000, 1)).rejects.toThrow()
  // Withdrawing a part frees its 500 for a new request, while the third part isn't touched.
  await post('/pur/pay/withdraw', { no: second.no })
  const instead = await request(po, '20000001', 2000, 500)
  await pay(third.no, 800)
  await pay(instead.no, 500)
  const account = async () =>
    (await get('/pur/accounts')).find((each: { supId: string }) => each.supId === supId).payable
  // Only what the other test's order has brought is owed still.
  expect(await account()).toBe(1200)

  // A cabinet is made of them: 90 are issued in three parts, and 30 come back in two.
  const customer_id = Number((await books.customer('江北家具')).slice(2))
  const items = [{ product_code: '', product_name: '柜子', unit: '个', qty: 3, price: 1000 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const plan = { order: order_no, rt: '', qty: 3, unit: '个', machine: '', team: '', plan: '', due: '' }
  const { no: wo } = await post('/prod/wo/save', plan)
  const paper = { sku, wh: 'WH-01', loc: '', rel: '', by: '', order: wo }
  for (const qty of [20, 30, 40]) await post('/wms/doc/book', { ...paper, kind: '出库', qty })
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 10 })
  // 90 sheets went out and 10 came back. The other 80 cost 1,600, which moves from stock to the
  // work order's cost on 5001.
  keep(month, { 5001: 1600, 1403: -1600 })
  await books.expectAlike()
  for (const qty of [1, 1, 1]) await post('/prod/wo/report', { no: wo, qty })
  for (const qty of [1, 1, 1])
    await post('/prod/wo/receive', { no: wo, qty, wh: 'WH-02', loc: '', quality: '合格' })
  await post('/so/deliver', { order_id })
  // Three cabinets at 1,000 are sold, and the whole 1,600 that they have cost follows them from
  // 5001 to 6401.
  keep(month, { 1122: 3000, 6001: -3000, 6401: 1600, 5001: -1600 })
  // Another 20 sheets come back after the cabinets have left. Their 400 can't come off 5001 any
  // more, which is empty by then, so they lower the cost of what was sold: 1,600 - 400 = 1,200.
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 20 })
  keep(month, { 6401: -400, 1403: 400 })
  await books.expectAlike()
  expect((await get(`/prod/wo/cost?no=${wo}`)).cost).toBe(1200)
  expect(await books.faults()).not.toContain('库存成本')

  const other = await order()
  await receive(other, 100)
  // The invoice's 2,000 are used up by the first order, so it can't pay for another one that has
  // goods of its own.
  await expect(request(other, '20000001', 2000)).rejects.toThrow('已用于付款单')
  await books.expectAlike()
})

test('a month’s invoice is paid by the two orders that it is for', async () => {
  const [first, second] = [await order(), await order()]
  for (const po of [first, second]) await receive(po, 50)
  // One invoice of 2,000 covers both orders. Each has received 50 sheets and asks for its own
  // 1,000.
  await pay((await request(first, '30000001', 2000, 1000)).no, 1000)
  await expect(request(second, '30000001', 2100, 1000)).rejects.toThrow('2,000')
  const { no } = await request(second, '30000001', 2000, 1000)
  await post('/pur/pay/withdraw', { no })
  await pay((await request(second, '30000001', 2000, 1000)).no, 1000)
  // The first order now owes another 1,000, but both halves of the invoice are spent. New goods
  // don't open it again.
  await receive(first, 50)
  await expect(request(first, '30000001', 2000, 1000)).rejects.toThrow('已用于付款单')
  await books.expectAlike()
})

test('what was paid for goods that were another order’s pays for that one, by the same invoice', async () => {
  const [first, second] = [await order(), await order()]
  const mistaken = await receive(first, 50)
  await pay((await request(first, '60000001', 1000)).no, 1000)
  // The 1,000 are paid, but the goods that they were for are gone from this order.
  await undo(mistaken, 50)
  await receive(second, 50)
  const { overpaid } = await get(`/pur/po/detail?no=${second}`)
  // The second order's details offer the money that the first one has paid too much, with the
  // invoice by which it can be claimed.
  expect(overpaid).toContainEqual(expect.objectContaining({ po: first, invoice: '60000001', amt: 1000 }))

  // Also where it is withdrawn and requested again.
  const { no } = await request(second, '60000001', 1000)
  await post('/pur/pay/withdraw', { no })
  // The request itself moved nothing between accounts. Withdrawing it turns the 1,000 into a
  // prepayment, and the next request draws that again, so there is no cash left to pay.
  keep(month, { 1123: 1000, 2202: -1000 })
  await books.expectAlike()
  const again = await request(second, '60000001', 1000)
  keep(month, { 1123: -1000, 2202: 1000 })
  expect(again).toMatchObject({ amt: 1000, offset: 1000 })
  await pay(again.no, 0)
  await books.expectAlike()

  // The first order's own goods are paid by their own invoice.
  await receive(first, 50)
  // The invoice went along with the money to the second order. The first one needs a new invoice,
  // and nothing is offset against that.
  await expect(request(first, '60000001', 1000)).rejects.toThrow('已用于付款单')
  const own = await request(first, '60000002', 1000)
  expect(own).toMatchObject({ offset: 0 })
  await pay(own.no, 1000)
  await books.expectAlike()
})

test('its invoice takes the money along where the first order was ended, and back where that has the goods after all', async () => {
  const [first, second] = [await order(), await order()]
  const mistaken = await receive(first, 50)
  await pay((await request(first, '70000001', 1000)).no, 1000)
  await undo(mistaken, 50)
  await post('/pur/po/end', { no: first })
  // Ending the order says that no goods will follow, so the 1,000 paid for them become a
  // prepayment at once.
  keep(month, { 1123: 1000, 2202: -1000 })
  await books.expectAlike()

  const others = await receive(second, 50)
  const { overpaid } = await get(`/pur/po/detail?no=${second}`)
  // `payment` is empty here: the money is a prepayment by now, but it is still found by the order
  // and the invoice that it came from.
  expect(overpaid).toContainEqual({ payment: '', po: first, invoice: '70000001', amt: 1000 })
  const given = await request(second, '70000001', 1000)
  expect(given).toMatchObject({ offset: 1000 })
  // The request drew the 1,000 and the undone receipt gives them back. These two cancel each
  // other, so besides the receipt itself nothing is kept for them.
  await undo(others, 50)
  await books.expectAlike()
  const third = await order()
  await receive(third, 50)
  // The third order claims the same money by the same invoice, and as it keeps its goods, the
  // money stays with it.
  const { no, offset } = await request(third, '70000001', 1000)
  expect(offset).toBe(1000)
  keep(month, { 1123: -1000, 2202: 1000 })
  await pay(no, 0)
  await books.expectAlike()
  // The second one's own goods have another invoice. Whoever takes the wrong one reads which it is.
  await receive(second, 10)
  expect(await payment(given.no)).toMatchObject({ amt: 0 })
  await expect(request(second, '70000001', 200)).rejects.toThrow(`本单用 ${third} 的那张发票`)
})

test('accepted goods go back to their supplier, before and after they are paid for', async () => {
  const po = await order()
  await receive(po, 100)
  const sendBack = (qty: number) =>
    post('/wms/doc/book', { kind: '出库', sku, wh: 'WH-01', qty, loc: '', rel: '', by: '', order: po })
  const wanted = (text: string) => get(`/wms/wanted?${new URLSearchParams({ sku, text })}`)
  // The text has to say that goods go back: `退` is what `isReturn` looks for. The order's number
  // alone doesn't offer an order whose goods have all come.
  expect(await wanted(`退供应商 ${po}`)).toContainEqual(expect.objectContaining({ no: po, named: true }))
  expect(await wanted(po)).not.toContainEqual(expect.objectContaining({ no: po }))

  const { no } = await request(po, '40000001', 2000)
  await sendBack(10)
  // 10 sheets at 20 are sent back before anything is paid, so the debt falls by 200, and the open
  // payment order with it.
  keep(month, { 1403: -200, 2202: 200 })
  expect(await payment(no)).toMatchObject({ amt: 1800 })
  await pay(no, 1800)
  await books.expectAlike()

  await sendBack(5)
  // Everything is paid by now. The 100 for these 5 sheets can't lower a debt, so they become a
  // credit with the supplier on 1123.
  keep(month, { 1403: -100, 1123: 100 })
  await books.expectAlike()
  const credit = async () => (await get('/pur/prepay/sums'))[supId].balance
  const before = await credit()
  // 100 came, and 10 and 5 went back, so 85 are left to return.
  await expect(sendBack(86)).rejects.toThrow('只有 85 张')

  // The second ones have stayed after all.
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  keep(month, { 1403: 100, 1123: -100 })
  await books.expectAlike()
  expect(await credit()).toBe(before - 100)
  // The 5 are no longer counted as sent back, the first 10 still are.
  expect((await get(`/pur/po/detail?no=${po}`)).order.items).toMatchObject([{ back: 10 }])

  // Some expire, and go back by the page of such batches.
  await post('/inv/batch/in', { sku, qty: 8, exp_date: dayText(5) })
  const [{ id }] = await get('/lot/list')
  expect(await post('/lot/dispose', { id, way: '退货' })).toEqual({ taken: 8 })
  keep(month, { 1403: -160, 1123: 160 })
  await books.expectAlike()
  // `before` included the 100 for the 5 sheets that stayed after all. Without them, and with 8 ×
  // 20 = 160 for the batch, the credit is 60 higher.
  expect(await credit()).toBe(before + 60)

  // The supplier pays that back in cash.
  const { rows } = await get('/lists/window?list=prepayments')
  // The return has become a prepayment of its own, which is found by the quantity in its memo.
  const { no: prepaid } = rows.find(({ memo }: { memo: string }) => memo.includes('8 张'))
  const refund = (amt: number) => post('/pur/prepay/refund', { no: prepaid, amt, way: '现金' })
  await refund(100)
  // 100 of the 160 are refunded, so 60 are left and 61 are refused.
  await expect(refund(61)).rejects.toThrow('60')
  await refund(60)
  const newest = async () => (await get('/lists/window?list=prepayments')).rows[0].no
  // Takes back the refund of 60, which is the newest entry. The credit itself came from a return
  // and can't be undone here. Since the 60 are refunded once more, the accounts change by 160
  // altogether.
  await post('/pur/prepay/undo', { no: await newest() })
  await expect(post('/pur/prepay/undo', { no: prepaid })).rejects.toThrow('由退货转来')
  await refund(60)
  keep(month, { 1123: -160, 1001: 160 })
  // What was paid ahead is typed wrongly, and taken back.
  const ahead = { supId, po: '', amt: 5000, date: '', way: '银行转账', budgetItem: '', serial: '1', memo: '' }
  await post('/pur/prepay/save', { ...ahead, proof: [PICTURE] })
  await post('/pur/prepay/undo', { no: await newest() })
  await books.expectAlike()
  expect(await credit()).toBe(before - 100)
})

test('what was paid for goods that never came is there for the next bill once nobody awaits them', async () => {
  const po = await order()
  const receipt = await receive(po, 100)
  await pay((await request(po, '50000001', 2000)).no, 2000)
  await undo(receipt, 100)
  // 2,000 were paid and 60 sheets worth 1,200 have come. The other 800 wait for the missing 40
  // sheets until the order is ended.
  await receive(po, 60)
  const credit = async () => (await get('/pur/prepay/sums'))[supId].balance
  const before = await credit()
  await post('/pur/po/end', { no: po })
  keep(month, { 1123: 800, 2202: -800 })
  expect(await credit()).toBe(before + 800)
  await books.expectAlike()
  const { orders } = await get(`/pur/statement?supId=${supId}`)
  expect(orders.find((each: { no: string }) => each.no === po)).toMatchObject({
    payable: 1200,
    settled: 1200,
  })

  // It settles another bill, whose payment order is then withdrawn. What the supplier had refunded doesn't come back.
  const other = await order()
  await receive(other, 100)
  const { no } = await request(other, '50000002', 2000)
  // The credit is read between the request and the offset. Withdrawing has to bring back exactly
  // the 2,000 that were offset, so nothing is kept for these steps.
  const drawn = await credit()
  await post('/pur/pay/offset', { no, amt: 2000 })
  await post('/pur/pay/withdraw', { no })
  expect(await credit()).toBe(drawn)
  await books.expectAlike()
})

test('accepted goods of the warehouse’s own order go back, and are owed again where that was a mistake', async () => {
  const supplier_id = await books.supplier('松源木业')
  await books.buy(supplier_id, sku, 50, 20, 'WH-01')
  keep(month, { 1403: 1000, 2202: -1000 })
  const wanted = await get(`/wms/wanted?${new URLSearchParams({ sku, text: '退供应商' })}`)
  // The helper that buys isn't asked for the order's number, so it is looked up by the supplier
  // among the orders that goods can go back to.
  const { no: order } = wanted.find(({ whose }: { whose: string }) => whose === '松源木业')
  const sendBack = (qty: number) =>
    post('/wms/doc/book', { kind: '出库', sku, wh: 'WH-01', qty, loc: '', rel: '', by: '', order })
  await sendBack(10)
  keep(month, { 1403: -200, 2202: 200 })
  await books.expectAlike()
  // 40 of the 50 sheets are still accepted, at 20 each. That is also why 41 can't go back.
  expect((await get('/pur/receipt/accepted'))[supplier_id]).toBe(800)
  await expect(sendBack(41)).rejects.toThrow('只有 40 张')
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  keep(month, { 1403: 200, 2202: -200 })
  await books.expectAlike()

  await post('/inv/batch/in', { sku, qty: 8, batch_no: '将过期', exp_date: dayText(5) })
  const { id } = (await get('/lot/list')).find(({ no }: { no: string }) => no === '将过期')
  expect(await post('/lot/dispose', { id, way: '退货' })).toEqual({ taken: 8 })
  keep(month, { 1403: -160, 2202: 160 })
  await books.expectAlike()
  // The 8 of the batch count as returned too, so 42 are the whole rest of the 50.
  await sendBack(42)
  keep(month, { 1403: -840, 2202: 840 })
  await books.expectAlike()
})

test('a price that was mistyped is put right before or after its goods are paid', async () => {
  const correct = (no: string) =>
    post('/pur/po/price', { no, name: '木板', was: { price: 200 }, now: { price: 20 } })
  const [first, second] = [await order(200), await order(200)]
  for (const po of [first, second]) await receive(po, 100, 200)
  const waiting = await request(first, '91000001', 20_000)
  await correct(first)
  // 100 sheets were booked at 200. At 20 they are worth 18,000 less, and so is the debt. The
  // payment order that waits follows from 20,000 to 2,000.
  keep(month, { 1403: -18_000, 2202: 18_000 })
  expect(await payment(waiting.no)).toMatchObject({ amt: 2000 })
  await pay(waiting.no, 2000)
  await books.expectAlike()

  // What was paid has told the right price already.
  await pay((await request(second, '91000002', 2000)).no, 2000, true)
  keep(month, { 1403: -18_000, 2202: 18_000 })
  await correct(second)
  await books.expectAlike()
  const { rows } = await get('/pur/po/list')
  for (const po of [first, second])
    expect(rows.find(({ no }: { no: string }) => no === po)).toMatchObject({
      amount: 2000,
      payable: 2000,
      paid: 2000,
    })
})

test('of a mistyped order, only those deliveries keep their cost whose invoice or payment has told it', async () => {
  const po = await order(200)
  // Three deliveries of one mistyped order, which learn their right price in different ways: 40
  // sheets by an invoice, 30 by a final payment, and 30 by the corrected order.
  const invoiced = await receive(po, 40, 200)
  for (const qty of [30, 30]) await receive(po, qty, 200)
  const back = { kind: '出库', sku, wh: 'WH-01', qty: 10, loc: '', rel: '', by: '', order: po }
  await post('/wms/doc/book', back)
  // The 10 sheets go back at the price that is still booked, 200.
  keep(month, { 1403: -2000, 2202: 2000 })
  await books.invoice('93000001', '林场', 707.96, 92.04, () => `goods ${invoiced}`)
  // The invoice says 707.96 and 92.04 of tax, together 800 for 40 sheets. They were booked at
  // 8,000, so stock falls by 8,000 - 707.96 and the debt by 7,200.
  keep(month, { 1403: -7292.04, 2221: 92.04, 2202: 7200 })
  const { receipts } = await get(`/pur/po/detail?no=${po}`)
  const { no } = await request(po, '93000002', 600, 600, [receipts[0].no])
  await pay(no, 600, true)
  // The named receipt has 30 sheets, booked at 6,000. 600 are the final payment for them, so 5,400
  // come off.
  keep(month, { 1403: -5400, 2202: 5400 })
  await post('/pur/po/price', { no: po, name: '木板', was: { price: 200 }, now: { price: 20 } })
  // Of the last 30 sheets 10 went back, so 20 × 180 = 3,600 are corrected. The other two
  // deliveries keep the cost that they have been told.
  keep(month, { 1403: -3600, 2202: 3600 })
  await books.expectAlike()
  const payable = async () =>
    (await get('/pur/po/list')).rows.find((each: { no: string }) => each.no === po).payable
  // 800 by the invoice, 600 by the payment, and 20 × 20 = 400 by the order.
  expect(await payable()).toBe(1800)

  // It was confirmed for the wrong order.
  await post('/pur/pay/confirm/undo', { no })
  // Just the money comes back. The delivery doesn't return to 200, because the order says 20 by
  // now.
  keep(month, { 2202: -600, 1002: 600 })
  // The invoice's voucher is deleted.
  const { list } = await get(`/fin/voucher/list?period=${month}`)
  const { id } = list.find(({ summary }: { summary: string }) => summary.includes('93000001'))
  await post('/fin/voucher/del', { id })
  // Without its invoice, the delivery costs what the order says: 40 × 20 = 800 instead of 707.96.
  // What is owed stays the same.
  keep(month, { 1403: 92.04, 2221: -92.04 })
  await books.expectAlike()
  expect(await payable()).toBe(1800)
})

test('who pays for a delivery whose invoice is booked leaves the next one open for its own', async () => {
  const po = await order()
  const [invoiced, next] = [await receive(po, 50), await receive(po, 50)]
  await books.invoice('94000001', '林场', 884.96, 115.04, () => `goods ${invoiced}`, 'owed')
  keep(month, { 1403: -115.04, 2221: 115.04 })
  const { receipts } = await get(`/pur/po/detail?no=${po}`)
  // Names the receipt of the delivery whose invoice is booked, so that the payment isn't taken for
  // the other one of the same size.
  await pay((await request(po, '94000001', 1000, 1000, [receipts[1].no])).no, 1000)
  await books.expectAlike()
  // `owed` is in hundredths: 1e5 stands for the 1,000 of 50 sheets.
  expect(await books.inside(openDeliveries)).toContainEqual(expect.objectContaining({ id: next, owed: 1e5 }))
})

test('goods whose invoice has told the right price are entered anew once their order has it, too', async () => {
  const po = await order(200)
  const mistaken = await receive(po, 100, 200)
  await books.invoice('92000001', '林场', 1769.91, 230.09, () => `goods ${mistaken}`)
  await post('/wms/doc/undo', { id: mistaken })
  await post('/pur/po/price', { no: po, name: '木板', was: { price: 200 }, now: { price: 20 } })
  // The undone receipt takes 20,000 off stock and debt. The 230.09 of tax stay apart, because the
  // invoice is still booked: with the new receipt of 2,000, the stock ends at 1,769.91.
  keep(month, { 1403: -20_230.09, 2221: 230.09, 2202: 20_000 })
  await receive(po, 100)
  await books.expectAlike()
  expect(await request(po, '92000002', 2000)).toMatchObject({ amt: 2000 })
})

// What each supplier is owed follows from what is really there, whatever happened to the delivery, its price and its invoice.
test.each([
  ['taken back', ['undo', 'price', 'delete', 'receive']],
  ['entered anew', ['undo', 'receive', 'price', 'delete']],
  ['entered anew at the right price', ['undo', 'price', 'receive', 'delete']],
  ['without its voucher by then', ['undo', 'delete', 'price', 'receive']],
])('an order owes what its goods cost, where a delivery with an invoice was %s', async (_, steps) => {
  const po = await order()
  const mistaken = await receive(po, 100)
  const number = `95${String(++invoiced).padStart(6, '0')}`
  // 1,858.41 and 241.59 of tax are 2,100, so the invoice tells a price of 21 where the order said
  // 20.
  await books.invoice(number, '林场', 1858.41, 241.59, () => `goods ${mistaken}`)
  // These steps post directly and keep nothing, since what each one changes depends on those
  // before it. The end is the same for each sequence.
  const does: Record<string, () => Promise<unknown>> = {
    undo: () => post('/wms/doc/undo', { id: mistaken }),
    price: () => post('/pur/po/price', { no: po, name: '木板', was: { price: 20 }, now: { price: 21 } }),
    receive: () =>
      post('/pur/po/receive', {
        po,
        date: '',
        whId: 'WH-01',
        bin: 'A',
        counts: [{ ok: 100, bad: 0 }],
        ...proof,
      }),
    async delete() {
      const { list } = await get(`/fin/voucher/list?period=${month}`)
      const { id } = list.find(({ summary }: { summary: string }) => summary.includes(number))
      await post('/fin/voucher/del', { id })
    },
  }
  for (const step of steps) await does[step]!()
  // `receive` has kept 2,000 for the first delivery. In the end 100 sheets at 21 are there and the
  // invoice's voucher is gone, so 100 are missing and there is no tax.
  keep(month, { 1403: 100, 2202: -100 })
  await books.expectAlike()
  const { rows } = await get('/pur/po/list')
  expect(rows.find(({ no }: { no: string }) => no === po)).toMatchObject({ payable: 2100 })
})

test('two orders owe what their own goods cost, where one invoice has told that of both, or of goods that were the other’s', async () => {
  // Answers in the order of its arguments, whatever the order of the list.
  const payables = async (...orders: string[]) => {
    const { rows } = await get('/pur/po/list')
    return orders.map((po) => rows.find(({ no }: { no: string }) => no === po).payable)
  }
  const [first, second] = [await order(), await order()]
  const mistaken = await receive(first, 100)
  await books.invoice('98000001', '林场', 1858.41, 241.59, () => `goods ${mistaken}`)
  keep(month, { 1403: 100 - 241.59, 2221: 241.59, 2202: -100 })
  await undo(mistaken, 100)
  await receive(second, 100)
  // The goods and their invoice belong to the second order now. It owes the 2,100 of the invoice,
  // not the 2,000 of its own price.
  expect(await payables(first, second)).toEqual([0, 2100])

  const [mistyped, other] = [await order(40), await order()]
  const docs = [await receive(mistyped, 50, 40), await receive(other, 50)]
  await books.invoice('98000002', '林场', 1769.91, 230.09, () => `goods ${docs.join(' ')}`)
  // The two deliveries were booked at 2,000 and 1,000, and their common invoice says 2,000 with
  // tax. So the debt falls by 1,000, and the later correction of the price has nothing left to
  // change.
  keep(month, { 1403: -1230.09, 2221: 230.09, 2202: 1000 })
  await post('/pur/po/price', { no: mistyped, name: '木板', was: { price: 40 }, now: { price: 20 } })
  expect(await payables(mistyped, other)).toEqual([1000, 1000])

  const both = [await order(), await order()]
  const papers = [await receive(both[0]!, 50), await receive(both[1]!, 50)]
  for (const [at, doc] of papers.entries()) {
    // The first invoice is 1,000 + 130 = 1,130, the second 1,100 + 143 = 1,243. They differ so
    // that a mix-up would show.
    const [amount, tax] = [1000 + 100 * at, 130 + 13 * at]
    await books.invoice(`9800001${at}`, '林场', amount, tax, () => `goods ${doc}`)
    keep(month, { 1403: amount - 1000, 2221: tax, 2202: 1000 - amount - tax })
  }
  // Both deliveries are undone before either is entered again. Each order still has to find its
  // own invoice.
  for (const doc of papers) await undo(doc, 50)
  for (const po of both) await receive(po, 50)
  expect(await payables(...both)).toEqual([1130, 1243])
  await books.expectAlike()
})

test('what is paid beyond a delivery is its price, or is for the next one, as its payer says', async () => {
  // 50 sheets are worth 1,000, but 1,300 are paid while 50 more are awaited. The first round takes
  // the 300 for a higher price, the second for a part of the next delivery.
  for (const isNext of [false, true]) {
    const po = await order()
    await receive(po, 50)
    const { no } = await request(po, `9600000${Number(isNext)}`, 1300, 1000)
    const confirm = (twins: Record<string, string>) =>
      post('/pur/pay/confirm', {
        no,
        cash: 1300,
        date: '',
        way: '银行转账',
        serial: '',
        proof: [PICTURE],
        twins,
      })
    // Without the payer's answer the payment is refused, and the message names the 300.
    await expect(confirm({})).rejects.toThrow('多付 ¥300')
    await confirm({ [`ahead ${no}`]: isNext ? 'same' : 'other' })
    keep(month, { 2202: 1300, 1002: -1300 })
    // As a price, the 300 make the goods dearer. As money paid ahead, they stay on 2202, and the
    // next request needs just 700 of its 1,000.
    if (!isNext) keep(month, { 1403: 300, 2202: -300 })
    await receive(po, 50)
    const next = await request(po, `9700000${Number(isNext)}`, 1000, isNext ? 700 : 1000)
    expect(next.left).toBeUndefined()
    await books.expectAlike()
  }
})

test('a payment order asks for all again once another one for the same order is withdrawn', async () => {
  const po = await order()
  const mistaken = await receive(po, 50)
  const { no } = await request(po, '80000001', 1000)
  await receive(po, 50)
  const own = await request(po, '80000002', 1000)
  await undo(mistaken, 50)
  // One delivery of 1,000 is left for two requests. The older one has it, so the newer one falls
  // to nothing until the other is withdrawn.
  expect(await payment(own.no)).toMatchObject({ amt: 0 })
  await post('/pur/pay/withdraw', { no })
  expect(await payment(own.no)).toMatchObject({ amt: 1000 })
  await pay(own.no, 1000)
  await books.expectAlike()
})

test('a payment that was confirmed for the wrong order is taken back with all that it had changed', async () => {
  const po = await order()
  await receive(po, 100)
  // Takes a picture of all that a payment can change here. `rev` is left out, so the comparison
  // doesn't depend on it. `no` is declared further down, so this can't be called before the
  // request is made.
  const state = async () => {
    const { list } = await get(`/fin/trial?period=${month}`)
    const ends = list.flatMap(({ code, end }: { code: string; end: number }) => (end ? `${code} ${end}` : []))
    const [accounts, { worth }] = [await get('/pur/accounts'), await get('/fin/stock/gap')]
    const open = await books.inside(openDeliveries)
    const { rev: _, ...own } = await payment(no)
    return { ends, accounts, worth, open, payment: own }
  }
  const { no } = await request(po, '90000001', 2200, 2000)
  const before = await state()
  const how = { date: '', way: '银行转账', serial: '', proof: [PICTURE] }
  // Dearer than ordered.
  await post('/pur/pay/confirm', { no, cash: 2200, ...how })
  const paid = await state()
  expect(paid.worth).toBe(before.worth + 200)
  await post('/pur/pay/confirm/undo', { no })
  expect(await state()).toEqual(before)
  await expect(post('/pur/pay/confirm/undo', { no })).rejects.toThrow('还没有付款')

  // Paid once more, it is as if it had been paid once.
  await post('/pur/pay/confirm', { no, cash: 2200, ...how })
  // Compared with the first payment, so anything that undoing had left behind would be counted
  // twice here.
  const { payment: again, ...others } = await state()
  expect(others).toEqual({ ends: paid.ends, accounts: paid.accounts, worth: paid.worth, open: paid.open })
  expect(again).toMatchObject({ amt: 2200, st: '已付款' })
  // Once the profit is carried over to 4103, the payment can't be taken back. This changes the
  // shared books for good, so it stands at the very end.
  await books.voucher('6001', '4103', 1, '结转损益')
  await expect(post('/pur/pay/confirm/undo', { no })).rejects.toThrow('已结转损益')
})
