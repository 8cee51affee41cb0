/** What money and invoices are for, against a page that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText, instantOf } from '../../../../api/times'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { PAYMENTS } from '../records'

/**
 * One app serves all the tests here, so each passes its own number to openBooks, the parametrised
 * ones once per case. A new test needs a number that no other uses.
 */
const app = await shareTestApp()
// Fake timers would otherwise outlast these tests. `void` drops what useRealTimers returns.
afterAll(() => void vi.useRealTimers())

// The machine costs 800,000. Two payments of 240,000 come before it leaves and one after, while an
// older bill of 120,000 stays open throughout, to show that money goes where its note or the due
// dates send it.
test('a machine is paid in stages by a customer who still owes an older retention', async () => {
  const books = await openBooks(app, 782)
  const { post, get, keep } = books
  const [first, second] = books.months
  await books.voucher('1002', '4001', 5000, '股东投入')
  // A hand-kept entry has debits as positive and credits as negative amounts, so the amounts of
  // one call add up to zero. That holds for every keep call below.
  keep(first, { 1002: 5000, 4001: -5000 })
  const sku = await books.stocked('点胶机', 3)
  const party = await books.customer('天工汽配')
  const send = (amount: number, note: string) =>
    post('/sales/payment/save', { party, amount, way: '银行转账', at: '', note, confirmed: true })
  const pay = async (amount: number, note: string) => (await send(amount, note)).no
  // Gives each listed bill as a pair of order number and balance, sorted by order number, with the
  // unassigned advance as the last element. The sort makes the comparison independent of the order
  // in which the server lists the bills.
  const owed = async () => {
    const { list, advance } = await get('/ar/list')
    return [...list.map(({ order_no, bal }: any) => [order_no, bal]).sort(), advance]
  }

  // The retention of the first machine is due in two years.
  const older = await books.sell(party, sku, 1, 120_000)
  keep(first, { 1122: 120_000, 6001: -120_000 })
  const [{ id, due_date }] = (await get('/ar/list')).list
  await post('/ar/save', { id, was: { due_date }, now: { due_date: dayText(730) } })

  const items = [{ product_code: sku, product_name: '点胶机', unit: '张', qty: 1, price: 800_000 }]
  // `party` has two characters in front of the number that the order form wants as customer_id, so
  // these are cut off.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  await pay(240_000, `订单 ${order} 首款 30%`)
  // Both notes hold the full order number, so both payments wait for this order rather than settle
  // the older 120,000. This one is remembered because it is undone at the end.
  const wrong = await pay(240_000, `${order} 发货款`)
  keep(first, { 1002: 480_000, 2203: -480_000 })
  expect(await owed()).toEqual([[older, 120_000], 480_000])
  await books.expectAlike()

  on(`${second}-02`)
  // Used twice, as the first delivery is undone. The shipment is saved before the order is marked
  // as delivered, and its amount is the full price of the one machine.
  const deliver = async () => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 1, qty: '1 台', amount: 800_000 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id })
  }
  await deliver()
  // The bill of 800,000 takes up both advances: 800,000 − 480,000 leaves 320,000, and no advance
  // remains.
  expect(await owed()).toEqual([[older, 120_000], [order, 320_000], 0])
  // It hasn't left yet after all, so what was paid for it waits again.
  const [paper] = (await get('/wms/docs')).list
  await post('/wms/doc/undo', { id: paper.id })
  // Undoing the paper removes the bill of the order from the list and turns the 480,000 into an
  // advance again. The older bill must not pick up any of it.
  expect(await owed()).toEqual([[older, 120_000], 480_000])
  await deliver()
  // Delivered, undone and delivered again nets out to one delivery, so the page gets the sale and
  // the use of the advance only once.
  keep(second, { 1122: 800_000, 6001: -800_000 })
  keep(second, { 2203: 480_000, 1122: -480_000 })
  await books.expectAlike()

  // What names no order pays what is due first, and so does a part of its number.
  expect(await send(240_000, `${order.slice(0, -1)} 验收款`)).toMatchObject({
    paid: [{ order_no: order, amount: 240_000 }],
    advance: 0,
  })
  // The older bill was put off by two years, so the new one is due first and falls from 320,000 to
  // 80,000. A shortened number must not count as naming the order, though here both readings would
  // lead to the same bill.
  keep(second, { 1002: 240_000, 1122: -240_000 })
  expect(await owed()).toEqual([[older, 120_000], [order, 80_000], 0])
  await post('/sales/payment/undo', { no: wrong })
  expect(await owed()).toEqual([[older, 120_000], [order, 320_000], 0])
  // The undone payment was booked in the first month and used up in the second, so each month
  // loses its own part: the receipt there, the settlement here. What is owed rises from 80,000
  // back to 320,000.
  keep(first, { 1002: -240_000, 2203: 240_000 })
  keep(second, { 2203: -240_000, 1122: 240_000 })
  await books.expectAlike()
})

test('a customer gets one invoice a month for three deliveries a week, and pays them at once', async () => {
  const books = await openBooks(app, 783)
  const { post, get, keep } = books
  const [first, second] = books.months
  await books.voucher('1002', '4001', 5000, '股东投入')
  keep(first, { 1002: 5000, 4001: -5000 })
  const sku = await books.stocked('钢化玻璃', 1000)
  const party = await books.customer('佳美门窗')
  const other = await books.customer('别家门窗')
  // Sells as many panes as the number of the day, so the deliveries differ in amount and a mix-up
  // shows in the totals. It answers the number of panes, from which the expected invoices and
  // taxes are worked out. A pane costs 113, which is 100 and 13% tax.
  const deliver = async (days: number[], month: string) => {
    for (const day of days) {
      on(`${month}-${String(day).padStart(2, '0')}`)
      await books.sell(party, sku, day, 113)
      keep(month, { 1122: day * 113, 6001: -day * 113 })
    }
    return days.reduce((all, day) => all + day, 0)
  }
  const open = async () => (await get('/sales/uninvoiced')).map(({ cus, amount }: any) => [cus, amount])
  const invoice = async (order: string, amt: number) => {
    const reply = await post('/sales/invoice/save', { party, order, amt, taxRate: 13, title: '' })
    // A save that comes back with a question has no id, so there is nothing to issue and the
    // caller gets the question itself.
    if (reply.id) await post('/sales/invoice/issue', { id: reply.id })
    return reply
  }
  // This customer is never invoiced or paid for, so its 113 has to stay in each of the lists
  // below, untouched by what happens to the other one.
  await books.sell(other, sku, 1, 113)
  keep(first, { 1122: 113, 6001: -113 })

  // The eleven days add up to 173 panes, worth 19,549 with tax.
  const qty = await deliver([5, 6, 8, 12, 13, 15, 19, 20, 22, 26, 27], first)
  // An empty order makes the invoice cover what the customer has had delivered so far. Its amount
  // is without tax: 173 × 100 = 17,300.
  const { id, orders } = await invoice('', qty * 100)
  // Deliveries were entered with their full price as sales, so the invoice moves the tax out of
  // them: 173 × 13 = 2,249.
  keep(first, { 6001: qty * 13, 2221: -qty * 13 })
  expect(await open()).toEqual([['别家门窗', 113]])
  const [covered] = Object.keys(orders)
  // The order is already covered by the monthly invoice, so billing it again by its number must
  // raise a question instead of saving a second invoice.
  expect(await invoice(covered!, 500)).toHaveProperty('question')
  await books.expectAlike()

  // The first delivery of the next month isn't in that invoice.
  const more = await deliver([2], second)
  expect(await open()).toEqual([
    ['佳美门窗', more * 113],
    ['别家门窗', 113],
  ])
  // One payment of 19,549 settles all eleven bills of the first month, and the 226 of the new
  // delivery stay open.
  const amount = qty * 113
  await post('/sales/payment/save', { party, amount, way: '银行转账', at: '', note: '上月货款' })
  keep(second, { 1002: amount, 1122: -amount })
  const { list } = await get('/ar/list')
  expect(list.filter(({ bal }: any) => bal).map(({ bal }: any) => bal)).toEqual([113, more * 113])
  await post('/sales/invoice/reverse', { id })
  // The reversal is entered in the month in which it happens, not in that of the invoice.
  keep(second, { 6001: -qty * 13, 2221: qty * 13 })
  // Eleven deliveries of the first month are open again, next to the one of the second month and
  // the one of the other customer.
  expect(await open()).toHaveLength(13)
  await books.expectAlike()

  // The next one is issued before the last delivery. That one is taken back and leaves once more, on another order.
  const twins = { [`invoiced ahead ${party}`]: 'same' }
  const ahead = { party, order: '', amt: (qty + more + 3) * 100, taxRate: 13, title: '', twins }
  await post('/sales/invoice/issue', { id: (await post('/sales/invoice/save', ahead)).id })
  // Of the 178 panes invoiced only 175 have left. Their tax, 2,275, comes out of the sales, while
  // the 39 for the three that are still to come wait in 2203.
  keep(second, { 6001: (qty + more) * 13, 2203: 3 * 13, 2221: -(qty + more + 3) * 13 })
  await books.expectAlike()
  // Both rounds deliver the same three panes. Only the first is taken back, as the second leaves
  // the loop before that, so the invoice has to cover the new order as it covered the old one.
  for (const _ of ['mistaken', 'right']) {
    expect(await open()).toEqual([['别家门窗', 113]])
    await deliver([3], second)
    // The deliver helper has entered 339 as sales, and the tax that waited, 39, now comes out of
    // them.
    keep(second, { 2203: -3 * 13, 6001: 3 * 13 })
    expect(await open()).toEqual([['别家门窗', 113]])
    await books.expectAlike()
    if (_ === 'right') break
    await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
    // Undoes both entries of this round: 339 is no longer owed, sales lose 339 − 39 = 300, and the
    // 39 wait again for the next delivery.
    keep(second, { 1122: -3 * 113, 6001: 3 * 113 - 3 * 13, 2203: 3 * 13 })
    await books.expectAlike()
  }
})

test.each(['payment', 'loss'])(
  'a mistaken %s that is taken back leaves no trace in what is due',
  async (kind) => {
    // The two kinds run on separate books, so what one run leaves behind can't settle anything in
    // the other.
    const books = await openBooks(app, kind === 'loss' ? 7841 : 7842)
    const { post, get, keep } = books
    const [first, second] = books.months
    const sku = await books.stocked('钢化玻璃', 9)
    const party = await books.customer('佳美门窗')
    const pay = { party, amount: 100, way: '银行转账', at: '', note: '', confirmed: true }
    const orders = [await books.sell(party, sku, 1, 100)]
    // Either kind takes 100 off what the customer owes: a loss as a voucher on 1122 with the
    // customer's name in its summary, or a payment without a note. takeBack has to match, as each
    // is removed by its own route and its own key.
    const mistake = () =>
      kind === 'loss' ? books.voucher('6701', '1122', 100, '坏账 佳美门窗') : post('/sales/payment/save', pay)
    const takeBack = ({ id, no }: Record<'id' | 'no', unknown>) =>
      kind === 'loss' ? post('/fin/voucher/del', { id }) : post('/sales/payment/undo', { no })
    // Translates open bills into their positions in `orders`, so 0 is the oldest sale. Paid bills
    // yield an empty array, which flatMap drops.
    const open = async () =>
      (await get('/ar/list')).list.flatMap(({ order_no, bal }: any) => (bal ? orders.indexOf(order_no) : []))

    // The right payment has waited for the next delivery, as the first one seemed to be paid.
    const wrong = await mistake()
    // The first bill already seems settled, so this payment finds nothing to pay and waits. The
    // answer 'other' says that it isn't the money that was written off as a loss.
    await post('/sales/payment/save', { ...pay, twins: { [`loss ${party}`]: 'other' } })
    on(`${second}-02`)
    orders.push(await books.sell(party, sku, 1, 100))
    expect(await open()).toEqual([])
    await takeBack(wrong)
    // Without the mistake, the right payment belongs to the older bill 0, so it moves there from
    // bill 1, which is open again.
    expect(await open()).toEqual([1])
    // The mistake and its removal cancel out, which leaves one sale and one payment of 100 in the
    // first month. The page doesn't show which bill the payment settles.
    keep(first, { 1002: 100, 6001: -100 })
    keep(second, { 1122: 100, 6001: -100 })
    await books.expectAlike()

    // What was entered for one bill stays with that.
    const another = await mistake()
    on(`${second}-03`)
    orders.push(await books.sell(party, sku, 1, 100))
    // The second mistake has settled bill 1, so the only bill with a balance is the new one, at
    // position 2.
    const { id } = (await get('/ar/list')).list.find((bill: any) => bill.bal)
    await post('/ar/receive', { id, amount: '100', way: '现金' })
    await takeBack(another)
    // Money received for a particular bill isn't redistributed. When the mistake goes, bill 2
    // stays paid although bill 1 is older and open.
    expect(await open()).toEqual([1])
  },
)

test('a bill that was mistyped and is put right is paid before what is due later', async () => {
  const { post, get, keep, months, stocked, customer, sell, expectAlike } = await openBooks(app, 7843)
  const sku = await stocked('钢化玻璃', 9)
  const party = await customer('佳美门窗')
  const order = await sell(party, sku, 1, 100)
  const [{ id }] = (await get('/ar/list')).list
  // An edit sends the value that it replaces along with the new one. At 40 the bill is smaller
  // than the payment that follows, so some of that payment is left for the later bill until the
  // amount is put right.
  await post('/ar/save', { id, was: { amount: 100 }, now: { amount: 40 } })
  on(`${months[0]}-09`)
  const later = await sell(party, sku, 1, 100)
  await post('/sales/payment/save', { party, amount: 100, way: '现金', at: '', note: '', confirmed: true })
  await post('/ar/save', { id, was: { amount: 40 }, now: { amount: 100 } })
  const { list } = await get('/ar/list')
  // With its amount back at 100, the earlier bill takes the whole payment again, and the later one
  // is owed in full.
  expect(Object.fromEntries(list.map((each: any) => [each.order_no, each.bal]))).toEqual({
    [order]: 0,
    [later]: 100,
  })
  // Two sales of 100 less one payment in cash leave 100 owed. The detour through 40 nets out to
  // nothing.
  keep(months[0], { 1001: 100, 1122: 100, 6001: -200 })
  await expectAlike()
})

test('what was paid for an order that ends early goes back, or pays for other goods after all', async () => {
  const books = await openBooks(app, 786)
  const { post, get, keep, months } = books
  const sku = await books.stocked('点胶机', 3)
  const party = await books.customer('天工汽配')
  const older = await books.sell(party, sku, 1, 500)
  const items = [{ product_code: sku, product_name: '点胶机', unit: '张', qty: 1, price: 1000 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  // The note names the order, so the 300 wait for it although an older bill of 500 is open.
  const paid = { party, amount: 300, way: '银行转账', at: '', note: `订单 ${order_no} 首款`, confirmed: true }
  const { no } = await post('/sales/payment/save', paid)
  const { id } = await post('/sales/invoice/save', {
    party,
    order: order_no,
    amt: 300,
    taxRate: 0,
    title: '',
  })
  await post('/sales/invoice/issue', { id })
  // Closes the order with an empty list of goods, so it ends without anything having left.
  const end = { order_id, close: true, goods: [] }
  // The invoice is for 300 and nothing was shipped, so closing asks first. `confirmed` answers
  // that in the next request, and the `rest` entry of `twins` goes with it.
  expect((await post('/so/deliver', end)).question).toContain('已开的发票多于实际发货')
  const twins = { [`rest ${order_no}`]: 'same' }
  await post('/so/deliver', { ...end, confirmed: true, twins })
  // Only the older sale and the advance are in the books: the closed order adds no sale, and its
  // invoice has a tax rate of 0, so there is no tax to move.
  keep(months[0], { 1122: 500, 6001: -500 })
  keep(months[0], { 1002: 300, 2203: -300 })
  await books.expectAlike()
  expect((await get('/ar/list')).refunds).toMatchObject([{ no, advance: 300 }])
  await post('/sales/payment/refund', { no, amount: 100, way: '银行转账' })
  // This route gives up the refund of what is left, unlike `keep`, which writes the hand-kept
  // page. The remaining 200 then go to the older bill: 500 − 200 = 300.
  await post('/sales/payment/keep', { no })
  expect(await get('/ar/list')).toMatchObject({ refunds: [], list: [{ order_no: older, bal: 300 }] })
  // The advance of 300 is used up in two ways: 100 went back through the bank and 200 settled a
  // part of the older bill.
  keep(months[0], { 1002: -100, 2203: 300, 1122: -200 })
  await books.expectAlike()
})

test('what is paid for goods that hadn’t come back after all isn’t waiting for a refund that has left', async () => {
  const { post, get, inside, stocked, customer } = await openBooks(app, 7861)
  const sku = await stocked('点胶机', 3)
  const party = await customer('天工汽配')
  const items = [{ product_code: sku, product_name: '点胶机', unit: '张', qty: 3, price: 1000 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const paid = { party, amount: 3000, way: '银行转账', at: '', note: order, confirmed: true }
  const { no } = await post('/sales/payment/save', paid)
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 2, qty: '2 台', amount: 2000 }
  const sent = await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  const twins = { [`rest ${order}`]: 'same' }
  await post('/so/deliver', { order_id, close: true, goods: [], confirmed: true, twins })
  const refund = () => post('/sales/payment/refund', { no, amount: 1000, way: '银行转账' })
  // Reads what is owed, what is held as an advance, and how many payments wait to be refunded. The
  // last two have to be told apart, since an advance needn't be due to go back.
  const standing = async () => {
    const { sum, advance, refunds } = await get('/ar/list')
    return [sum.bal, advance, refunds.length]
  }
  await refund()
  // A refund is stored among the payments too, so the latest record is the one just made, and the
  // route that undoes payments takes it back.
  await post('/sales/payment/undo', { no: (await inside((change) => PAYMENTS.all(change))).at(-1)!.no })
  // Of the 3,000 paid, 2,000 settle the two machines that left. The other 1,000 wait for a refund
  // once more.
  expect(await standing()).toEqual([0, 1000, 1])
  await refund()

  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '', order: sent.no, qty: 1 }
  await post('/wms/doc/book', paper)
  const [{ id }] = (await get('/ar/list')).list
  await post('/ar/save', { id, was: { amount: 2000 }, now: { amount: 1000, difference: 'returned' } })
  // The returned machine lowers the bill to 1,000, so 3,000 − 1,000 refunded − 1,000 billed leaves
  // an advance of 1,000. The expected list of refunds is empty all the same.
  expect(await standing()).toEqual([0, 1000, 0])
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  // Once the return is undone the bill is 2,000 again and uses up that advance. Had it been listed
  // as a refund, the customer could have got money back for a machine they still have.
  expect(await standing()).toEqual([0, 0, 0])
})

test('only what goes back to a customer waits for that, and the rest of the payment settles their other bills', async () => {
  const { post, get, stocked, customer } = await openBooks(app, 7863)
  const sku = await stocked('点胶机', 3)
  const party = await customer('天工汽配')
  const items = [{ product_code: sku, product_name: '点胶机', unit: '张', qty: 3, price: 1000 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const paid = { party, amount: 3000, way: '银行转账', at: '', note: order, confirmed: true }
  const { no } = await post('/sales/payment/save', paid)
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 2, qty: '2 台', amount: 2000 }
  await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  const twins = { [`rest ${order}`]: 'same' }
  await post('/so/deliver', { order_id, close: true, goods: [], confirmed: true, twins })
  // Read before the bill for the installation is typed, so the list holds just the bill of the
  // delivery.
  const [{ id }] = (await get('/ar/list')).list
  const texts = { received: '', order_no: '安装费', invoice_no: '', bill_date: '', due_date: '' }
  await post('/ar/save', { customer: '天工汽配', amount: 500, ...texts })
  await post('/ar/save', { id, was: { amount: 2000 }, now: { amount: 1800 } })
  // The discount frees 200 of the payment, which go to the bill of 500 and leave 300. The 1,000
  // for the machine that never left don't help to pay it, as they are to go back.
  expect(await get('/ar/list')).toMatchObject({ refunds: [{ no, goesBack: 1000 }], sum: { bal: 300 } })
  await post('/sales/payment/refund', { no, amount: 400, way: '银行转账' })
  // A refund of 400 reduces what still goes back to 600, and what is owed stays as it was.
  expect(await get('/ar/list')).toMatchObject({ refunds: [{ no, goesBack: 600 }], sum: { bal: 300 } })
  await post('/sales/payment/keep', { no })
  // Giving up the refund frees 600: 300 settle the rest of the typed bill, and 300 stay as an
  // advance.
  expect(await get('/ar/list')).toMatchObject({ refunds: [], advance: 300, sum: { bal: 0 } })
})

test('each stage of a machine is due on its own day, whatever happens to the delivery', async () => {
  const books = await openBooks(app, 7862)
  const { post, get, keep } = books
  const [first, second] = books.months
  const sku = await books.stocked('点胶机', 9)
  const party = await books.customer('天工汽配')
  const older = await books.sell(party, sku, 1, 120_000)
  keep(first, { 1122: 120_000, 6001: -120_000 })
  const [retention] = (await get('/ar/list')).list
  // Puts the older bill behind every stage of the new order, beyond the last day that is looked at
  // below, so it never counts as overdue and doesn't attract payments.
  const later = { was: { due_date: retention.due_date }, now: { due_date: dayText(730) } }
  await post('/ar/save', { id: retention.id, ...later })

  const items = [{ product_code: sku, product_name: '点胶机', unit: '张', qty: 2, price: 400_000 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const texts = { customer: '天工汽配', received: '', invoice_no: '', bill_date: dayText() }
  // The bills carry the number of the order, which ties them to it before any goods have left. The
  // days are counted from the current day.
  const bill = (amount: number, days: number, twins?: object) =>
    post('/ar/save', { ...texts, order_no: order, amount, due_date: dayText(days), ...twins })
  // Deposit, before it leaves, after its acceptance, and after a year.
  const stages = [
    [240_000, 5],
    [240_000, 30],
    [240_000, 70],
    [80_000, 400],
  ] as const
  for (const [amount, days] of stages) await bill(amount, days, { twins: {} })
  // Kept as the fixed day from which later dates are counted, since dayText() follows the clock
  // that the test moves.
  const [start] = [dayText()]
  // Lists the open stages of this order and, next to them, the overdue total of the whole list.
  const page = async () => {
    const { list, sum } = await get('/ar/list')
    const own = list.filter((each: any) => each.order_no === order && each.bal)
    return [own.map((each: any) => each.bal), sum.overdue]
  }
  // The books hold nothing of it before it has left, and lack nothing.
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
  expect(await page()).toEqual([[240_000, 240_000, 240_000, 80_000], 0])
  // The deposit is due on day 5, so one day later it is the only stage that is overdue.
  on(dayText(6, instantOf(start)))
  expect(await page()).toEqual([[240_000, 240_000, 240_000, 80_000], 240_000])
  await post('/sales/payment/save', {
    party,
    amount: 240_000,
    way: '银行转账',
    at: '',
    note: `${order} 首款`,
    confirmed: true,
  })
  // The payment settles the first stage in the list, but the books hold it as an advance as long
  // as nothing has been delivered.
  keep(first, { 1002: 240_000, 2203: -240_000 })
  await books.expectAlike()

  // The first machine leaves, seems not to have, and leaves once more, a month later. The second one follows.
  on(`${second}-02`)
  const deliver = async () => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 1, qty: '1 台', amount: 400_000 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id, goods: [], twins: {} })
  }
  // The first round is undone and the second stays. In both, the list keeps the three remaining
  // stages with their own due dates.
  for (const _ of ['mistaken', 'right']) {
    await deliver()
    // A machine is worth 400,000. The advance covers 240,000 of it, so 160,000 are newly owed.
    keep(second, { 1122: 160_000, 2203: 240_000, 6001: -400_000 })
    await books.expectAlike()
    expect(await page()).toEqual([[240_000, 240_000, 80_000], 0])
    if (_ === 'right') break
    await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
    keep(second, { 1122: -160_000, 2203: -240_000, 6001: 400_000 })
    await books.expectAlike()
    expect(await page()).toEqual([[240_000, 240_000, 80_000], 0])
  }
  await deliver()
  // The advance is used up by the first machine, so all of the second is owed. 160,000 + 400,000
  // equals the three open stages of 240,000, 240,000 and 80,000.
  keep(second, { 1122: 400_000, 6001: -400_000 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')

  // A discount, an invoice for all, and the payments of the other stages, each on its day.
  const { list } = await get('/ar/list')
  const [last] = list.filter((each: any) => each.bal === 80_000)
  await post('/ar/save', { id: last.id, was: { amount: 80_000 }, now: { amount: 70_000 } })
  keep(second, { 1122: -10_000, 6001: 10_000 })
  await books.expectAlike()
  // The discount also lowers what can be invoiced: 800,000 − 10,000.
  expect(await get('/sales/uninvoiced')).toMatchObject([{ order, amount: 790_000 }, { order: older }])
  // This note names no order, so the money goes to the stage that is due first, the one of day 30.
  await post('/sales/payment/save', { party, amount: 240_000, way: '银行转账', at: '', note: '发货款' })
  keep(second, { 1002: 240_000, 1122: -240_000 })
  await books.expectAlike()
  // What is left is due on days 70 and 400, so nothing is overdue on day 60, 240,000 on day 71,
  // and 240,000 + 70,000 on day 401.
  for (const [days, due] of [
    [60, 0],
    [71, 240_000],
    [401, 310_000],
  ] as const) {
    on(dayText(days, instantOf(start)))
    expect(await page()).toEqual([[240_000, 70_000], due])
  }
})

test('a part of a delivery’s bill that is due later is entered as a bill of its order', async () => {
  const books = await openBooks(app, 7864)
  const { post, get, keep, months } = books
  const party = await books.customer('天工汽配')
  const order_no = await books.sell(party, await books.stocked('点胶机', 1), 1, 1000)
  await post('/sales/payment/save', { party, amount: 300, way: '银行转账', at: '', note: '' })
  on(`${months[1]}-02`)
  const bill = { customer: '天工汽配', received: '', order_no, invoice_no: '', bill_date: dayText() }
  const retention = { ...bill, amount: 100, due_date: dayText(365) }
  // The order's goods have already left and been billed, so another bill for it could count the
  // same money twice. Without an answer it is refused.
  await expect(post('/ar/save', { ...retention, twins: {} })).rejects.toThrow('已发货物的货款')
  const [{ id }] = (await get('/ar/list')).list
  // 'same' says that the 100 are a part of the existing bill. That one drops from 1,000 to 900, of
  // which 300 are paid, and the part gets a due date of its own.
  await post('/ar/save', { ...retention, twins: { [`bill ${id}`]: 'same' } })
  const { list } = await get('/ar/list')
  expect(list.map(({ amount, bal }: any) => [amount, bal])).toEqual([
    [900, 600],
    [100, 100],
  ])
  // Splitting a bill moves nothing in the books, so only the sale and the payment are entered.
  // What can be invoiced stays one item of 1,000 too.
  keep(months[0], { 1002: 300, 1122: 700, 6001: -1000 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
  expect(await get('/sales/uninvoiced')).toMatchObject([{ amount: 1000 }])
})

test('a retention of two deliveries is entered after them, whatever was mistyped in it', async () => {
  const books = await openBooks(app, 7865)
  const { post, get, keep, months } = books
  const sku = await books.stocked('钢化玻璃', 4)
  const party = await books.customer('佳美门窗')
  const items = [{ product_code: sku, product_name: '钢化玻璃', unit: '张', qty: 4, price: 100 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  for (const _ of ['first', 'second']) {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 2, qty: '2 张', amount: 200 }
    await post('/sales/shipment/save', { party, order: order_no, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id, goods: [] })
  }
  keep(months[0], { 1122: 400, 6001: -400 })
  const bills = async () => (await get('/ar/list')).list
  // Confirms for each of the two deliveries that the retention may be a part of its bill. With 250
  // it is larger than either bill of 200, so it has to draw on both.
  const twins = Object.fromEntries((await bills()).map(({ id }: any) => [`bill ${id}`, 'same']))
  const texts = { customer: '佳美门窗', received: '', order_no, invoice_no: '', bill_date: '' }
  const { id } = await post('/ar/save', { ...texts, amount: 250, due_date: dayText(365), twins })
  // Checks the retention by its id, where an empty list means that it is gone, and then what is
  // owed besides it. The two must add up to 400 whenever nothing has come back, and the books are
  // compared each time, as no change of the split may reach them.
  const expectOwed = async (retention: number[], rest: number) => {
    const own = (await bills()).filter((bill: any) => bill.id === id)
    expect(own.map(({ bal }: any) => bal)).toEqual(retention)
    expect((await get('/ar/list')).sum.bal - (retention[0] ?? 0)).toBe(rest)
    await books.expectAlike()
  }
  await expectOwed([250], 150)
  // Confirms that a new amount of the retention shifts money between it and the deliveries, rather
  // than changing what the customer owes in total.
  const mistyped = { id, twins: { [`stage ${id}`]: 'same' } }
  await post('/ar/save', { ...mistyped, was: { amount: 250 }, now: { amount: 40 } })
  await expectOwed([40], 360)
  await post('/ar/save', { ...mistyped, was: { amount: 40 }, now: { amount: 240 } })
  await expectOwed([240], 160)
  // What is taken off the rest of a delivery for goods that hadn't come back after all is due there again.
  const first = async () => (await bills()).find(({ amount }: any) => amount === 150)
  const own = await first()
  // The papers are listed with the newest first, so the second one belongs to the first delivery.
  // The number of its shipment is read out of its reference.
  const [sent] = (await get('/wms/docs')).list[1].rel.match(/S-\d+/)
  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '', order: sent, qty: 1 }
  await post('/wms/doc/book', paper)
  await post('/ar/save', { id: own.id, was: { amount: 150 }, now: { amount: 50, difference: 'returned' } })
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  // Undoing the return brings the 100 back to the very bill they were taken from, not to the
  // retention or the other delivery.
  expect(await first()).toMatchObject({ id: own.id })
  await expectOwed([240], 160)
  await post('/ar/del', { id })
  // Deleting the retention doesn't waive it: its 240 return to the deliveries, and 160 + 240 =
  // 400.
  await expectOwed([], 400)
  expect(await books.faults()).not.toContain('应收账款')
})

test('typed bills of several customers are booked at once, but not those that a voucher by hand has booked', async () => {
  const books = await openBooks(app, 787)
  const { post, keep, months } = books
  const texts = { received: '', order_no: '', invoice_no: '', due_date: '', bill_date: `${months[0]}-03` }
  const bill = async (customer: string, amount: number) =>
    (await post('/ar/save', { customer, amount, ...texts })).id
  const party = await books.customer('佳美门窗')
  await bill('佳美门窗', 100)
  const second = await bill('佳美门窗', 200)
  const lines = [
    { code: '1122', debit: 300, credit: 0 },
    { code: '6001', debit: 0, credit: 300 },
  ]
  // Books both typed bills in one sum of 300. The summary names the customer, and the answer
  // 'same' ties the voucher to those bills so that they aren't booked again.
  const voucher = {
    id: 0,
    period: months[0],
    vdate: '',
    attach: 0,
    summary: '佳美门窗 本月货款',
    items: lines,
  }
  await post('/fin/voucher', { ...voucher, twins: { [`typed ${party}`]: 'same' } })
  keep(months[0], { 1122: 300, 6001: -300 })
  await bill('佳美门窗', 50)
  // This name isn't registered as a customer, and its bill has to be booked all the same.
  await bill('路过的客人', 70)
  // Only the bills of 50 and 70 are left to book, since the voucher stands for the other two.
  expect(await post('/ar/book')).toEqual({ booked: 2 })
  keep(months[0], { 1122: 120, 6001: -120 })
  await post('/ar/save', { id: second, was: { amount: 200 }, now: { amount: 180 } })
  // A bill that was booked by hand still passes a later change on to the books, as the difference
  // of 20 only.
  keep(months[0], { 1122: -20, 6001: 20 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
})

test('a delivery that cost more, and was another customer’s to pay, is invoiced in full', async () => {
  const books = await openBooks(app, 777)
  const { post, get, keep, months } = books
  const party = await books.customer('远帆机械')
  await books.customer('远帆贸易')
  const order = await books.sell(party, await books.stocked('钢板', 1), 1, 1130)
  const [{ id }] = (await get('/ar/list')).list
  // 'other' moves just this bill and leaves the order with the first customer, whose party still
  // stands in the invoice below.
  const twins = { [`customer ${order}`]: 'other' }
  await post('/ar/save', { id, was: { customer: '远帆机械' }, now: { customer: '远帆贸易' }, twins })
  await post('/ar/save', { id, was: { amount: 1130 }, now: { amount: 1243 } })
  const invoice = await post('/sales/invoice/save', { party, order, amt: 1100, taxRate: 13, title: '' })
  await post('/sales/invoice/issue', { id: invoice.id })
  // 1,100 without tax and 143 of tax make 1,243, the corrected amount of the bill and not the
  // 1,130 of the order.
  keep(months[0], { 1122: 1243, 6001: -1100, 2221: -143 })
  await books.expectAlike()
})

test('an order that was another customer’s goes over to them with its first bill, and all that follows', async () => {
  const books = await openBooks(app, 781)
  const { post, get, keep, months } = books
  const [wrong, right] = [await books.customer('远帆机械'), await books.customer('远帆贸易')]
  const sku = await books.stocked('钢板', 10)
  const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty: 10, price: 100 }]
  const head = { customer_id: Number(wrong.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  async function deliver(party: string, qtyN: number) {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 张`, amount: qtyN * 100 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id, goods: [] })
  }
  await deliver(wrong, 3)
  await deliver(wrong, 2)
  const [{ id }] = (await get('/ar/list')).list
  const edit = { id, was: { customer: '远帆机械' }, now: { customer: '远帆贸易' } }
  // Without an answer the change is refused, because it could concern the one bill or the whole
  // order.
  await expect(post('/ar/save', { ...edit, twins: {} })).rejects.toThrow('订单的客户也填错了吗？')
  // 'same' hands over the whole order, so the other bill, which isn't edited here, has to follow.
  await post('/ar/save', { ...edit, twins: { [`customer ${order}`]: 'same' } })
  await deliver(right, 5)
  const owed = { lateDays: 0 }
  // All three deliveries count for the right customer, 300 + 200 + 500, and nothing is left with
  // the wrong one.
  expect(await get('/sales/turnovers')).toMatchObject([
    { name: '远帆机械', ordered: 0, owed: { ...owed, due: 0 } },
    { name: '远帆贸易', ordered: 1000, owed: { ...owed, due: 1000 } },
  ])
  // Only the sales are entered. The handover changes who owes the money, not how much is owed on
  // 1122.
  keep(months[0], { 1122: 1000, 6001: -1000 })
  await books.expectAlike()
})

test('who is registered as a customer after a loss hasn’t paid that', async () => {
  const { post, get, customer, months } = await openBooks(app, 780)
  const texts = { received: '', order_no: '', invoice_no: '', due_date: '', bill_date: `${months[0]}-03` }
  // One bill ends as a loss and the other is really paid, both under a name that isn't registered
  // yet. After the registration just the 200 in cash may count as money that came back.
  for (const [amount, way] of [
    [300, '坏账核销'],
    [200, '现金'],
  ]) {
    const { id } = await post('/ar/save', { customer: '路过的客人', amount, ...texts })
    await post('/ar/receive', { id, amount, way })
  }
  await customer('路过的客人')
  expect(await get('/sales/turnovers')).toMatchObject([{ back: 200 }])
})

// The columns are the amount of the typed bill, the answer to whether it is the opening debt, the
// balances listed afterwards, and what is booked as a new sale.
test.each([
  [300, 'other', [1000, 300], 300],
  [1000, 'other', [1000, 1000], 1000],
  [1000, 'same', [1000], 0],
])(
  'of a typed bill over %i, the user says whether a customer has owed it since before the books (%s)',
  async (amount, isOpening, bills, sold) => {
    // Gives the three cases the numbers 7885, 7884 and 7882, so they don't share books.
    const books = await openBooks(app, 7880 + bills.length * 2 + Number(amount === 300))
    const { post, get, keep, months } = books
    await books.customer('南街五金')
    // Tab-separated columns of code, name, debit and credit. The customer starts out owing 1,000.
    const text = `1122\t南街五金\t1000\t0\n4001\t实收资本\t0\t1000`
    await post('/fin/opening/import', { text, replace: true })
    keep(months[0], { 1122: 1000, 4001: -1000 })
    const texts = { received: '', order_no: '', invoice_no: '', due_date: '' }
    await post('/ar/save', { customer: '南街五金', amount, ...texts, bill_date: `${months[0]}-03` })
    expect(await books.faults()).toContain('应收账款')
    await expect(post('/fin/opening/bill', { twins: {} })).rejects.toThrow('是期初欠款吗')
    // With 'other' the typed bill is a new sale and the opening debt gets a bill of its own. With
    // 'same' the typed bill is that debt, so there is only one.
    await post('/fin/opening/bill', { twins: { 'opening 南街五金': isOpening } })
    // A sort without a comparator compares numbers as text, so 1000 comes before 300, as in the
    // expected list.
    expect((await get('/ar/list')).list.map(({ bal }: any) => bal).sort()).toEqual(bills)
    // Nothing is new when the typed bill is the opening debt, so there is nothing to book and the
    // entry below adds zeros.
    if (sold) await post('/ar/book')
    keep(months[0], { 1122: sold, 6001: -sold })
    await books.expectAlike()
    expect(await books.faults()).not.toContain('应收账款')
  },
)

test('a discount and a mistaken delivery change their own bill, whatever others the customer has', async () => {
  const books = await openBooks(app, 785)
  const { post, get, keep, months } = books
  const sku = await books.stocked('钢板', 100)
  const party = await books.customer('远帆机械')
  const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty: 30, price: 100 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const bills = async () => (await get('/ar/list')).list.map(({ id }: any) => id).sort()
  const deliver = async () => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 10, qty: '10 张', amount: 1000 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id, goods: [] })
  }
  // Two alike ones on one day.
  await deliver()
  const [id] = await bills()
  await deliver()
  // The two deliveries are alike in goods, amount and day, so the undone paper alone tells which
  // bill has to go: the later one.
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  expect(await bills()).toEqual([id])

  // What came back was the second one's, so the first one can't go for it, whatever was taken off that.
  await deliver()
  const other = (await bills()).find((each: number) => each !== id)
  const [sent] = (await get('/wms/docs')).list[0].rel.match(/S-\d+/)
  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '', order: sent, qty: 10 }
  await post('/wms/doc/book', paper)
  // The goods of this bill are still with the customer, so it can't be deleted, although an equal
  // quantity from the same order has come back.
  await expect(post('/ar/del', { id })).rejects.toThrow('已随发货入账')
  await post('/ar/del', { id: other })
  expect(await bills()).toEqual([id])

  // The accountant hasn't added the typed bill to the books yet.
  const texts = { received: '', order_no: '', invoice_no: '', due_date: '' }
  await post('/ar/save', { customer: '远帆机械', amount: 700, ...texts, bill_date: `${months[0]}-03` })
  await post('/ar/save', { id, was: { amount: 1000 }, now: { amount: 900 } })
  // One delivery of 1,000 less the discount of 100. The typed 700 are left out because they
  // haven't been booked.
  keep(months[0], { 1122: 900, 6001: -900 })
  await books.expectAlike()
})
