/** The chain, its money and the material planning, in a company without demonstration rows. */
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { sum } from '../../../api/money'
import type { OrderLine } from '../../../api/sales/orders/chain'
import type { Invoice } from '../../../api/sales/orders/desk'
import { orderedAt } from '../../../api/sales/orders/rules'
import { WO_STATES } from '../../../api/sales/orders/states'
import { dayText, thisMonth } from '../../../api/times'
import { findCaller } from '../../base/caller'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { bookedFor } from '../../testing/books'
import { openCompany } from '../../testing/company'
import { material, newSupplier } from '../../testing/materials'
import { person } from '../../testing/people'
import { PICKS } from '../../production/orders/records'
import { PURCHASES } from '../../purchasing/orders/orders'
import { stockAt } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'
import { CUSTOMERS } from '../customers/parties'
import { orderOf as orderOfChain, storeOrder } from './chain/store'
import { ORDERS } from './orders'
import { QUOTES } from './quotes'
import { isPaid, PAYMENTS, SHIPMENTS } from './records'

/**
 * All tests below share this app and, but for a few, one company. They run in order, and what one
 * leaves open is seen by the next, so an order or invoice left unfinished can change a later
 * expectation.
 */
const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const session = (await findCaller(app.database.sql, `Bearer ${token}`))!
/**
 * Enough context to read records straight from the database as this company, past the endpoints.
 */
const reading = { sql: app.database.sql, session }

/**
 * Answers the reply whether it succeeded or not. The key is cast to one fixed route because a path
 * with a query string is no key of the contract.
 */
const attempt = (key: string, body?: unknown) => app.call(key as 'GET /so/list', { token, body })
/**
 * Throws when the endpoint refuses, so that a bare `await send(...)` in a test also asserts that
 * the step went through. A question isn't a refusal: it comes back as data.
 */
async function send<Key extends keyof Api>(key: Key, body?: unknown, query = '') {
  const reply = await attempt(key + query, body)
  if (!reply.ok) throw new Error(reply.msg)
  return reply.data as DataOf<Key>
}
const askForInvoice = async (request: object) => (await send('POST /sales/invoice/save', request)) as Invoice
const refusal = async (key: keyof Api, body: unknown) => (await attempt(key, body)).msg
/**
 * Undefined when the store has no row for the goods, which is different from a row with 0.
 */
const held = async (sku: string, wh = 'WH-01') => (await stockAt(reading, sku, wh))?.qty

/**
 * Counts customers and products together, which keeps names and product codes distinct within the
 * shared company. One test also foretells the next customer's name from it.
 */
let made = 0
async function newCustomer(credit = 1_000_000) {
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id, n } = await send('POST /bizdata/customer/save', { ...blank, n: `客户${++made}`, credit })
  // Joins the customer's record with two reports, read anew at each call; where they share a
  // field, the later one wins. The turnover is found by name, so this can't be used after the
  // customer is renamed.
  const account = async () => ({
    amt: (await CUSTOMERS.get(reading, id))!.amt,
    ...(await send('GET /sales/accounts')).find((each) => each.id === id)!,
    ...(await send('GET /sales/turnovers')).find((each) => each.name === n)!,
  })
  // The chain's endpoints take the customer's number without its two-character prefix, the others
  // take the whole id; hence both `rid` and `id`.
  return { id, n, rid: Number(id.slice(2)), account }
}

/** A product of one material, which needs 0.5 of it with 4 % loss. */
async function newProduct(stock: number, price = 10, min = 40, unit = '令') {
  const { sku } = await send('POST /mat/save', material({ name: `纸${++made}`, unit, price, min }))
  // Stock is put on the shelf directly, without a purchase. With the default bill 800 pieces need
  // 800 × 0.5 × 1.04 = 416 of the material.
  await app.database.change(({ sql }) => stockShelf({ sql, session }, [{ sku, wh: 'WH-01', qty: stock }]))
  const code = `G${made}`
  await send('POST /cost/bom/save', {
    product_code: code,
    product_name: '画册',
    sku,
    mat_name: '',
    qty: 0.5,
    loss_pct: 4,
  })
  return { code, sku }
}

/**
 * By default the order is worth 800 × 6.25 = 5000, the figure that the tests of credit and
 * receivables reckon with.
 */
const orderOf = (customer_id: number, product_code = '', qty = 800, price = 6.25) => ({
  customer_id,
  customer_name: '',
  order_date: '',
  deliver_date: '',
  // Without a code, the name would find the bill of another test.
  items: [{ product_code, product_name: product_code ? '画册' : '散活', unit: '本', qty, price }],
})

/**
 * Without a product code there is no bill, so the work order can be finished at once; with a bill
 * its materials have to be issued first. `finish` answers the reply, so that a refusal can be
 * checked too.
 */
async function inProduction(rid: number, code = '') {
  const { id: order_id, order_no } = await send('POST /so/save', orderOf(rid, code))
  await send('POST /so/to-wo', { order_id })
  const wo_id = (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos[0]!.id
  const finish = (good_qty: number) => attempt('POST /wo/finish', { wo_id, good_qty, bad_qty: 0 })
  return { order_id, order_no, wo_id, finish }
}

/**
 * Amounts are text here, as they are typed in a form; `id: 0` asks for a new receivable, and
 * `more` overrides single fields.
 */
const billOf = (customer: string, more = {}) => ({
  id: 0,
  customer,
  amount: '1000',
  received: '',
  order_no: '',
  invoice_no: '',
  bill_date: '',
  due_date: '',
  ...more,
})
/**
 * Without `confirmed` a payment beyond what is due is answered with a question and isn't booked.
 */
const pay = (party: string, amount: number, confirmed = false) =>
  send('POST /sales/payment/save', { party, amount, way: '现金', at: '', note: '', confirmed })

test('each step of the chain is whole, and happens once also when it is sent twice at a time', async () => {
  const [customer, { code, sku }] = [await newCustomer(), await newProduct(400)]
  const { order_id, wo_id, finish } = await inProduction(customer.rid, code)
  // Sends the same step two times at once and counts the successes. A step that read its state
  // before the other had written it would give 2.
  const twice = async (key: keyof Api, body: object) =>
    (await Promise.all([attempt(key, body), attempt(key, body)])).filter(({ ok }) => ok).length
  expect(await refusal('POST /so/to-wo', { order_id })).toBe('该订单已生成过工单')
  expect(await refusal('POST /wo/issue', { wo_id })).toMatch(/库存不足.*需 416，现有 400/)
  // The 20 in WH-05 close the gap of 16: the issue empties WH-01 of its 400, takes 16 here and
  // leaves 4.
  await app.database.change(({ sql }) => stockShelf({ sql, session }, [{ sku, wh: 'WH-05', qty: 20 }]))
  expect(await twice('POST /wo/issue', { wo_id })).toBe(1)
  expect([await held(sku), await held(sku, 'WH-05')]).toEqual([0, 4])

  expect(await refusal('POST /so/deliver', { order_id })).toContain('还没有可发的货')
  await finish(300)
  // 300 + 510 = 810 passes the 800 ordered, which is allowed in one report; once the quantity is
  // reached, even a single further piece is refused.
  await finish(510)
  expect((await finish(1)).ok).toBe(false)
  expect(await customer.account()).toMatchObject({ amt: 5000, due: 0 })
  expect(await twice('POST /so/deliver', { order_id })).toBe(1)
  // 810 were made and 800 delivered, so 10 stay in the store, and the batch shows the same.
  expect(await held(code, 'WH-02')).toBe(10)
  expect((await send('GET /inv/batch')).list.filter((each) => each.sku === code)).toMatchObject([{ qty: 10 }])
  expect(await send('GET /crm/customer/detail', undefined, `?id=${customer.rid}`)).toMatchObject({
    ar: { balance: 5000 },
    orders: [{ status: 3 }],
    payments: [{ amount: 5000, received: 0, dd: dayText(30) }],
  })
  // The issue costs 416 × 10 = 4160. The first 300 pieces take 300 / 800 of it, 1560, and the last
  // report the remaining 2600. Of the 810 pieces 800 are sold: 4160 × 800 / 810 = 4108.64.
  expect(await bookedFor(app, token, '')).toEqual([
    '5001 4160, 1403 -4160',
    '5001 -1560, 1403 1560',
    '5001 -2600, 1403 2600',
    // Ten more were made than ordered.
    '5001 4108.64, 1403 -4108.64',
    '1122 5000, 6001 -5000',
    '6401 4108.64, 5001 -4108.64',
  ])
})

test('an order asks before it passes the credit limit, and a deposit counts for it and at the delivery', async () => {
  const { id, rid, account } = await newCustomer(5000)
  // 801 × 6.25 = 5006.25, just above the limit of 5000; the 800 pieces ordered next are worth
  // exactly 5000 and pass without a question.
  const tooMuch = orderOf(rid, '', 801)
  expect(await send('POST /so/save', tooMuch)).toMatchObject({
    question: expect.stringContaining('信用额度超限'),
  })
  const { order_id, order_no, finish } = await inProduction(rid)
  const credit = (await send('GET /crm/customer/list')).list.find((each) => each.id === rid)
  // An order in hand is shown as unbilled, but doesn't lower what is available while nothing is
  // due.
  expect(credit).toMatchObject({ available: 5000, unbilled: 5000 })
  await pay(id, 1500)
  // 1041 × 6.25 = 6506.25 for the new order, plus 5000 not yet billed, less the deposit of 1500,
  // makes 10,006.25.
  expect(await send('POST /so/save', orderOf(rid, '', 1041))).toMatchObject({
    question: expect.stringMatching(
      /当前应收：¥0\n在手订单未开单：¥5,000\n已预收：¥1,500\n.*\n累计将达：¥10,006.25/,
    ),
  })
  await finish(800)
  const goods = { sku: `${order_no}-1`, whId: 'WH-02', loc: '', qtyN: 800, qty: '800 本' }
  const shipment = { ...goods, party: id, order: order_no, amount: 6501, carrier: '', st: '待发货' }
  // The shipment bills its own order, whose 5000 therefore mustn't count again: 6501 − 1500 =
  // 5001, one above the limit.
  expect(await send('POST /sales/shipment/save', shipment)).toMatchObject({
    question: expect.stringContaining('累计将达：¥5,001\n'),
  })
  await send('POST /so/deliver', { order_id })
  // The deposit settles part of the bill as soon as it arises: 5000 − 1500 = 3500, all of it in
  // the first band since it is new.
  expect(await account()).toMatchObject({
    amt: 5000,
    ordered: 5000,
    back: 1500,
    due: 3500,
    bands: [3500, 0, 0, 0],
  })
  expect(await send('GET /sales/customer-orders', undefined, `?id=${id}`)).toMatchObject([{ amount: 5000 }])
  // Only 3500 is due, so 4000 asks first. Once confirmed, the surplus of 500 is kept as an
  // advance, which the last voucher below books to 2203.
  expect(await pay(id, 4000)).toHaveProperty('question')
  expect(await pay(id, 4000, true)).toMatchObject({ due: 0 })
  expect(await account()).toMatchObject({ back: 5500, due: 0 })
  expect((await bookedFor(app, token, '')).slice(-4)).toEqual([
    '1001 1500, 2203 -1500',
    '2203 1500, 1122 -1500',
    '1122 5000, 6001 -5000',
    '1001 4000, 1122 -3500, 2203 -500',
  ])

  // A receivable typed by hand books nothing, and the health check says so.
  const agreement = async () =>
    (await send('GET /fin/health')).items.find(({ name }) => name === '应收账款')!.state
  expect(await agreement()).toBe('ok')

  // Nor can a delivery's receivable be deleted while the books hold its sale.
  const { id: bill } = (await send('GET /ar/list')).list.find((each) => each.order_no === order_no)!
  const { list: vouchers } = await send('GET /fin/voucher/list', undefined, `?period=${thisMonth()}`)
  const sale = vouchers.find(({ summary }) => summary.startsWith(`销售发货 ${order_no}`))!
  expect(await refusal('POST /ar/del', { id: bill })).toContain(sale.vno)
  // The order of the two deletions matters: the receivable can go only after the voucher of its
  // sale has. The receipts stay, so `back` remains 5500.
  await send('POST /fin/voucher/del', { id: sale.id })
  await send('POST /ar/del', { id: bill })
  expect([await account(), await agreement()]).toMatchObject([{ due: 0, back: 5500 }, 'ok'])

  // From here on the shared company has a receivable without a voucher, so its health check stays
  // at 'part' for the tests that follow.
  await send('POST /ar/save', billOf('旧客户'))
  expect(await agreement()).toBe('part')
})

test('a payment settles the oldest receivables, and the editor never undoes a receipt', async () => {
  const [{ id: party, n, account }, other] = [await newCustomer(), await newCustomer()]
  // This bill is the newer one although it is entered first, so the payment below has to go by
  // date and not by the order of entry.
  const { id } = await send('POST /ar/save', billOf(n, { bill_date: dayText(-5) }))
  await send('POST /ar/save', billOf(n, { bill_date: dayText(-70), due_date: dayText(-40) }))
  expect((await send('GET /ar/aging')).buckets[2]).toMatchObject({ cnt: 1, amt: 1000 })
  expect((await send('GET /ar/list')).list[0]).toMatchObject({ customer: n, overdue_days: 40 })
  await pay(party, 400)
  // The 400 goes to the bill that is 40 days late and leaves 600 of it in the third band; the
  // newer 1000 is untouched.
  expect(await account()).toMatchObject({
    due: 1600,
    bands: [1000, 0, 600, 0],
    owed: { due: 1600, lateDays: 40 },
  })

  expect(await refusal('POST /ar/receive', { id, amount: '1000.01' })).toContain('不能大于应收余额')
  expect(await send('POST /ar/receive', { id, amount: '300' })).toEqual({ status: 1 })
  // The receipt of 300 stays on the bill when its amount changes: 900 − 300 = 600, and with the
  // 600 of the older bill 1200 is due.
  await send('POST /ar/save', { id, was: { amount: 1000 }, now: { amount: 900 } })
  expect(await account()).toMatchObject({ back: 700, due: 1200 })
  // An edit sends what the editor saw beside what it wants. This one is current but falls below
  // the 300 received, so it is refused for its amount.
  const less = { id, was: { amount: 900 }, now: { amount: 200 } }
  expect(await refusal('POST /ar/save', less)).toContain('不能大于应收金额')
  // Here `was` is out of date: it still says 0 while 300 has been received, so the edit is refused
  // and names the present value.
  const late = { id, was: { received: 0 }, now: { received: 100 } }
  expect(await refusal('POST /ar/save', late)).toContain('「已收」刚被其他人改为「300」')

  await send('POST /ar/save', { id, was: { customer: n }, now: { customer: other.n } })
  // What the first customer has paid for it settles their other bill.
  expect([(await account()).due, (await other.account()).due]).toEqual([300, 900])
  expect((await app.call('POST /ar/del', { token: app.admin, body: { id } })).ok).toBe(false)
  await send('POST /ar/del', { id })
  expect((await other.account()).due).toBe(0)

  // A bill that was typed before its customer had a record finds them at its next edit.
  const { id: early } = await send('POST /ar/save', billOf(`客户${made + 1}`))
  const later = await newCustomer()
  // The edit touches only the order number; saving alone is what links the bill to the customer.
  await send('POST /ar/save', { id: early, was: { order_no: '' }, now: { order_no: 'D-1' } })
  expect((await later.account()).due).toBe(1000)
})

/**
 * `item` picks the order's line by its index, and is left out when the order has a single one.
 * Uses `attempt`, so a refusal comes back as a reply and doesn't throw.
 */
const dispatch = (order: string, qty: number, unit = '本', item?: number) =>
  attempt('POST /prod/wo/save', { order, item, qty, unit, machine: '', team: '', plan: '', due: '' })

test('an overdue bill waits under the name that its customer has today', async () => {
  const { id, n } = await newCustomer()
  // At 1999 days late it outranks the overdue bills of the other tests, which is why it can be
  // expected as the first item.
  await send('POST /ar/save', billOf(n, { bill_date: dayText(-2000), due_date: dayText(-1999) }))
  await send('POST /archive/save', { id, was: { name: n }, now: { name: '改名酒店' } })
  const { groups } = await send('GET /todo/board')
  expect(groups.find(({ type }) => type === 'overdue')!.items[0]).toMatchObject({ customer: '改名酒店' })
})

test('an order is made by the chain or by production, never by both, and is delivered either way', async () => {
  const [customer, { code, sku }] = [await newCustomer(), await newProduct(10)]
  /** Where the order's main button leads. */
  const workFor = async (no: string) => (await send('GET /sales/made', undefined, `?order=${no}`)).work
  const chained = await inProduction(customer.rid)
  expect(await workFor(chained.order_no)).toBe('idle')
  await chained.finish(300)
  // One finished piece is enough to tie the order to the chain, after which production may not
  // take it over; before that it is 'idle' and open to both.
  expect(await workFor(chained.order_no)).toBe('chain')
  expect((await dispatch(chained.order_no, 800)).msg).toContain('不能再派工')
  await chained.finish(500)
  // All 800 are made, so there is no work left to lead to.
  expect(await workFor(chained.order_no)).toBeUndefined()

  const { id: order_id, order_no } = await send('POST /so/save', orderOf(customer.rid, code))
  // Dispatches, picks and reports, but hands back the receipt as a function, so that the test can
  // look at the order while the goods are made and not yet in stock.
  async function make(qty: number) {
    const { no } = (await dispatch(order_no, qty)).data as unknown as { no: string }
    await send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 1, by: '' })
    await send('POST /prod/wo/report', { no, qty })
    return () => send('POST /prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
  }
  const receiveFirst = await make(300)
  expect(await workFor(order_no)).toBe('production')
  expect(await refusal('POST /so/to-wo', { order_id })).toContain('已派工')
  expect((await dispatch(order_no, 500, '箱')).msg).toContain('单位要一致')
  // 800 − 300 already reported. The match also demands a list of one, so earlier tests may leave
  // no other order that is still to be made.
  expect((await send('POST /mrp/from-so', {})).items).toMatchObject([{ product_code: code, qty: 500 }])
  await receiveFirst()
  // The next work order is proposed for the rest.
  expect(await ORDERS.get(reading, order_no)).toMatchObject({ qty: '800 本', unmade: 500 })
  // 300 / 800 is 37.5 %, shown rounded down.
  expect(await ORDERS.get(reading, order_no)).toMatchObject({ st: '生产中', pg: 37 })
  const goods = await (await make(500))()
  expect(await send('GET /so/detail', undefined, `?id=${order_id}`)).toMatchObject({
    order: { status: 2 },
    wos: [{ done_qty: 300 }, { done_qty: 500 }],
  })

  // What the sales desk has shipped of the order doesn't leave the stock a second time.
  const shipment = {
    party: customer.id,
    order: order_no,
    sku: goods.sku,
    whId: 'WH-02',
    loc: '',
    carrier: '',
  }
  await send('POST /sales/shipment/save', {
    ...shipment,
    qtyN: 200,
    qty: '200 本',
    amount: 1250,
    st: '已发货',
  })
  // The sales desk has sent 200, so the delivery takes only the other 600 from the stock: 600 ×
  // 6.25 = 3750. Both together bill the order's 5000 once.
  await send('POST /so/deliver', { order_id })
  expect(await held(goods.sku, 'WH-02')).toBe(0)
  expect(await SHIPMENTS.all(reading, { of: order_no })).toMatchObject([
    { qtyN: 200 },
    { qtyN: 600, amount: 3750 },
  ])
  expect(await customer.account()).toMatchObject({ due: 5000 })
  expect(await bookedFor(app, token, order_no)).toEqual([
    '5001 15, 1403 -15',
    '1122 5000, 6001 -5000',
    '6401 20, 5001 -20',
  ])
  expect(await ORDERS.get(reading, order_no)).toMatchObject({ st: '已完成', pg: 100 })
  expect((await dispatch(order_no, 1)).msg).toContain('已发货')
})

test('an order of some pieces counts in the unit of production', async () => {
  const { items, ...order } = orderOf(0)
  const { order_no } = await send('POST /so/save', {
    ...order,
    items: [{ ...items[0]!, qty: 40, unit: '件' }],
  })
  // The order says 件, which stands for no unit in particular, so production may count in 把, and
  // the order then shows that unit. In the test above 箱 against 本 was refused.
  await dispatch(order_no, 40, '把')
  expect(await ORDERS.get(reading, order_no)).toMatchObject({ qty: '40 把' })
})

test('a shortage is ordered once, and above the limit it waits for approval', async () => {
  const { code, sku } = await newProduct(130, 200)
  await send('POST /so/save', orderOf(0, code))
  const first = await send('POST /mrp/from-so', {})
  expect((await send('POST /mrp/from-so', {})).plan_id).toBe(first.plan_id)
  // Two lines of 400 for one product add up to the same 800 as the order, so the typed plan finds
  // the same shortage; 'none' has no bill.
  const items = [code, code, 'none'].map((product_code) => ({ product_code, qty: 400, due_date: null }))
  const typed = { title: '', items: items.slice(0, 2), include_safe: true }
  const second = await send('POST /mrp/save', typed)
  // 416 needed − 130 in stock + 40 to be kept = 326, at 200 each 65,200, which is enough to need
  // an approval.
  expect(first.rows).toMatchObject([{ sku, gross_qty: 416, suggest_qty: 326, amount: 65_200 }])
  expect(await send('POST /mrp/to-po', { plan_id: first.plan_id })).toMatchObject({ waits: true })
  expect(await refusal('POST /mrp/to-po', { plan_id: first.plan_id })).toContain('已生成采购单')
  // The first purchase already covers the shortage: 416 − 130 − 326 + 40 = 0, less than the 326
  // that the second plan wants to buy.
  expect(await refusal('POST /mrp/to-po', { plan_id: second.id })).toContain('请重新推算')
  expect((await send('POST /mrp/from-so', {})).rows).toMatchObject([{ in_transit: 326, suggest_qty: 0 }])
  // This calculation looks neither at what is on order nor at the safety stock: 416 − 130 = 286.
  expect(await send('POST /mrp/calc', { items, include_safe: false })).toMatchObject({
    rows: [{ net_qty: 286 }],
    miss: ['none'],
  })
})

test('what is sold whole is ordered whole', async () => {
  // No stock and no minimum, so the net need is the bare need of the bill: 101 × 0.5 × 1.04 =
  // 52.52.
  const { code } = await newProduct(0, 10, 0, '卷')
  const items = [{ product_code: code, qty: 101, due_date: null }]
  expect(await send('POST /mrp/calc', { items, include_safe: true })).toMatchObject({
    rows: [{ net_qty: 52.52, suggest_qty: 53, amount: 530 }],
  })
})

test('a recipe takes grams of what is bought by the ton', async () => {
  const { code } = await newProduct(0, 15_000, 0, '吨')
  const { id } = (await send('GET /cost/bom')).list.find(({ product_code }) => product_code === code)!
  await send('POST /cost/bom/save', {
    id,
    was: { qty: 0.5, loss_pct: 4 },
    now: { qty: 0.00015, loss_pct: 0 },
  })
  const items = [{ product_code: code, qty: 1500, due_date: null }]
  // 1500 × 0.00015 t = 0.225 t, at 15,000 a ton 3375. Rounding the need to two decimals would give
  // 0.23 and 3450.
  expect(await send('POST /mrp/calc', { items, include_safe: true })).toMatchObject({
    rows: [{ net_qty: 0.225, amount: 3375 }],
  })
})

/** An order for 100 books, which need 100 sheets. */
async function smallOrder(stock: number, price = 10) {
  const { code, sku } = await newProduct(stock, price, 0)
  const { id } = (await send('GET /cost/bom')).list.find(({ product_code }) => product_code === code)!
  // Replaces the default bill, so that one piece takes exactly one sheet and the quantities of
  // orders and materials can be compared directly.
  await send('POST /cost/bom/save', { id, was: { qty: 0.5, loss_pct: 4 }, now: { qty: 1, loss_pct: 0 } })
  const customer = await newCustomer()
  const { id: order_id, order_no } = await send('POST /so/save', orderOf(customer.rid, code, 100, 10))
  // When no order needs anything the endpoint refuses and there is no data; that counts as 0, as
  // does a plan without this material. Each successful call also saves a plan.
  const missing = async () => {
    const { data } = await attempt('POST /mrp/from-so', {})
    return (
      (data as unknown as DataOf<'POST /mrp/from-so'>)?.rows.find((row) => row.sku === sku)?.suggest_qty ?? 0
    )
  }
  const listed = async () => (await send('GET /so/list')).list.find((each) => each.id === order_id)!
  // `close` ends the order with whatever can be delivered now. It is confirmed from the start, so
  // no question interrupts the tests.
  const deliver = (close = false) => send('POST /so/deliver', { order_id, close, confirmed: true })
  return { code, sku, customer, order_id, order_no, missing, listed, deliver }
}

test('an order of pieces and kilograms is half made when all pieces are', async () => {
  const { order_id, order_no } = await smallOrder(0)
  await app.database.change(async ({ sql }) => {
    const change = { ...reading, sql }
    const order = await orderOfChain(change, order_id)
    // The order gets a second line of 900 kg beside its 100 pieces, written directly to the store.
    // Each line weighs the same: one done and one not is 50 %, whereas adding the quantities up
    // would give 100 of 1000.
    const [line] = order.items as [OrderLine]
    const items = [
      { ...line, produced_qty: line.qty },
      { ...line, unit: 'kg', qty: 9 * line.qty },
    ]
    await storeOrder(change, { ...order, items })
  })
  expect(await ORDERS.get(reading, order_no)).toMatchObject({ pg: 50 })
})

test("the chain's newest orders and work orders come with all that are still open", async () => {
  const [old] = [await smallOrder(0), await smallOrder(0)]
  await send('POST /so/to-wo', { order_id: old.order_id })
  const [work] = (await send('GET /so/detail', undefined, `?id=${old.order_id}`)).wos
  const shown = async () => {
    // `newest=1` asks for a single row; the older order appears beside it only because it is still
    // open.
    const orders = await send('GET /so/list', undefined, '?newest=1')
    const { list } = await send('GET /wo/list', undefined, '?newest=1')
    return [
      orders.more,
      orders.list.some(({ id }) => id === old.order_id),
      list.some(({ id }) => id === work!.id),
    ]
  }
  const another = await smallOrder(0)
  await send('POST /so/to-wo', { order_id: another.order_id })
  expect(await shown()).toEqual([true, true, true])
  // Closed without a delivery, the order gets status 4 and drops out of both lists, its work order
  // with it, while `more` still tells that there are others.
  await old.deliver(true)
  expect([await shown(), (await old.listed()).status]).toEqual([[true, false, false], 4])
  expect(await ORDERS.get(reading, old.order_no)).toMatchObject({ st: '已关闭', pg: 0 })
})

test('when a customer is bankrupt, their order is closed without its goods, and their debt is written off', async () => {
  const { code, customer, order_id, listed, deliver } = await smallOrder(100)
  await send('POST /so/to-wo', { order_id })
  const { wos } = await send('GET /so/detail', undefined, `?id=${order_id}`)
  const wo_id = wos[0]!.id
  await send('POST /wo/issue', { wo_id })
  await send('POST /wo/finish', { wo_id, good_qty: 40, bad_qty: 0, seen: { done_qty: 0 } })
  await deliver()
  // 25 good and 35 bad after the first 40 use up the 100 of the work order. `seen` carries the
  // quantity that the caller last saw, here 40.
  await send('POST /wo/finish', { wo_id, good_qty: 25, bad_qty: 35, seen: { done_qty: 40 } })
  // An empty `goods` sends nothing although 25 lie ready: they stay in WH-02, and the order's
  // worth falls to the 400 that were delivered.
  const closing = { order_id, close: true, goods: [], confirmed: true }
  expect(await send('POST /so/deliver', closing)).toEqual({ amount: 0 })
  expect(await listed()).toMatchObject({ status: 3, amount: 400, ready: false })
  expect([(await customer.account()).due, await held(code, 'WH-02')]).toEqual([400, 25])

  const { id } = (await send('GET /ar/list')).list.find((each) => each.customer === customer.n)!
  expect(await refusal('POST /ar/del', { id })).toContain('坏账')
  // A write-off settles the bill without being a receipt, so `back` stays 0.
  await send('POST /ar/receive', { id, amount: '400', way: '坏账核销' })
  expect(await customer.account()).toMatchObject({ due: 0, back: 0 })
})

test('an order is supplied by what its picks took, and by what was shipped from stock', async () => {
  const { sku, order_no, missing } = await smallOrder(10)
  expect(await missing()).toBe(90)
  const { no } = (await dispatch(order_no, 100)).data as unknown as { no: string }
  await send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 1, by: '' })
  // One sheet moves from the shelf to the work order, which changes nothing in the total: 100
  // needed, 10 at hand or taken.
  expect(await missing()).toBe(90)
  await app.database.change(({ sql }) => stockShelf({ sql, session }, [{ sku, wh: 'WH-01', qty: 90 }]))
  // With this pick the work order has its 100 sheets, 1 + 99, and asks for no more although the
  // shelf is now empty.
  await send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 99, by: '' })
  expect(await missing()).toBe(0)

  const other = await smallOrder(0)
  await send('POST /so/to-wo', { order_id: other.order_id })
  const goods = { name: '画册', unit: '本', cat: '成品' }
  const { code } = other
  await app.database.change(({ sql }) =>
    stockShelf({ sql, session }, [{ sku: code, wh: 'WH-02', qty: 100, fresh: goods }]),
  )
  const order = { party: other.customer.id, order: other.order_no }
  const from = { sku: code, whId: 'WH-02', loc: '', carrier: '', st: '待发货' }
  const ship = (qtyN: number) =>
    send('POST /sales/shipment/save', { ...order, ...from, qtyN, qty: `${qtyN} 本`, amount: qtyN * 10 })
  await ship(60)
  // The 60 shipped from stock needn't be made, so materials for 40 are missing. The delivery finds
  // them already sent and only bills them, 60 × 10.
  expect([await other.missing(), await other.deliver()]).toEqual([40, { amount: 600 }])
  await ship(40)
  // With the last 40 nothing is left to make, but the order stays at status 2 until its delivery
  // bills them.
  expect([await other.missing(), (await other.listed()).status]).toEqual([0, 2])
  expect([await other.deliver(), await held(code, 'WH-02')]).toEqual([{ amount: 400 }, 0])
  expect([(await other.listed()).status, (await other.customer.account()).due]).toEqual([3, 1000])
  // Nobody takes materials for what the stock has served.
  const { wos } = await send('GET /so/detail', undefined, `?id=${other.order_id}`)
  expect(WO_STATES[wos[0]!.status].open).toBeFalsy()
})

test('what the first steps of a chain’s work order have taken is not bought again', async () => {
  const { order_id, sku, missing } = await smallOrder(0)
  await send('POST /so/to-wo', { order_id })
  const { wo_no: wo } = (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos[0]!
  const items = [{ sku, name: '纸', qty: 30, unit: '' }]
  const pick = { wo, items, by: '', at: dayText(), st: '已领料', report: 'SC-1' } as const
  // The pick is written directly, tied to the work order by its number only. Of the 100 sheets 30
  // are taken, so 70 are to be bought.
  await app.database.change(({ sql }) => PICKS.put({ sql, session }, { no: 'PL-1', ...pick }))
  expect(await missing()).toBe(70)
})

test('what a work order took to the line is its own, and what it spoilt has to be bought again', async () => {
  const { code, sku, customer, order_no, missing } = await smallOrder(100)
  // A second order for the same product brings the need to 200 sheets against 100 in stock.
  await send('POST /so/save', orderOf(customer.rid, code, 100, 10))
  const { no } = (await dispatch(order_no, 100)).data as unknown as { no: string }
  await send('POST /bom/pick', { no })
  // The sheets lie in WH-05 now, but belong to the first order's work, so the second order still
  // lacks its whole 100.
  expect([await held(sku, 'WH-05'), await missing()]).toEqual([100, 100])
  await send('POST /prod/wo/report', { no, qty: 98, bad: 2 })
  // The two spoilt pieces have to be made again with two more sheets: 100 + 2. Receiving the 98
  // good ones afterwards must not change that.
  expect(await missing()).toBe(102)
  await send('POST /prod/wo/receive', { no, qty: 98, wh: 'WH-02', loc: '', quality: '合格' })
  expect(await missing()).toBe(102)
})

test.each([0, 1])(
  'while goods are received in parts, only what the order lacks is bought: %i',
  async (made) => {
    // Two products in one order, each with its own material; the parameter chooses which of them
    // is made, to show that the shortage falls on the right line.
    const products = [await newProduct(100, 10, 0), await newProduct(100, 10, 0)]
    const { list } = await send('GET /cost/bom')
    for (const { id, product_code } of list)
      if (products.some(({ code }) => code === product_code))
        await send('POST /cost/bom/save', {
          id,
          was: { qty: 0.5, loss_pct: 4 },
          now: { qty: 1, loss_pct: 0 },
        })
    const order = orderOf((await newCustomer()).rid, '', 100)
    const items = products.map(({ code }) => ({ ...order.items[0]!, product_code: code, product_name: code }))
    const { order_no } = await send('POST /so/save', { ...order, items })
    const missing = async () => {
      const { data } = await attempt('POST /mrp/from-so', {})
      const { rows = [] } = (data ?? {}) as Partial<DataOf<'POST /mrp/from-so'>>
      return products.map(({ sku }) => rows.find((row) => row.sku === sku)?.suggest_qty ?? 0)
    }
    // Without a line index an order of several products can't be dispatched.
    expect((await dispatch(order_no, 100)).msg).toContain('每种产品一张工单')
    const work = await Promise.all(
      products.map(async ({ sku }, item) => {
        const { no } = (await dispatch(order_no, 100, '本', item)).data as unknown as { no: string }
        await send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 100, by: '' })
        return no
      }),
    )
    const no = work[made]!
    await send('POST /prod/wo/report', { no, qty: 100 })
    await send('POST /prod/wo/receive', { no, wh: 'WH-02', loc: '', quality: '合格', qty: 60 })
    // 60 of 100 are in and the other 40 are still expected, so nothing is bought.
    expect(await missing()).toEqual([0, 0])
    // This declares the receipt finished. The 40 that didn't come are lacking from now on, and
    // their sheets are used up, so 40 are to be bought for that product alone.
    await send('POST /prod/wo/received', { no })
    expect(await missing()).toEqual(made ? [0, 40] : [40, 0])
  },
)

test('an order whose goods were shipped for another one is made again', async () => {
  const { code, customer, order_id, order_no, listed, deliver } = await smallOrder(100)
  await send('POST /so/to-wo', { order_id })
  const wo_id = (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos[0]!.id
  await send('POST /wo/issue', { wo_id })
  await send('POST /wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  const other = await send('POST /so/save', orderOf(customer.rid, code, 70, 10))
  const from = { sku: code, whId: 'WH-02', loc: '', carrier: '', st: '已发货', qtyN: 70, qty: '70 本' }
  // The other order takes 70 of the 100 pieces, which leaves 30 for the order that had them made.
  await send('POST /sales/shipment/save', { ...from, party: customer.id, order: other.order_no, amount: 700 })
  expect([await deliver(), await held(code, 'WH-02')]).toEqual([{ amount: 300 }, 0])
  // 30 × 10 = 300 are delivered, and the order goes back to status 1 for the 70 it lacks, although
  // its work order was finished in full.
  expect(await listed()).toMatchObject({ status: 1, makeable: true, missing: [{ qty: 70 }] })
  expect(await ORDERS.get(reading, order_no)).toMatchObject({ st: '生产中', pg: 30 })
  await send('POST /so/deliver', { order_id: other.id })
})

test('a cancelled order is closed, and asks for no more materials', async () => {
  const { code, customer, order_no, missing, listed, deliver } = await smallOrder(0)
  expect(await missing()).toBe(100)
  expect([await deliver(true), await missing()]).toEqual([{ amount: 0 }, 0])
  expect(await listed()).toMatchObject({ status: 4, amount: 0, makeable: false })
  expect(await customer.account()).toMatchObject({ amt: 0, due: 0 })
  const { st, tl } = (await ORDERS.get(reading, order_no))!
  expect([st, tl.map(([, , state]) => state)]).toEqual(['已关闭', ['done', '', '', '']])
  expect((await dispatch(order_no, 1)).msg).toContain('已关闭')
  // One piece is put in stock so that the refusal below can come only from the closed order, and
  // not from an empty shelf.
  await app.database.change(({ sql }) =>
    stockShelf({ sql, session }, [{ sku: code, wh: 'WH-02', qty: 1, fresh: { name: '画册' } }]),
  )
  const goods = {
    sku: code,
    whId: 'WH-02',
    loc: '',
    qtyN: 1,
    qty: '1 本',
    amount: 10,
    carrier: '',
    st: '已发货',
  }
  const shipment = { ...goods, party: customer.id, order: order_no }
  expect(await refusal('POST /sales/shipment/save', shipment)).toContain('已关闭')
  expect(await held(code, 'WH-02')).toBe(1)
})

test('production stops with the order, and puts what it has made into stock', async () => {
  const { sku, order_no, deliver } = await smallOrder(1)
  const { no } = (await dispatch(order_no, 100)).data as unknown as { no: string }
  await send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 1, by: '' })
  const operation = { no, name: '装订', machine: '', owner: session.name, ownerId: session.user, qty: 100 }
  const { id } = (await send('POST /prod/op/add', operation)).ops[0]!
  await send('POST /prod/op/start', { no, id })
  await send('POST /prod/op/report', { no, id, qty: 20 })
  await deliver(true)
  // Closing the order ends the running operation and the work order at the 20 pieces reported so
  // far, and those can still be received into stock.
  expect(await send('GET /prod/wo', undefined, `?no=${no}`)).toMatchObject({
    st: '已完工',
    done: 20,
    ops: [{ st: '已完成', done: 20 }],
  })
  const receipt = { no, qty: 20, wh: 'WH-02', loc: '', quality: '合格' }
  const received = await send('POST /prod/wo/receive', receipt)
  expect(await held(received.sku, 'WH-02')).toBe(20)
})

test('of an order that is closed early, only the work order that made its goods earns, and none begins again', async () => {
  const { sku, order_no, deliver } = await smallOrder(10)
  const make = async (qty: number) => ((await dispatch(order_no, qty)).data as unknown as { no: string }).no
  const pick = (no: string) => send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 1, by: '' })
  const [made, idle] = [await make(60), await make(40)]
  await pick(made)
  await send('POST /prod/wo/report', { no: made, qty: 60 })
  await send('POST /prod/wo/receive', { no: made, qty: 60, wh: 'WH-02', loc: '', quality: '合格' })
  // Only the 60 received pieces are there to deliver: 60 × 10. The whole revenue goes to the work
  // order that made them, not in shares of 60 and 40.
  expect(await deliver(true)).toEqual({ amount: 600 })
  const { rows } = await send('GET /prod/wo/margins')
  const earned = [made, idle].map((no) => rows.find((each) => each.no === no)?.revenue)
  expect(earned).toEqual([600, 0])
  await expect(pick(idle)).rejects.toThrow('已结束')
  expect(await send('GET /prod/wo', undefined, `?no=${idle}`)).toMatchObject({ st: '已完工', done: 0 })
})

test('two lines of one product share what the stock holds', async () => {
  const order = orderOf(0, 'TWICE', 50, 10)
  const items = [...order.items, ...order.items]
  const { id: order_id } = await send('POST /so/save', { ...order, items })
  await send('POST /so/to-wo', { order_id })
  for (const { id: wo_id } of (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos)
    await send('POST /wo/finish', { wo_id, good_qty: 50, bad_qty: 0 })
  // Of the 100 finished pieces 40 are taken away, so the two lines of 50 compete for 60.
  const spoilt = { sku: 'TWICE', wh: 'WH-02', qty: -40 }
  await app.database.change(({ sql }) => stockShelf({ sql, session }, [spoilt]))
  // 60 × 10 = 600. If each line saw the whole 60 for itself, both would be filled and 1000 billed.
  expect(await send('POST /so/deliver', { order_id })).toEqual({ amount: 600 })
})

test('a scrapped piece holds up neither the delivery nor the bill', async () => {
  const { customer, order_id, missing, listed, deliver } = await smallOrder(110)
  const work = async () => (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos
  await send('POST /so/to-wo', { order_id })
  const wo_id = (await work())[0]!.id
  // The product has a bill, so nothing can be reported before the materials are issued.
  expect(await refusal('POST /wo/finish', { wo_id, good_qty: 98, bad_qty: 2 })).toContain('请先领料')
  await send('POST /wo/issue', { wo_id })
  await send('POST /wo/finish', { wo_id, good_qty: 98, bad_qty: 2 })
  expect(await work()).toMatchObject([{ status: 2, done_qty: 98 }])
  expect(await listed()).toMatchObject({ status: 1, makeable: true, ready: true, missing: [{ qty: 2 }] })
  // The issue took 100 of the 110 sheets, and the 10 that remain suffice for the 2 pieces to be
  // made again. The 98 good ones are delivered at once.
  expect([await missing(), await deliver()]).toEqual([0, { amount: 980 }])

  // A second work order is allowed here because the first has ended short; it covers only the 2
  // missing pieces.
  expect(await send('POST /so/to-wo', { order_id })).toEqual({ created: 1 })
  const again = (await work())[1]!
  expect(again.qty).toBe(2)
  await send('POST /wo/issue', { wo_id: again.id })
  await send('POST /wo/finish', { wo_id: again.id, good_qty: 1, bad_qty: 1 })
  // The last good piece is delivered and the order closed with one piece short: 980 + 10 = 990,
  // which is also what the customer's ordered total falls to.
  expect([await deliver(true), (await listed()).amount]).toEqual([{ amount: 10 }, 990])
  expect(await customer.account()).toMatchObject({ amt: 990, due: 990, ordered: 990 })
  expect(await listed()).toMatchObject({ status: 3, ready: false })
})

test('a purchase goes to each material’s supplier, and waits where a price or a material isn’t known', async () => {
  const { id: vid } = await send('POST /pur/vendor/save', newSupplier({ name: '恒丰纸业' }))
  // Three ways to a supplier: the material names one, it has neither a supplier nor a price, or a
  // supplier lists it among its goods.
  const [linked, unpriced, delivered] = [await smallOrder(0), await smallOrder(0, 0), await smallOrder(0)]
  await send('POST /mat/edit', { sku: linked.sku, was: { vid: '' }, now: { vid } })
  await send('POST /pur/vendor/save', newSupplier({ name: '江南纸业', mats: [delivered.sku] }))
  const { plan_id } = await send('POST /mrp/from-so', {})
  const { po_no, waits } = await send('POST /mrp/to-po', { plan_id })
  expect(waits).toBe(true)
  // One request can raise several purchases, whose numbers come joined by 、. `waits` is true as
  // soon as one of them has to be approved, here the one without a price.
  const orders = (await PURCHASES.all(reading)).filter(({ no }) => po_no.split('、').includes(no))
  expect(orders.find(({ sku }) => sku === delivered.sku)).toMatchObject({ vendor: '江南纸业' })
  expect(orders.find(({ sku }) => sku === linked.sku)).toMatchObject({
    vendor: '恒丰纸业',
    qty: 100,
    st: '已下单',
  })
  expect(orders.find(({ sku }) => sku === unpriced.sku)).toMatchObject({ vendor: '', st: '待审批' })
})

test('a customer’s advances pay every new bill, and a deleted bill gives its receipts back', async () => {
  const { id: party, n, account } = await newCustomer()
  await pay(party, 1500)
  // The advance is used the moment a bill is saved: 1000 goes to the first and the remaining 500
  // to the second, which leaves 500 due.
  const { id } = await send('POST /ar/save', billOf(n))
  expect(await account()).toMatchObject({ due: 0, back: 1500 })
  await send('POST /ar/save', billOf(n))
  expect((await account()).due).toBe(500)
  const less = { id, was: { received: 1000 }, now: { received: 900 } }
  expect(await refusal('POST /ar/save', less)).toContain('已登记的收款')
  // The 1000 that had paid the deleted bill moves to the second one, which lacked 500; the rest
  // waits for the third bill, of which 500 then remains.
  await send('POST /ar/del', { id })
  expect(await account()).toMatchObject({ due: 0, back: 1500 })
  await send('POST /ar/save', billOf(n))
  expect((await account()).due).toBe(500)
})

test('what the purchasing hub still awaits is not ordered again', async () => {
  const { code, sku } = await newProduct(130, 10)
  await send('POST /so/save', orderOf(0, code))
  const { name } = (await stockAt(reading, sku, 'WH-01'))!
  const terms = { expectDate: dayText(7), contractNo: '', payTerm: '', terms: '' }
  await send('POST /pur/po/save', { supId: '', name, qty: 300, unit: '令', price: 10, ...terms })
  const { rows } = await send('POST /mrp/from-so', {})
  // 416 − 130 − 300 + 40 = 26. The purchase carries no material code, only the name, so it has to
  // be matched by that.
  expect(rows.find((row) => row.sku === sku)).toMatchObject({ in_transit: 300, suggest_qty: 26 })
})

test('a shipment asks before it passes the credit limit, and an invoice cites its own order and is reversed once', async () => {
  const [{ id: party, rid }, other] = [await newCustomer(5000), await newCustomer()]
  const { order_no: order, finish } = await inProduction(rid, 'BOOK')
  await finish(800)
  const shipment = {
    party,
    order,
    sku: 'BOOK',
    whId: 'WH-02',
    loc: '',
    qtyN: 800,
    qty: '800 本',
    amount: 6000,
    carrier: '',
    st: '待发货',
  }
  // The quantity is checked against the 800 in stock before the credit limit is asked about, so
  // this is a refusal and not a question.
  expect(await refusal('POST /sales/shipment/save', { ...shipment, qtyN: 801 })).toContain('库存不足')
  expect(await send('POST /sales/shipment/save', shipment)).toHaveProperty('question')
  expect(await send('POST /sales/shipment/save', { ...shipment, confirmed: true })).toMatchObject({ left: 0 })

  // The shipment alone has passed the limit of 5000, so a further order asks as well, and is saved
  // once confirmed.
  const more = orderOf(rid, '', 801)
  expect(await send('POST /so/save', more)).toHaveProperty('question')
  expect(await send('POST /so/save', { ...more, confirmed: true })).not.toHaveProperty('question')

  const request = { party, order, amt: 1000, taxRate: 13, title: '' }
  expect(await refusal('POST /sales/invoice/save', { ...request, party: other.id })).toContain('不是')
  const { id, total } = await askForInvoice(request)
  expect(total).toBe(1130)
  const steps = []
  // One after another, since each step depends on the state the last one left: a request can't be
  // reversed before it is issued, and neither step succeeds a second time.
  for (const step of ['reverse', 'issue', 'issue', 'reverse', 'reverse'])
    steps.push((await attempt(`POST /sales/invoice/${step}`, { id })).ok)
  expect(steps).toEqual([false, true, false, true, false])
})

test('an accountant without the right to sell hears of an invoice, issues it and reverses it', async () => {
  const { id: party } = await newCustomer()
  await send('POST /perm/role/save', { id: 0, name: '会计', note: '', perms: ['fin.edit', 'report.view'] })
  const accountant = await person(app, 'manager', OTHER_COMPANY)
  const { list, roles } = await send('GET /perm/members')
  const { uid } = list.find(({ role }) => role === 'manager')!
  await send('POST /perm/assign', { uid, roleId: roles.find(({ name }) => name === '会计')!.id })

  const request = { party, order: '', amt: 1000, taxRate: 13, title: '' }
  expect((await accountant.call('POST /sales/invoice/save', request)).status).toBe(403)
  const { id } = await askForInvoice(request)
  const todos = async () =>
    (await app.call('GET /todo/board', accountant)).data!.groups.filter(({ type }) => type === 'invoice')
  // A count of 1 holds only while no earlier test leaves an invoice waiting in the shared company.
  expect(await todos()).toMatchObject([{ count: 1, items: [{ no: id, total: 1130 }] }])
  expect(JSON.stringify(await accountant.must('GET /lists/window?list=salesInvoices'))).toContain(`"${id}"`)
  await accountant.must('GET /sales/invoice-totals')
  await accountant.must('GET /sales/invoice-titles')
  await accountant.must('POST /sales/invoice/issue', { id })
  expect(await todos()).toEqual([])
  await accountant.must('POST /sales/invoice/reverse', { id })
  const unwanted = await askForInvoice(request)
  await send('POST /sales/invoice/withdraw', { id: unwanted.id })
  expect(await todos()).toEqual([])
  // Gives the member the former rights back, since later tests sign in with the same role.
  await send('POST /perm/assign', { uid, roleId: 0 })
})

test('when a salesperson has left, whoever keeps the customer now hears of the invoice', async () => {
  const { inside, post } = await openCompany(app, 7191)
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...blank, n: '云栖酒店' })
  const request = { party, order: '', amt: 1000, taxRate: 13, title: '' }
  const { id } = await post('/sales/invoice/save', request, 'manager')
  await inside(async (change) => {
    const { sql } = change
    await sql`update members set status = 0 where company = 7191 and role = 'manager'`
    // Two members with the same role, of whom only 12 owns the customer: the notice has to follow
    // the owner and not the role.
    for (const user of [11, 12])
      await sql`insert into members (company, user_id, name, role, owner, dept, pos)
        values (7191, ${user}, ${`业务员${user}`}, 'manager', 0, '', '')`
    await CUSTOMERS.put(change, { ...(await CUSTOMERS.get(change, party))!, ownerId: 12 })
  })
  await post('/sales/invoice/issue', { id })
  const told = await inside(
    ({ sql }) => sql`select user_id from notices where company = 7191 and title = '🧾 发票已开具'`,
  )
  expect(told).toEqual([{ user_id: 12 }])
})

test('who may not open a customer’s record reads that the limit is exceeded, and no figure of it', async () => {
  const { rid, n } = await newCustomer(5000)
  await send('POST /perm/role/save', { id: 0, name: '接单', note: '', perms: ['chain.edit'] })
  const seller = await person(app, 'staff', OTHER_COMPANY)
  const { list, roles } = await send('GET /perm/members')
  const { uid } = list.find(({ role }) => role === 'staff')!
  await send('POST /perm/assign', { uid, roleId: roles.find(({ name }) => name === '接单')!.id })
  // After the customer's name the pattern allows no ¥ up to the end, so any sum of money in the
  // question fails it.
  expect(await seller.must('POST /so/save', orderOf(rid, '', 801))).toMatchObject({
    question: expect.stringMatching(new RegExp(`^⚠ 信用额度超限\n客户：${n}\n(?!.*¥)[^¥]*$`)),
  })
  await send('POST /perm/assign', { uid, roleId: 0 })
})

test('an invoice that still waits to be issued is listed behind the newest ones, and the totals count all', async () => {
  const { id: party } = await newCustomer()
  // The company already has invoices from other tests, so the totals are compared with what they
  // were before.
  const before = await send('GET /sales/invoice-totals')
  const request = { party, order: '', amt: 100, taxRate: 13, title: '' }
  const ids = []
  for (let i = 0; i < 3; i++) ids.push((await askForInvoice(request)).id)
  // The second and the third are issued, and the first keeps waiting.
  for (const id of ids.slice(1)) await send('POST /sales/invoice/issue', { id })
  const { rows } = await send('GET /lists/window', undefined, '?list=salesInvoices&newest=1')
  const shown = (rows as { id: string }[]).map(({ id }) => id)
  // The newest comes first, then the oldest because it still waits; the one between is issued and
  // not among the newest, so it is left out. The two issued ones add 2 × 113 = 226.
  expect(shown.slice(0, 2)).toEqual([ids[2], ids[0]])
  expect(shown).not.toContain(ids[1])
  expect(await send('GET /sales/invoice-totals')).toEqual({
    all: before.all + 3,
    issued: before.issued + 2,
    waiting: before.waiting + 1,
    amount: before.amount + 226,
  })
})

test('a form offers every order that is still in hand, however many came after it', async () => {
  const { rid } = await newCustomer()
  const { order_no } = await inProduction(rid)
  const order = (await ORDERS.get(reading, order_no))!
  // Copies of an open order, marked as completed and numbered after it; a plain limit on the
  // newest rows could push the open one out.
  const later = Array.from({ length: 500 }, (_, i) => ({ ...order, id: `later ${i}`, st: '已完成' as const }))
  await app.database.change(({ sql }) => ORDERS.putAll({ sql, session }, later))
  const choices = await send('GET /sales/order-choices')
  expect(choices[0]).toContain('later 499')
  expect(choices.join()).toContain(order_no)
  // The copies are deleted again, as the totals further down are reckoned from all orders of this
  // company.
  await app.database.change(async ({ sql }) => {
    for (const { id } of later) await ORDERS.remove({ sql, session }, id)
  })
})

test('a quote keeps its calculated cost, which a worker never gets, and only an administrator decides it', async () => {
  const job = { w: 90, h: 170, n: 1000, pw: 889, ph: 1194, g: 120, price: 0, procs: [] }
  // The comparison is exact, so a reply that also held the cost would fail.
  expect((await app.call('POST /quote/calc', { token: app.staff, body: job })).data).toEqual({ quote: 162 })
  const { no } = await send('POST /quote/save', { job, real: 100 })
  // The price of 100 lies below the cost of 120, and the quote waits for an approval.
  expect(await QUOTES.get(reading, no)).toMatchObject({ cost: 120, sug: 162, real: 100, st: '待审批' })
  const { step } = await send('GET /approval/doc', undefined, `?no=${no}`)
  // The decision names the step it was made on, as the approval document gave it.
  const decision = { no, step, ok: false, op: '亏本' }
  const supervisor = await app.signIn('manager', OTHER_COMPANY)
  expect((await app.call('POST /approval/decide', { token: supervisor, body: decision })).ok).toBe(false)
  await send('POST /approval/decide', decision)
  expect(await QUOTES.get(reading, no)).toMatchObject({ st: '已驳回' })
})

test("the demonstration's receivables add up to what its customers owe", async () => {
  const admin = { token: await app.signIn('admin', COMPANY) }
  const accounts = (await app.call('GET /sales/accounts', admin)).data!
  expect((await app.call('GET /ar/list', admin)).data!.sum.bal).toBe(
    accounts.reduce((all, { due }) => all + due, 0),
  )
})

test.each([COMPANY, OTHER_COMPANY])(
  'the totals of the sales screens equal the lists of company %i',
  async (company) => {
    const admin = { token: await app.signIn('admin', company) }
    const accounts = (await app.call('GET /sales/accounts', admin)).data!
    const inCompany = { sql: app.database.sql, session: { company } }
    const customers = await CUSTOMERS.all(inCompany)
    const [amt, back] = (['amt', 'back'] as const).map((field) => sum(customers, (each) => each[field]))
    const due = sum(accounts, (each) => each.due)
    const [active, paused] = ['合作中', '暂停'].map(
      (wanted) => customers.filter(({ st }) => st === wanted).length,
    )
    const totals = await app.call('GET /sales/account-totals', admin)
    expect(totals.data).toEqual({ all: accounts.length, active, paused, amt, back, due })
    // Without an id the endpoint is expected to answer for the first customer in the list of
    // names.
    const [first] = (await app.call('GET /sales/customer-names', admin)).data!
    expect(await app.call('GET /sales/customer-orders', admin)).toMatchObject({
      data: (await app.call(`GET /sales/customer-orders?id=${first!.id}`, admin)).data,
    })

    const [shipments, payments] = [await SHIPMENTS.all(inCompany), await PAYMENTS.all(inCompany)]
    // The month is compared as the beginning of the day's text, so `dayOf` must give a date that
    // starts with year and month.
    function ofMonth<Row extends { amount?: number }>(rows: Row[], dayOf: (row: Row) => string) {
      const own = rows.filter((row) => dayOf(row).startsWith(thisMonth()))
      return { count: own.length, amount: sum(own, ({ amount }) => amount!) }
    }
    // Reckons the desk's figures anew from the full lists: unpaid payments count in `payments` but
    // not in `paid`, and whatever isn't 待发货 counts as shipped.
    expect((await app.call('GET /sales/desk', admin)).data).toEqual({
      ordered: ofMonth(await ORDERS.all(inCompany), orderedAt),
      paid: ofMonth(payments.filter(isPaid), (payment) => payment.at),
      shipments: shipments.length,
      shipped: shipments.filter(({ st }) => st !== '待发货').length,
      payments: payments.length,
      due,
    })
  },
)

test('a name that two products have is asked about before the order is saved', async () => {
  const { post, get } = await openCompany(app, 7105)
  const bill = { product_name: '窗帘', sku: 'M', mat_name: '布', qty: 2, loss_pct: 0 }
  for (const product_code of ['CL-1', 'CL-2']) await post('/cost/bom/save', { ...bill, product_code })
  const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
  const sell = (product_code: string) =>
    post('/so/save', {
      ...head,
      items: [{ product_code, product_name: '窗帘', unit: '幅', qty: 5, price: 100 }],
    })
  // `id: 0` means that nothing was saved; the question names both codes, and sending one of them
  // settles it.
  expect(await sell('')).toMatchObject({ id: 0, question: expect.stringContaining('CL-1、CL-2') })
  const { id } = await sell('CL-2')
  expect((await get(`/so/detail?id=${id}`)).items).toMatchObject([{ product_code: 'CL-2' }])
})
