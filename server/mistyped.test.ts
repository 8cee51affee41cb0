/** Whoever has mistyped a price puts it right where it was typed, and all that was entered with it since follows. */
import { afterAll, expect, test, vi } from 'vitest'
import { DAY } from '../api/times'
import { ROUTINGS } from './production/structure/records'
import { PURCHASES } from './purchasing/orders/orders'
import { shareTestApp } from './testing/app'
import { openBooks } from './testing/hand-kept'
import { material } from './testing/materials'
import { openPlant, WORKER } from './testing/plant'
import { MATERIALS } from './warehouse/masters/materials'
import { bookStock } from './warehouse/stock/stock'
import { valueOf } from './warehouse/costs/values'

/**
 * The whole file shares one test app, so the tests stay apart by company number: 8810 for the
 * hand-kept books, 8811 to 8813 for single plants, and the counter below for the rest.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/**
 * Raised before each use, so the first case that takes a number gets 8815. Two cases with the same
 * number would find each other's stock and reports.
 */
let company = 8814
/**
 * Tests 1, 2, 5 and 6 write to these same books one after another. What one of them keeps by hand
 * still counts when a later one compares, so each entry that moves the ledger before a comparison
 * needs its `keep`, with amounts that add up to zero.
 */
const books = await openBooks(app, 8810)
const { post, get, inside, keep } = books
const [month] = books.months
/**
 * Quantity and value in yuan of a material in stock. One without any value on record gives [0, 0]
 * instead of failing.
 */
const worth = async (sku: string) => {
  const { qty = 0, cents = 0 } = (await inside((change) => valueOf(change, sku))) ?? {}
  return [qty, cents / 100]
}
const paper = { wh: 'WH-01', loc: '', rel: '', by: '' }

/** A work order for a new customer's order of four. */
async function ordered(product: string) {
  // The customer comes back as a party key with two characters before the number, and the order
  // wants the bare number.
  const customer_id = Number((await books.customer(`客户${product}`)).slice(2))
  const items = [{ product_code: product, product_name: product, unit: '个', qty: 4, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const plan = { order: order_no, rt: '', qty: 4, unit: '个', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  // Material leaves WH-01, so whatever a test wants to pick has to be booked in there first.
  const pick = (sku: string, qty: number) => post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty, by: '' })
  const cost = async () => (await get(`/prod/wo/cost?no=${no}`)).cost as number
  async function deliver() {
    await post('/prod/wo/report', { no, qty: 4 })
    await post('/prod/wo/receive', { no, qty: 4, wh: 'WH-02', loc: '', quality: '合格' })
    await post('/so/deliver', { order_id })
  }
  return { no: no as string, order_no, pick, cost, deliver }
}

/** Is asked, and says that the price has always been that. Answers the question. */
async function correct(own: Pick<typeof books, 'post'>, path: string, body: object, what: string) {
  // The first call carries no answer and is expected to be refused, and the refusal's message is
  // the question. Were it accepted, `message` would come from an ordinary answer, and a caller
  // that looks for the question's words would fail. The second call isn't caught, so a refusal in
  // spite of the answer fails the test.
  const { message } = await own.post(path, { ...body, twins: {} }).catch((refusal: Error) => refusal)
  await own.post(path, { ...body, twins: { [`price ${what}`]: 'same' } })
  return message as string
}

test('1. the stock that a company has brought along, at ¥200 for ¥20', async () => {
  const { sku } = await post('/mat/save', material({ name: '期初木料', price: 200 }))
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 60 })
  // Two receipts, yet the question below speaks of 100 pieces: it adds up quantities and doesn't
  // count papers.
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 40 })
  expect(await worth(sku)).toEqual([100, 20_000])
  const order = await ordered('期初凳')
  await order.pick(sku, 20)
  expect(await order.cost()).toBe(4000)
  keep(month, { 5001: 4000, 1403: -4000 })
  const edit = { sku, was: { price: 200 }, now: { price: 20 } }
  expect(await correct(books, '/mat/edit', edit, '期初木料')).toContain('100个入库按原来的单价计算')
  // Of 100 pieces 80 are left, 80 × 20 = 1600, and the 20 picked now cost the order 400 instead of
  // 4000. The ledger therefore moves 3600 back from 5001 to 1403.
  expect([await worth(sku), await order.cost()]).toEqual([[80, 1600], 400])
  keep(month, { 5001: -3600, 1403: 3600 })
  await books.expectAlike()
  const { causes, rests } = await get('/fin/stock/gap')
  // Stock brought along was never posted as a purchase. Account 1403 stands at -4000 + 3600 = -400
  // while the stock is worth 1600, so 2000 remains as the rest, which is the 100 pieces at ¥20,
  // and no cause is named for it.
  expect([causes, rests]).toEqual([[], [{ month, amount: 2000 }]])
})

test('1. taken back and entered anew', async () => {
  const { sku } = await post('/mat/save', material({ name: '重录木料', price: 200 }))
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 100 })
  const [{ id }] = (await get(`/wms/docs?sku=${sku}`)).list
  // The receipt has to be taken back before the price is edited. With nothing left that was
  // reckoned at ¥200, the edit passes without an answer to any question.
  await post('/wms/doc/undo', { id })
  await post('/mat/edit', { sku, was: { price: 200 }, now: { price: 20 } })
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 100 })
  expect(await worth(sku)).toEqual([100, 2000])
})

test('2. a purchase of 50 at ¥200 for ¥20, of which 20 are used, and others of the same supplier', async () => {
  const { sku } = await post('/mat/save', material({ name: '采购木料', price: 20 }))
  const vendor = await books.supplier('北林木业')
  const [earlier, delivered, waiting] = [await ordered('早凳'), await ordered('发凳'), await ordered('做凳')]
  await books.buy(vendor, sku, 10, 20, 'WH-01')
  // This empties the first purchase before the dear one arrives, so the next two picks can only
  // come from the lot at ¥200, and no mixed price blurs the sums.
  await earlier.pick(sku, 10)
  await books.buy(vendor, sku, 50, 200, 'WH-01')
  await delivered.pick(sku, 10)
  await delivered.deliver()
  await waiting.pick(sku, 10)
  await books.buy(vendor, sku, 1000, 20, 'WH-01')
  // Bought: 10 × 20 + 50 × 200 + 1000 × 20 = 30,200. Picked: 200 + 2000 + 2000 = 4200, of which
  // the delivered order has carried its 2000 on to 6401, leaving 2200 in 5001.
  keep(month, { 1403: 30_200, 2202: -30_200 })
  keep(month, { 5001: 2200, 6401: 2000, 1403: -4200 })
  keep(month, { 1122: 2000, 6001: -2000 })
  await books.expectAlike()
  // The wrong price is what tells this purchase from the other two, so it has to be looked up
  // before the correction.
  const { iid } = (await inside((change) => PURCHASES.all(change))).find(({ price }) => price === 200)!
  await post('/pur/order/price', { iid, was: { price: 200 }, now: { price: 20 } })
  // ¥180 too much on each of 50 pieces makes 9000 less owed. It comes off where the pieces are
  // now: 30 in stock (5400), 10 in the waiting order (1800) and 10 in the delivered one (1800).
  keep(month, { 1403: -5400, 2202: 9000, 5001: -1800, 6401: -1800 })
  await books.expectAlike()
  expect(await worth(sku)).toEqual([1030, 20_600])
  expect([await earlier.cost(), await delivered.cost(), await waiting.cost()]).toEqual([200, 200, 200])
  // Their invoices tell the right price, and nothing is owed any more.
  await books.invoice('20000001', '北林木业', 21_200 / 1.13, 21_200 - 21_200 / 1.13)
  // 30,200 - 9000 = 21,200 is owed after the correction, and the invoice is for just that sum,
  // split into net and tax at 13%.
  expect((await get('/fin/trial?period=' + month)).list.find((row: any) => row.code === '2202').end).toBe(0)
})

test('3. a rate of ¥25 for ¥2.5, corrected after three have reported, one of whom waits for the confirmation', async () => {
  const plant = await openPlant(app, 8811, '货架', [{ rate: 25 }])
  const { rt, wages, post } = plant
  const no = await plant.dispatch('货架', 100, '裁切')
  await plant.ways.工序报工(10, no, 1)
  await plant.ways.工序报工(12, no, 1)
  const op = await plant.operation(no, 0)
  const report = { wo_no: no, op_id: op.id, op_seq: 1, op_name: op.name, good_qty: 4, bad_qty: 0, remark: '' }
  await post('/prodreport/save', report, 'staff')
  // Only the confirmed 10 + 12 pieces are paid, at ¥25. The 4 of the staff member wait, though the
  // question below counts their report as the third.
  expect(await wages()).toBe(550)
  const { steps: was } = (await plant.inside((change) => ROUTINGS.get(change, rt)))!
  // Both are copies of the steps as they stand with nothing but the rate changed, so that `was`
  // and `now` differ in that alone.
  const [steps, more] = [2.5, 3].map((rate) => was.map((step) => ({ ...step, rate })))
  const edit = { code: rt, was: { steps: was }, now: { steps } }
  expect(await correct(plant, '/route/save', edit, '货架 裁切')).toContain('3 条报工按原来的单价计算')
  expect(await wages()).toBe(55)
  expect((await plant.order(no)).wages).toEqual({ [op.id]: 55 })
  const [{ id }] = (await plant.get('/prodreport/list?pending=1')).list
  await post('/prodreport/confirm', { id, action: 'pass' })
  // The report that waited is paid at the corrected rate, too: 26 × 2.5 = 65.
  expect(await wages()).toBe(65)
  // A rise from today on asks the same, and is paid all day.
  await post('/route/save', { code: rt, was: { steps }, now: { steps: more } })
  // 26 × 3 = 78: the rise reaches back over what was reported earlier today.
  expect(await wages()).toBe(78)
  // What is made today was promised that, so less is paid only from tomorrow, also for what is reported later.
  const less = more!.map((step) => ({ ...step, rate: 2 }))
  await post('/route/save', { code: rt, was: { steps: more }, now: { steps: less } })
  await plant.ways.工序报工(10, no, 1)
  // The ten reported after the cut still earn ¥3, as 36 × 3 = 108. Tomorrow's ten earn ¥2, which
  // makes 128.
  expect(await wages()).toBe(108)
  const now = Date.now()
  // Only `Date` is faked. Real timers go on running, so that whatever waits on one isn't held up.
  vi.useFakeTimers({ toFake: ['Date'], now: now + DAY })
  await plant.ways.工序报工(10, no, 1)
  // From here on the clock stands still at `now`, for the tests below as well, until `afterAll`
  // brings back the real one.
  vi.useFakeTimers({ toFake: ['Date'], now })
  expect(await wages()).toBe(128)
})

// `each` is what one piece earns once the step is right: ¥12 by the piece, or ¥1.2 by time at ¥12
// an hour with a standard of 1000.
test.each([
  ['计价方式', { mode: '计时', rate: 12, stdH: 10_000 }, { mode: '计件' }, 12],
  ['计价方式', { rate: 12 }, { mode: '计时', stdH: 1000 }, 1.2],
  ['标准工时', { mode: '计时', rate: 12, stdH: 10_000 }, { stdH: 1000 }, 1.2],
])('3. the %s of a step, %o for %o', async (figure, typed, right, each) => {
  const plant = await openPlant(app, ++company, '货架', [typed])
  const { rt, wages, post, get } = plant
  const no = await plant.dispatch('货架', 100, '裁切')
  await plant.ways.工序报工(10, no, 1)
  // This report names both pieces and hours, so it can be paid either way: 5 pieces, or two hours
  // at ¥12 = 24.
  await post('/proc/report', { rt, step: 1, qty: 5, hours: 2, wo: no, by: WORKER }, 'manager')
  const { steps: was } = (await plant.inside((change) => ROUTINGS.get(change, rt)))!
  const steps = was.map((step) => ({ ...step, ...right }))
  const edit = { code: rt, was: { steps: was }, now: { steps } }
  // Two hours are two hours, whatever the standard says.
  const anew = figure === '标准工时' ? 1 : 2
  expect(await correct(plant, '/route/save', edit, '货架 裁切')).toContain(
    `${anew} 条报工按原来的${figure}计算`,
  )
  const worked = steps[0]!.mode === '计件' ? 5 * each : 24
  // By the piece that is 120 + 60 = 180, and by time 12 + 24 = 36.
  expect(await wages()).toBe(10 * each + worked)
  expect((await get(`/lists/window?list=procLogs`)).rows[0].mode).toBe(steps[0]!.mode)
})

// A rate of 0 on the step lets the wage of the library's operation of the same name count: 10 × 25
// = 250, then 10 × 2.5 = 25.
test('3. the same in the library of operations, where the step names no rate', async () => {
  const plant = await openPlant(app, 8813, '货架', [{ rate: 0 }])
  const priced = { name: '裁切', wage_type: 'piece', unit: '件', wage: 25 }
  const { id } = await plant.post('/routing/save', priced)
  await plant.ways.工序报工(10, await plant.dispatch('货架', 100, '裁切'), 1)
  expect(await plant.wages()).toBe(250)
  const edit = { id, was: { wage: 25 }, now: { wage: 2.5 } }
  await correct(plant, '/routing/save', edit, '标准工序 裁切')
  expect(await plant.wages()).toBe(25)
})

test('4. what a worker asks for, or takes from the line side, costs the order what it had cost', async () => {
  const plant = await openPlant(app, 8812)
  const { inside, post, rt } = plant
  const no = await plant.dispatch('货架', 100, '裁切')
  const cost = async () => (await plant.get(`/prod/wo/cost?no=${no}`)).cost
  // 1,000 kg were bought at ¥5, and the master says ¥8.
  await inside(({ sql }) => sql`update stock_values set cents = 500000 where company = 8812`)
  const inputs = [{ sku: 'M-1', kind: '原料', name: '钢材', qty: 10, unit: 'kg' }]
  const asked = await post('/floor/pick/request', { ...plant.station(1), wo: no, inputs })
  await post('/floor/pick/issue', { no: asked.no })
  // 10 kg at the ¥5 paid. The master's ¥8 would give 80.
  expect(await cost()).toBe(50)
  // The same 50 kg leave one warehouse and enter the other, so the total in stock doesn't change.
  const toLine = [-50, 50].map((qty) => ({ sku: 'M-1', wh: qty < 0 ? 'WH-01' : 'WH-05', qty }))
  await inside((change) => bookStock(change, toLine, { as: 'other', rel: '上线' }))
  await post('/proc/report', { rt, step: 1, qty: 30, wo: no, by: WORKER }, 'manager')
  // The report adds 100, which is 20 kg at ¥5.
  expect(await cost()).toBe(150)
})

test('5. a claim of ¥500 for ¥50 has used ¥50 of its budget once its voucher says so', async () => {
  const [dept, item] = ['市场部', '样品费']
  await post('/dept/save', { name: dept })
  await post('/expense/item/add', { name: item, budget: 0 })
  await post('/expense/budget/add', { dept, item, amt: 1000 })
  const { no } = await post('/expense/claim', { dept, item, amt: 500, memo: '样品' }, 'manager')
  await post('/expense/claim/decide', { no, act: 'pass' })
  const { id, items } = (await get(`/fin/voucher/list?period=${month}`)).list[0]
  const was = items.map(({ subject_code: code, debit, credit }: any) => ({ code, debit, credit }))
  // Both sides are divided alike, so the voucher still balances.
  const now = was.map(({ code, debit, credit }: any) => ({ code, debit: debit / 10, credit: credit / 10 }))
  await post('/fin/voucher', { id, was: { items: was }, now: { items: now } })
  expect((await get('/expense/book')).budgets).toMatchObject([{ item, used: 50 }])
})

test.each([
  ['of one of two products', [200, 30]],
  ['that can be that of either', [20, 40]],
])('6. the price %s, of an order that was closed early', async (name, typed) => {
  const party = await books.customer(name)
  const goods = [await books.stocked(`高凳${name}`, 50), await books.stocked(`矮桌${name}`, 50)]
  const items = goods.map((product_code, at) => {
    return { product_code, product_name: '', unit: '张', qty: 50, price: typed[at]! }
  })
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  for (const sku of goods) {
    const sent = { sku, whId: 'WH-02', loc: '', qtyN: 30, qty: '30 张', amount: 0, carrier: '', st: '已发货' }
    await post('/sales/shipment/save', { party, order, ...sent })
  }
  await post('/so/deliver', { order_id, close: true, confirmed: true })
  const { id, amount } = (await get('/ar/list')).list.find((bill: any) => bill.order_no === order)
  expect(amount).toBe(30 * (typed[0]! + typed[1]!))
  // From 1800 to 1500 is ¥10 less on 30 pieces, which fits 20 → 10 as well as 40 → 30, so the
  // answers must point to the second line. From 6900 to 1500 is ¥180 less, which only the line at
  // ¥200 can bear.
  const wrong = typed[0] === 20 ? 2 : 1
  const twins = { [`price ${order} 1`]: wrong === 1 ? 'same' : 'other', [`price ${order} 2`]: 'same' }
  await post('/ar/save', { id, was: { amount }, now: { amount: 1500 }, twins })
  const { order: own, items: lines } = await get(`/so/detail?id=${order_id}`)
  // Order and lines count the 30 delivered of each, not the 50 ordered: 30 × 20 + 30 × 30 = 1500.
  expect([own.amount, ...lines.map((line: any) => [line.price, line.amount])]).toEqual([
    1500,
    [20, 600],
    [30, 900],
  ])
})

test.each([
  ['was left as proposed', 20, 820, 20],
  ['has told that of the material', 0, 880, 22],
])(
  '7. a purchase at ¥20 for ¥22, whose price %s: nobody is asked about other goods',
  async (_, price, ...ends) => {
    const own = await openBooks(app, ++company)
    const { sku } = await own.post('/mat/save', material({ name: '木料', price }))
    await own.post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 30 })
    await own.buy(await own.supplier('北林木业'), sku, 10, 20, 'WH-01')
    const { iid } = (await own.inside((change) => PURCHASES.all(change)))[0]!
    // The empty `twins` answers nothing, so any question would be a refusal and fail the test.
    await own.post('/pur/order/price', { iid, was: { price: 20 }, now: { price: 22 }, twins: {} })
    const { cents } = await own.inside((change) => valueOf(change, sku))
    // With its own price of ¥20 the older stock keeps it: 30 × 20 + 10 × 22 = 820. Without one,
    // the material follows the purchase, stock and master alike: 40 × 22 = 880.
    expect([cents / 100, (await own.inside((change) => MATERIALS.get(change, sku)))!.price]).toEqual(ends)
  },
)
