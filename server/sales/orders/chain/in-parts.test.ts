/** An order that is made, delivered, billed, paid and sent back in parts, beside a page that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { reconciled } from '../../../../api/sales/orders/rules'
import { thisMonth } from '../../../../api/times'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { on, openBooks } from '../../../testing/hand-kept'
import { material, newStore } from '../../../testing/materials'
import { stockShelf } from '../../../testing/shelf'
import { valueOf } from '../../../warehouse/costs/values'
import { stockAt } from '../../../warehouse/stock/rows'
import { SHIPMENTS } from '../records'

/**
 * All tests share this app, so each of them opens a company under a number of its own. A number
 * that is used twice would mix the papers, bills and stock of two tests, and many checks here
 * count on the newest paper or on a single customer.
 */
const app = await shareTestApp()
// This runs once, after the last test and not between two of them. A clock that a test leaves set
// would still hold for the tests that follow it.
afterAll(() => void vi.useRealTimers())

/** A joinery with one customer and a store of finished goods. */
async function openJoinery(id: number) {
  // Every call goes through the company's own `post` and `get`, so a test sees what the screens
  // see. What no screen answers, such as stock in one store, is read with `inside`.
  const company = await openCompany(app, id)
  const { post, get } = company
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  // The customer comes back as a text id with two characters before its number. Shipments and
  // payments take it whole, while sales orders and the customer page want
  // `Number(party.slice(2))`.
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '湖滨民宿' })
  /** An order for cabinets, with its work order under way. */
  async function order(qty: number, price = 3400) {
    // One line with the code G, which is also the default code of `ship` and `comeBack`. A test
    // whose goods get another code has to hand that over.
    const items = [{ product_code: 'G', product_name: '衣柜', unit: '件', qty, price }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...head, items })
    // The work order has to exist before `wo_id` is read from the detail below, and `finish`
    // reports against that id.
    await post('/so/to-wo', { order_id })
    const detail = () => get(`/so/detail?id=${order_id}`)
    const wo_id = (await detail()).wos[0].id
    return {
      order_id,
      order_no,
      detail,
      finish: (good_qty: number) => post('/wo/finish', { wo_id, good_qty, bad_qty: 0 }),
      // Without `goods` all that is there leaves and is billed. With `goods: [1]` one piece of the
      // first line leaves, as the places in the list are those of the order's lines. With `goods:
      // []` nothing leaves, and what has left already is billed.
      deliver: (how: object = {}) => post('/so/deliver', { order_id, ...how }),
      // The sales desk's way out: the goods leave at once, but no bill is written until `deliver`
      // is called. That gap lets the tests send goods back before or after the bill.
      async ship(qtyN: number) {
        const goods = { sku: 'G', whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 件`, amount: qtyN * price }
        return post('/sales/shipment/save', { party, order: order_no, ...goods, carrier: '', st: '已发货' })
      },
      // The amounts stand newest first, as `/ar/list` gives them. Bills of 400 and then 300 read
      // `[300, 400]`.
      bills: async () =>
        (await get('/ar/list')).list
          .filter((bill: { order_no: string }) => bill.order_no === order_no)
          .map(({ amount }: { amount: number }) => amount),
    }
  }
  // `of` is the number of the shipment that the goods come back from, not that of the order. They
  // are booked in as a storekeeper would do it, and may then wait for `passAll`.
  const comeBack = (of: string, qty: number, sku = 'G') =>
    post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-02', qty, loc: '', rel: '', by: '', order: of })
  // Where the store has no row for G this is `undefined` and not 0, so a test that expects 0 also
  // proves that the row is there.
  const held = () => company.inside(async (change) => (await stockAt(change, 'G', 'WH-02'))?.qty)
  /** What all screens say of the customer. */
  async function account() {
    // The first row is enough, because this company has a single customer. `ordered`, `back` and
    // `owed` come from the turnovers, `total` from the customer's own page, and a test that
    // expects both finds out when the two screens disagree.
    const [{ ordered, back, owed }] = await get('/sales/turnovers')
    const { sales_total: total } = await get(`/crm/customer/detail?id=${Number(party.slice(2))}`)
    return {
      ordered,
      back,
      due: owed.due,
      rate: reconciled(ordered, back, owed).rate,
      total,
    }
  }
  return { ...company, party, order, comeBack, held, account }
}

/** The inspector finds nothing wrong with what came back. */
async function passAll({ get, post }: Pick<Awaited<ReturnType<typeof openCompany>>, 'get' | 'post'>) {
  // The list is read once, before the first result is handed in, and the results go in one after
  // the other. What comes back later needs another call.
  for (const { id, qty } of (await get('/qc/insp/list?result=待检')).list)
    await post('/qc/insp/submit', { id, ok_qty: `${qty}`, ng_qty: '0', defect_type: '', note: '' })
}

// Four cabinets at 3400 leave as 2, 1 and 1. The first two go by the sales desk, so they are out
// of the store before they are billed: 2 × 3400 = 6800.
test('two of four cabinets are fetched and billed, and the others stay until the customer comes again', async () => {
  const { order, held } = await openJoinery(7301)
  const { finish, ship, deliver, detail, bills } = await order(4)
  await finish(4)
  expect(await ship(2)).toMatchObject({ order_id: expect.any(Number) })
  expect(await detail()).toMatchObject({ goods: [{ ordered: 2 }], unbilled: 6800 })
  expect(await deliver({ goods: [] })).toEqual({ amount: 6800 })
  expect([await held(), await bills()]).toEqual([2, [6800]])
  // The two cabinets are billed and none is picked, so there is nothing to do. This has to be
  // refused, or an empty bill would be written.
  await expect(deliver({ goods: [] })).rejects.toThrow('没有可发的货')
  await expect(deliver({ goods: [3] })).rejects.toThrow('衣柜 现在只能发 2 件')
  await deliver({ goods: [1] })
  // One of the two was sent just before, so "all that is there" is a single cabinet by now: 1 ×
  // 3400. With it the order ends, without being closed by hand.
  expect(await deliver()).toEqual({ amount: 3400 })
  expect([await held(), await bills(), (await detail()).order.status]).toEqual([0, [3400, 3400, 6800], 3])
})

// The goods come from a production order here and not from `finish`, so they lie under a code that
// the store gave them. The second order has to find them by their name, since nothing was made for
// it.
test('a cabinet that production has made, and one customer has sent back, serves the next order', async () => {
  const { order, post, get, comeBack, inside, party } = await openJoinery(7350)
  const first = await order(2)
  const plan = { order: first.order_no, rt: '', qty: 2, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  const board = await post('/mat/save', material({ name: '板材', unit: '张', price: 100 }))
  const some = { sku: board.sku, wh: 'WH-01', qty: 1, by: '' }
  await post('/wms/doc/book', { ...some, kind: '入库', loc: '', rel: '' })
  await post('/prod/wo/pick', { ...some, no })
  await post('/prod/wo/report', { no, qty: 2 })
  await post('/prod/wo/receive', { no, qty: 2, wh: 'WH-02', loc: '', quality: '合格' })
  // The test can't know the code beforehand. It looks for the name that a received product gets,
  // which is the product's name after 成品·.
  const [{ sku }] = (await get('/stock/list')).list.filter(
    ({ name }: { name: string }) => name === '成品·衣柜',
  )
  await first.deliver()
  const [shipment] = await inside((change) => SHIPMENTS.all(change, { of: first.order_no }))
  await comeBack(shipment!.no, 1, sku)
  // What a customer sends back waits for the inspector. Until it is passed it isn't offered to the
  // next order.
  await passAll({ get, post })

  const next = await order(1)
  expect((await get(`/sales/customer-orders?id=${party}`))[0]).toMatchObject({
    id: next.order_no,
    goods: expect.arrayContaining(['成品·衣柜']),
  })
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 1, qty: '1 件', amount: 3400, carrier: '', st: '已发货' }
  expect(await post('/sales/shipment/save', { party, order: next.order_no, ...goods })).toMatchObject({
    order_id: next.order_id,
  })
  // The cabinet has left by the shipment above, so this call only writes the bill. The order ends
  // with it although none of its own work was ever reported.
  expect(await next.deliver({ goods: [] })).toEqual({ amount: 3400 })
  expect((await next.detail()).order.status).toBe(3)
})

// At a price of 10, the 40 are billed with 400. Of the next 60, 30 come back before the bill, so
// 60 − 30 = 30 are left to bill, 40 + 30 = 70 count as delivered, and 30 can be sent again.
test('what comes back before its bill is neither billed nor delivered, until it turns out to have stayed', async () => {
  const { order, comeBack, held, get, post, account } = await openJoinery(7302)
  const { finish, ship, deliver, detail, bills } = await order(100, 10)
  await finish(100)
  await ship(40)
  await deliver({ goods: [] })
  const { no } = await ship(60)
  await comeBack(no, 30)
  expect(await detail()).toMatchObject({
    goods: [{ ordered: 30 }],
    unbilled: 300,
    items: [{ delivered_qty: 70 }],
  })
  expect(await deliver({ goods: [] })).toEqual({ amount: 300 })
  expect([await held(), await bills()]).toEqual([30, [300, 400]])
  const { list } = await get('/wms/docs')
  // The paper of the return is known by how its `rel` begins. The shipments' papers are in the
  // same list.
  const paper = list.find(({ rel }: { rel: string }) => rel.startsWith('客户退货'))
  await post('/wms/doc/undo', { id: paper.id })
  // Without the return, the 30 are with the customer after all. None is left to send, 30 × 10 =
  // 300 are to be billed, and the amount made is still 100, as nothing was made anew.
  expect(await detail()).toMatchObject({ goods: [], unbilled: 300, items: [{ produced_qty: 100 }] })
  await deliver({ goods: [] })

  // After the bill, the finance office takes off what isn't to be paid, and the order has earned less.
  await comeBack(no, 60)
  // The bills are 400, 300 and 300 by now. Lowering the newest from 300 to 100 takes 200 off,
  // which leaves the 800 that all figures below agree on. `was` tells what the office saw when it
  // typed the new amount.
  const bill = (await get('/ar/list')).list[0]
  await post('/ar/save', { id: bill.id, was: { amount: bill.amount }, now: { amount: 100 } })
  expect((await detail()).order.status).toBe(3)
  expect(await account()).toEqual({ ordered: 800, back: 0, due: 800, rate: 0, total: 800 })

  // What is sent beyond the order isn't its own, and comes back as it likes.
  await passAll({ get, post })
  // All 100 are accounted for, so these 5 belong to no line of the order. They must neither reopen
  // it nor be refused when they come back.
  const { no: late } = await ship(5)
  await comeBack(late, 5)
})

// Of 100 ordered, 30 are sent and billed and another 15 leave and come back. The order is then
// closed with its remainder unsent. When the return is undone, 15 × 10 = 150 are owed, and a
// closed order has to let them be billed.
test('what turns out to have stayed with its customer is billed, also where the order was closed early', async () => {
  const { order, comeBack, get, post } = await openJoinery(7308)
  const { finish, ship, deliver } = await order(100, 10)
  await finish(60)
  await deliver({ goods: [30] })
  const { no } = await ship(15)
  await comeBack(no, 15)
  await deliver({ goods: [], close: true, confirmed: true })
  const { list } = await get('/wms/docs')
  const paper = list.find(({ rel }: { rel: string }) => rel.startsWith('客户退货'))
  await post('/wms/doc/undo', { id: paper.id })
  expect(await deliver({ goods: [] })).toEqual({ amount: 150 })
})

// Seven leave and two come back, so five stay with the customer. For an order of 5 that is all of
// it, and it ends by itself. An order of 10 has to be closed, which lowers its amount from 100 to
// 50.
test.each([
  ['has ended whole', 5],
  ['was closed early', 10],
])('a mistaken delivery is taken back, also where some came back and its order %s', async (_, qty) => {
  const { order, comeBack, held, get, post, inside, account } = await openJoinery(7310 + qty)
  const { order_no, ship, deliver, detail, bills } = await order(qty, 10)
  const fresh = { name: '衣柜', unit: '件', cat: '成品' }
  // The goods are put on the shelf directly, so no work order has to be finished, and 7 can be
  // there for an order of 5.
  await inside((change) => stockShelf(change, [{ sku: 'G', wh: 'WH-02', qty: 7, fresh }]))
  await ship(7)
  const [shipment] = await inside((change) => SHIPMENTS.all(change, { of: order_no }))
  await comeBack(shipment!.no, 2)
  await deliver({ goods: [], close: qty > 5, confirmed: true })
  expect([await bills(), (await detail()).order]).toMatchObject([[50], { status: 3, amount: 50 }])
  // Papers stand newest first, and one that was taken back stays in the list. Skipping these makes
  // a second call reach the paper before it.
  const undoNewest = async () => {
    const { list } = await get('/wms/docs')
    const { id } = list.find(({ st }: { st: string }) => st !== '已撤回')
    return post('/wms/doc/undo', { id })
  }
  // The order matters: the return is undone first and then the shipment that it came from. After
  // both, the 7 are in the store again, the bill is gone, and the order is open at its full
  // amount.
  await undoNewest()
  await undoNewest()
  expect([await held(), await bills()]).toEqual([7, []])
  expect((await detail()).order).toMatchObject({ status: 1, amount: qty * 10 })
  expect(await account()).toMatchObject({ due: 0, total: qty * 10 })
})

// The sale of 100 is paid in its own month and taken back in the next. The page by hand has no
// such sale: the 100 are money paid ahead from the first month on, and the 60 of the second sale
// don't touch them.
test('what was paid before a mistaken delivery is taken back was paid ahead in its own month', async () => {
  const books = await openBooks(app, 7330)
  const [month, next] = books.months
  const fresh = { name: '钢板', unit: '张', cat: '成品' }
  await books.inside((change) => stockShelf(change, [{ sku: 'G', wh: 'WH-02', qty: 16, fresh }]))
  const party = await books.customer('远帆机械')
  const pay = (amount: number) =>
    books.post('/sales/payment/save', { party, amount, way: '银行转账', at: '', note: '' })
  await books.sell(party, 'G', 10, 10)
  // The paper's id is read before the next sale, as the newest paper is another one after that.
  const { id } = (await books.get('/wms/docs')).list[0]
  await pay(100)
  on(`${next}-02`)
  await books.sell(party, 'G', 6, 10)
  await pay(60)
  await books.post('/wms/doc/undo', { id })
  // Amounts by account, debits above zero and credits below, so each entry adds up to 0.
  books.keep(month, { 1002: 100, 2203: -100 })
  books.keep(next, { 1002: 60, 6001: -60 })
  await books.expectAlike()
})

// A sale of 10 uses up part of the payment of 70. When it is undone, that payment has its 70
// again. Had the 10 gone to the refunded payment of 90, 60 and 10 would show instead.
test('what a mistaken delivery was paid with goes back to that payment, and not to one that was refunded', async () => {
  const books = await openBooks(app, 7344)
  const { post, get } = books
  const fresh = { name: '钢板', unit: '张', cat: '成品' }
  await books.inside((change) => stockShelf(change, [{ sku: 'G', wh: 'WH-02', qty: 16, fresh }]))
  const party = await books.customer('远帆机械')
  const pay = async (amount: number): Promise<string> =>
    (await post('/sales/payment/save', { party, amount, way: '银行转账', at: '', note: '' })).no
  await pay(70)
  await books.sell(party, 'G', 1, 10)
  const { id } = (await get('/wms/docs')).list[0]
  // `pay(90)` is awaited inside the arguments, so the payment exists before its refund is posted.
  await post('/sales/payment/refund', { no: await pay(90), amount: 90, way: '现金' })
  await post('/wms/doc/undo', { id })
  const { rows } = await get('/lists/window?list=payments')
  // Sorting makes the check independent of the order of the rows. Without a comparer they are
  // sorted as text, which does for 0 and 70.
  expect(rows.map(({ advance }: { advance: number }) => advance).toSorted()).toEqual([0, 0, 70])
})

// The same bill is typed as received with 500, 1000 and 2000. Each rise becomes a payment of the
// difference, 500, 500 and 1000, whether it comes before the bill is booked or after.
test('a typed bill is booked whole, and what is typed on it as received is a payment, before and after that', async () => {
  const books = await openBooks(app, 7340)
  const { post, get, keep, months } = books
  await books.customer('山下酒店')
  const inn = await books.customer('北岸旅馆')
  const texts = { order_no: '', invoice_no: '', bill_date: `${months[0]}-03`, due_date: '' }
  const { id } = await post('/ar/save', { customer: '山下酒店', amount: 5000, received: 500, ...texts })
  const receive = (was: number, now: number) =>
    post('/ar/save', { id, was: { received: was }, now: { received: now } })
  await receive(500, 1000)
  expect(await post('/ar/book')).toEqual({ booked: 1 })
  // The bill counts with its whole 5000 as sales. What was received by then, 1000, is in the bank,
  // and 4000 are still owed.
  keep(months[0], { 1002: 1000, 1122: 4000, 6001: -5000 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
  await receive(1000, 2000)
  keep(months[0], { 1002: 1000, 1122: -1000 })
  await books.expectAlike()
  expect(await get(`/ar/receipts?id=${id}`)).toMatchObject([
    { amount: 1000 },
    { amount: 500 },
    { amount: 500 },
  ])

  // Somebody may also book the sale by hand.
  await post('/ar/save', { customer: '北岸旅馆', amount: 3000, received: 300, ...texts })
  const items = [
    { code: '1122', debit: 3000, credit: 0 },
    { code: '6001', debit: 0, credit: 3000 },
  ]
  const sale = { period: months[0], vdate: `${months[0]}-03`, attach: 0, summary: '应收 北岸旅馆', items }
  // The voucher books the same 3000 that the typed bill stands for. `twins` says so under the
  // customer's id, and the page expects the sale once: 300 received, 2700 owed, 3000 sold.
  await post('/fin/voucher', { ...sale, twins: { [`typed ${inn}`]: 'same' } })
  keep(months[0], { 1002: 300, 1122: 2700, 6001: -3000 })
  await books.expectAlike()
})

// The same steps run twice, at the right price of 200 and at 2000 with the bills corrected to 200.
// Both runs have to end alike in bills, order, trial balance, shipment and account.
test.each([[3], [3, 3], [10]])(
  'a sales price that was mistyped is right on its order, and for what is still to be sent, after bills of %o',
  async (...sent: number[]) => {
    const ends = []
    for (const price of [200, 2000]) {
      // The number is built from the case and the run: 7376 and 7377 for `[3]`, 7396 and 7397 for
      // `[3, 3]`, 7390 and 7391 for `[10]`. A new case must not land on one of these or on another
      // test's number.
      const { order, get, post, inside, comeBack, account } = await openJoinery(
        7350 + sent.length * 20 + sent[0]! * 2 + ends.length,
      )
      const { order_no, finish, deliver, detail, bills } = await order(10, price)
      await finish(10)
      for (const qty of sent) await deliver({ goods: [qty] })
      const twins = { [`price ${order_no}`]: 'same' }
      // The first part's amount fits every bill, because the parts of one case are equally large.
      // Three pieces go from 6000 to 600.
      for (const { id, amount } of price === 200 ? [] : (await get('/ar/list')).list)
        await post('/ar/save', { id, was: { amount }, now: { amount: 200 * sent[0]! }, twins })
      // This delivery comes after the correction and must use the new price: the 7 pieces left
      // after `[3]` are worth 1400. After ten there is nothing left to send.
      if (sent[0] !== 10) await deliver()
      const [shipment] = await inside((change) => SHIPMENTS.all(change, { of: order_no }))
      await comeBack(shipment!.no, 1)
      const { order: own, items } = await detail()
      const { list } = await get(`/fin/trial?period=${thisMonth()}`)
      ends.push({ bills: await bills(), own, items, list, worth: shipment!.amount, account: await account() })
    }
    expect(ends[1]).toEqual(ends[0])
  },
)

// Five are billed with 5000, lowered to 4500, and fifteen with 15,000. Undoing the first delivery
// removes the 4500 and leaves the other bill whole. The order is worth 20,000 again, so the 500
// taken off went with the bill.
test('a mistaken delivery takes its bill along as that was lowered, and nothing of another one', async () => {
  const { order, get, post, account } = await openJoinery(7341)
  const { finish, deliver, bills, detail } = await order(20, 1000)
  await finish(20)
  await deliver({ goods: [5] })
  const [{ id }] = (await get('/ar/list')).list
  await post('/ar/save', { id, was: { amount: 5000 }, now: { amount: 4500 } })
  const paper = (await get('/wms/docs')).list[0]
  await deliver()
  await post('/wms/doc/undo', { id: paper.id })
  expect(await bills()).toEqual([15_000])
  expect((await detail()).order).toMatchObject({ amount: 20_000 })
  expect(await account()).toMatchObject({ due: 15_000, total: 20_000 })
})

// A bill belongs to the goods it was written for. Undoing the 40 removes their 400 while the 60
// are still unbilled, and these then give 600. Later the same happens with 30 and 30, where equal
// amounts could hide a mix-up.
test('a delivery that is taken back takes its own bill along, whatever has left since', async () => {
  const books = await openBooks(app, 7343)
  const { post, get, inside, months } = books
  const fresh = { name: '钢板', unit: '张', cat: '成品' }
  await inside((change) => stockShelf(change, [{ sku: 'G', wh: 'WH-02', qty: 100, fresh }]))
  const party = await books.customer('远帆机械')
  const items = [{ product_code: 'G', product_name: '钢板', unit: '张', qty: 100, price: 10 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  // It returns the id of the paper that the shipment has just made, which is the newest in the
  // list, for `undo` to take back.
  async function ship(qtyN: number): Promise<number> {
    const goods = { sku: 'G', whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 张`, amount: qtyN * 10 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
    return (await get('/wms/docs')).list[0].id
  }
  const bill = () => post('/so/deliver', { order_id, goods: [] })
  const undo = (id: number) => post('/wms/doc/undo', { id })
  const bills = async () => (await get('/ar/list')).list.map(({ amount }: { amount: number }) => amount)

  const first = await ship(40)
  await bill()
  on(`${months[0]}-05`)
  const second = await ship(60)
  await undo(first)
  await bill()
  expect(await bills()).toEqual([600])
  await undo(second)
  expect(await bills()).toEqual([])
  const third = await ship(30)
  await bill()
  on(`${months[0]}-06`)
  const fourth = await ship(30)
  await undo(third)
  await undo(fourth)
  expect(await bills()).toEqual([])
  // Nothing was entered by hand in this test, so the books have to look as if nothing had been
  // sold.
  await books.expectAlike()
})

// The first bill is for two cabinets. While one of them is still with the customer it can't be
// deleted, and once both are back it can. The second bill's cabinet never came back, so its 3400
// stay owed.
test('of two bills of one order, the one whose goods came back is deleted', async () => {
  const { order, comeBack, get, post, inside, account } = await openJoinery(7306)
  const { order_no, finish, deliver } = await order(3)
  await finish(3)
  await deliver({ goods: [2] })
  await deliver()
  const [shipment] = await inside((change) => SHIPMENTS.all(change, { of: order_no }))
  const [second, first] = (await get('/ar/list')).list
  await comeBack(shipment!.no, 1)
  await expect(post('/ar/del', { id: first.id })).rejects.toThrow('已随发货入账')
  await comeBack(shipment!.no, 1)
  await post('/ar/del', { id: first.id })
  await expect(post('/ar/del', { id: second.id })).rejects.toThrow('已随发货入账')
  expect(await account()).toMatchObject({ ordered: 3400, due: 3400, total: 3400 })
})

// The 60 were sent to another store and have not arrived, so they lie in neither. Closing without
// `confirmed` answers with a question that names them and leaves the order open.
test('goods on the road are named before their order ends', async () => {
  const { order, post } = await openJoinery(7303)
  const { id: toWh } = await post('/wms/warehouse/save', newStore('二号成品仓', '成品'))
  const { finish, deliver } = await order(100, 10)
  await finish(60)
  await post('/wms/move/send', { sku: 'G', fromWh: 'WH-02', toWh, toLoc: '', qty: 60, note: '' })
  expect((await deliver({ close: true })).question).toContain('路上有 衣柜 60 件')
})

// Ninety frames at 50, each of one plate at 10. The bills are 1500 lowered to 1000, then 1250,
// 1400 and 350, together 4000 for 80 frames that stay with the customer.
test('an order in three parts at every step agrees with a page that is kept by hand', async () => {
  const books = await openBooks(app, 7304)
  const { post, get, inside, keep, months } = books
  const [month] = months
  await books.voucher('1002', '4001', 10_000, '股东投入')
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 10 }))
  await books.buy(await books.supplier('金桥钢材'), sku, 100, 10, 'WH-01')
  await post('/cost/bom/save', {
    product_code: 'J',
    product_name: '机架',
    sku,
    mat_name: '',
    qty: 1,
    loss_pct: 0,
  })
  const party = await books.customer('远帆机械')
  const items = [{ product_code: 'J', product_name: '机架', unit: '台', qty: 90, price: 50 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const wo_id = (await get(`/so/detail?id=${order_id}`)).wos[0].id
  await post('/wo/issue', { wo_id })
  const finish = () => post('/wo/finish', { wo_id, good_qty: 30, bad_qty: 0 })
  const held = () => inside(async (change) => (await stockAt(change, 'J', 'WH-02'))!.qty)
  const bill = async () => (await post('/so/deliver', { order_id, goods: [] })).amount
  const paper = (kind: string, qty: number, order: string) =>
    post('/wms/doc/book', { kind, sku: 'J', wh: 'WH-02', qty, loc: '', rel: '', by: '', order })
  // The shipments are told apart by their quantity, so the parts that are looked up, 30 and 29,
  // must differ.
  const sent = (qty: number) =>
    inside(
      async (change) => (await SHIPMENTS.all(change, { of: order })).find(({ qtyN }) => qtyN === qty)!.no,
    )

  // By the chain, of which ten come back after the bill and aren't to be paid.
  await finish()
  expect(await post('/so/deliver', { order_id })).toEqual({ amount: 1500 })
  await post('/sales/payment/save', { party, amount: 1000, way: '银行转账', at: '', note: '' })
  await paper('入库', 10, await sent(30))
  const [first] = (await get('/ar/list')).list
  await post('/ar/save', { id: first.id, was: { amount: 1500 }, now: { amount: 1000 } })

  // By the sales desk, of which four come back before it.
  await finish()
  const goods = { sku: 'J', whId: 'WH-02', loc: '', qtyN: 29, qty: '29 台', amount: 1450 }
  await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  await paper('入库', 4, await sent(29))
  await passAll({ get, post })
  // 29 − 4 = 25 frames at 50. The ten that came back earlier don't count here, since they were
  // taken off the first bill.
  expect(await bill()).toBe(1250)
  const [second] = (await get('/ar/list')).list
  await post('/ar/receive', { id: second.id, amount: '500' })

  // By the storekeeper's paper, and what is left by the chain.
  await finish()
  await paper('出库', 28, order)
  expect(await bill()).toBe(1400)
  // After 30, 25 and 28 frames, 7 of the 90 are left. The ten from the first return are not sent
  // in their place and are what the store still holds.
  expect(await post('/so/deliver', { order_id })).toEqual({ amount: 350 })
  await post('/sales/payment/save', { party, amount: 2500, way: '现金', at: '', note: '' })

  expect(await held()).toBe(10)
  expect((await get(`/so/detail?id=${order_id}`)).order).toMatchObject({ status: 3, amount: 4000 })
  expect((await get('/chain/overview')).sales).toMatchObject({ month_amount: 4000 })
  expect(await get('/sales/turnovers')).toMatchObject([{ ordered: 4000, back: 4000, owed: { due: 0 } }])
  expect(await get(`/crm/customer/detail?id=${head.customer_id}`)).toMatchObject({ sales_total: 4000 })
  expect((await get('/prod/wo/margins')).rows).toMatchObject([{ order, revenue: 4000, material: 800 }])
  keep(month, { 1002: 10_000, 4001: -10_000 })
  keep(month, { 1403: 1000, 2202: -1000 })
  // The 80 frames sold have used 800 of material. Of the 1000 bought, 200 remain: 10 plates that
  // were never used and 10 frames that came back.
  keep(month, { 1403: -800, 6401: 800 })
  keep(month, { 1002: 1500, 1001: 2500, 6001: -4000 })
  await books.expectAlike()
})

// Ten wardrobes need 50 boards. A mistaken paper of 8 and one issue are undone in between, and 50
// must be out in the end. Ten come back, four wardrobes use 20, and 20 are left over when the
// order closes.
test('material that an order got in two issues, and that came back in part, is counted once when it ends', async () => {
  const { post, get, inside, buy, supplier, customer, ...books } = await openBooks(app, 7342)
  const { sku } = await post('/mat/save', material({ name: '木板', unit: '张', price: 50 }))
  await buy(await supplier('林场木业'), sku, 200, 40, 'WH-01')
  await post('/cost/bom/save', {
    product_code: 'G',
    product_name: '衣柜',
    sku,
    mat_name: '',
    qty: 5,
    loss_pct: 0,
  })
  const customer_id = Number((await customer('湖滨民宿')).slice(2))
  const items = [{ product_code: 'G', product_name: '衣柜', unit: '件', qty: 10, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  // `order` is the number of the work order here, as material is issued to that and not to the
  // sales order.
  const [{ id: wo_id, wo_no: order }] = (await get(`/so/detail?id=${order_id}`)).wos
  const paper = (kind: string, qty: number) =>
    post('/wms/doc/book', { kind, sku, wh: 'WH-01', qty, loc: '', rel: '', by: '', order })
  const newest = async () => (await get(`/wms/docs?sku=${sku}`)).list[0].id

  await paper('出库', 8)
  const mistake = await newest()
  await post('/wo/issue', { wo_id })
  await post('/wms/doc/undo', { id: mistake })
  await post('/wo/issue', { wo_id })
  await post('/wms/doc/undo', { id: await newest() })
  await post('/wo/issue', { wo_id })
  await paper('入库', 10)
  await post('/wo/finish', { wo_id, good_qty: 4, bad_qty: 0 })
  await post('/so/deliver', { order_id })
  const close = { order_id, close: true }
  expect((await post('/so/deliver', close)).question).toContain('没用的 木板 20张 退回「原料仓」')
  await post('/so/deliver', { ...close, confirmed: true })
  expect(await inside(async (change) => (await stockAt(change, sku, 'WH-01'))!.qty)).toBe(180)
  // 200 − 50 + 10 + 20 = 180 boards at the 40 they were bought for are 7200, and not at the 50 on
  // their card. The 20 that were used cost 800.
  books.keep(books.months[0], { 1403: 7200, 2202: -8000, 6401: 800, 1122: 2000, 6001: -2000 })
  await books.expectAlike()
})

// Two cabinets of one board each, at 10 a board, earn 6800 and cost 20. They come back one at a
// time, so that the value of a single returned one can be seen.
test('goods that all came back have earned nothing, on any screen', async () => {
  const { post, get, inside, party, comeBack, account } = await openJoinery(7305)
  const items = [{ product_code: '', product_name: '衣柜', unit: '件', qty: 2, price: 3400 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const plan = { order, qty: 2, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  const { sku: board } = await post('/mat/save', material({ name: '木板', unit: '张' }))
  await inside((change) => stockShelf(change, [{ sku: board, wh: 'WH-01', qty: 2 }]))
  await post('/prod/wo/pick', { no, sku: board, wh: 'WH-01', qty: 2, by: '' })
  await post('/prod/wo/report', { no, qty: 2 })
  const { sku } = await post('/prod/wo/receive', { no, qty: 2, wh: 'WH-02', loc: '', quality: '合格' })
  await post('/so/deliver', { order_id })
  const earned = async () => (await get('/prod/wo/margins')).total
  expect([await earned(), await account()]).toMatchObject([
    { revenue: 6800, material: 20 },
    { ordered: 6800, due: 6800, total: 6800 },
  ])

  const [shipment] = await inside((change) => SHIPMENTS.all(change, { of: order }))
  await comeBack(shipment!.no, 1, sku)
  // It lies in the store at the cost of its boards, and not for nothing.
  expect(await inside((change) => valueOf(change, sku))).toMatchObject({ qty: 1, cents: 1000 })
  await comeBack(shipment!.no, 1, sku)
  const [bill] = (await get('/ar/list')).list
  // All that the bill was for is in the store again, so it can be deleted. Sales and material both
  // go to 0, or the margin would show a loss.
  await post('/ar/del', { id: bill.id })
  expect([await earned(), await account()]).toMatchObject([
    { revenue: 0, material: 0 },
    { ordered: 0, due: 0, total: 0 },
  ])
})

// Both products are billed with 200 on one bill. One G comes back, which takes 100 off that line
// alone.
test('of two products, only the one that came back earns less', async () => {
  const { post, get, inside, party, comeBack } = await openJoinery(7307)
  await inside((change) =>
    stockShelf(
      change,
      ['G', 'T'].map((sku) => ({ sku, wh: 'WH-02', qty: 2, fresh: { name: sku, unit: '件', cat: '成品' } })),
    ),
  )
  const items = ['G', 'T'].map((product_code) => {
    return { product_code, product_name: product_code, unit: '件', qty: 2, price: 100 }
  })
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  for (const sku of ['G', 'T']) {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 2, qty: '2 件', amount: 200 }
    await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  }
  await post('/so/deliver', { order_id, goods: [] })
  const [shipment] = await inside((change) => SHIPMENTS.all(change, { of: order }))
  await comeBack(shipment!.no, 1)
  const [bill] = (await get('/ar/list')).list
  // A penalty of 30 is for both.
  await post('/ar/save', { id: bill.id, was: { amount: 400 }, now: { amount: 270 } })
  const [{ sold }] = (await get('/lists/window?list=orders')).rows
  // The 130 taken off are 100 for the returned piece and the 30. The latter are shared by what is
  // left, 100 and 200, so G bears 10 and T 20. Together 90 and 180 make the 270 of the bill.
  expect(sold.map(({ amount }: { amount: number }) => amount)).toEqual([90, 180])
})
