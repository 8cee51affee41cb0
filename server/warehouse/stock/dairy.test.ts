/*
 * Plays whole stories of perishable goods through the endpoints, from purchase or production to
 * sale, return and disposal, and checks after each step which batches are left and how many days
 * they have. Each test opens a company under a number of its own, so their stocks don't mix. Dates
 * are given as days from today, and where time has to pass, a test moves the clock on after its
 * goods are booked. Steps build on one another within a test: many take the newest document or the
 * first row of a list, so an entry put in between would change what they get.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { DAY, dayText } from '../../../api/times'
import type { Batch } from '../../../api/warehouse/batches'
import { OUTSIDE } from '../../../api/warehouse/wanted'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore, newSupplier } from '../../testing/materials'
import { stockAt } from './rows'

const app = await shareTestApp()
// Runs also after a test that failed. Otherwise the next one would count its days from a date that
// lies days or weeks ahead.
afterEach(() => void vi.useRealTimers())

test('a dairy with lots of all ages uses each by its date through ten orders, and stock, books and bills agree', async () => {
  const { post, get, inside } = await openCompany(app, 7150)
  const { id: supplier_id } = await post('/pur/vendor/save', newSupplier({ name: '青山牧场' }))
  const { id: cold } = await post('/wms/warehouse/save', newStore('冷库', '冷库'))
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: '升', price: 0 }))

  /** What is left of each lot, in the order in which the dairy has to use them. */
  const book = [
    { batch_no: '后天', days: 2, qty: 60, wh: 'WH-01' },
    { batch_no: '下周', days: 6, qty: 40, wh: cold },
    { batch_no: '月底', days: 12, qty: 100, wh: 'WH-01' },
    { batch_no: '昨天', days: -1, qty: 10, wh: 'WH-01' },
  ]
  // They come in another order than their dates.
  for (const { batch_no, days, qty, wh } of book.toReversed()) {
    // Each lot is bought, received and only then given its number and date, so that the batch
    // finds its goods already in the store. `toReversed` makes a copy, and the book itself stays
    // in the order of use. In all, 210 litres cost ¥1,050.
    const order = { supplier_id, expect_date: dayText(), wh, items: [{ sku, qty, price: 5 }] }
    const { id } = await post('/pur/order/save', order)
    const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
    await post('/pur/receipt/create', { iid, total: qty, good: qty, why: '—', wh, loc: '' })
    await post('/inv/batch/in', { sku, qty, batch_no, exp_date: dayText(days) })
  }
  // Adds up the rows of a lot first, since a transfer can spread one over two stores. Lots that
  // the book has at 0 are left out, as used up ones must not be listed any more. Comparing objects
  // makes the order of the rows irrelevant.
  async function expectAsInBook() {
    const left = new Map<string, number>()
    for (const { batch_no, qty } of (await get('/inv/batch')).list as Batch[])
      left.set(batch_no, (left.get(batch_no) ?? 0) + qty)
    expect(Object.fromEntries(left)).toEqual(
      Object.fromEntries(book.flatMap(({ batch_no, qty }) => (qty ? [[batch_no, qty]] : []))),
    )
  }
  // A part of what has to be used first is put into the cold store. It arrives in two loads, and a second transfer was a mistake.
  const held = (wh: string) => inside(async (change) => (await stockAt(change, sku, wh))?.qty)
  // WH-01 starts with 60 + 100 + 10 = 170 litres and the cold store with 40. Sending 40 leaves
  // 130, and the first load of 25 makes 65.
  const move = { sku, fromWh: 'WH-01', toWh: cold, toLoc: '', note: '' }
  const { no } = await post('/wms/move/send', { ...move, qty: 40 })
  await post('/wms/move/receive', { no, qty: 25 })
  expect([await held('WH-01'), await held(cold)]).toEqual([130, 65])
  await expect(post('/wms/move/receive', { no, qty: 16 })).rejects.toThrow('在途只有 15')
  // Without a quantity, all that is still on its way arrives: 15 litres, which makes 80.
  await post('/wms/move/receive', { no })
  const { no: mistake } = await post('/wms/move/send', { ...move, qty: 5 })
  await post('/wms/move/receive', { no: mistake, back: true })
  expect([await held('WH-01'), await held(cold)]).toEqual([130, 80])
  await expectAsInBook()

  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '晨光超市' })
  const bill = { product_code: '', product_name: '酸奶', mat_name: '', loss_pct: 0 }
  // The bill has the product's code, while the orders below give only its name. They must still
  // find it, or no milk would be used.
  await post('/cost/bom/save', { ...bill, product_code: 'SN', sku, qty: 0.2 })
  for (let turn = 0; turn < 10; turn++) {
    // The orders rise from 50 to 140 cups, 950 in all. At 0.2 litres each that is 190 litres, so
    // 10 of the 200 that haven't expired are left, and no order needs the expired lot.
    const qty = 50 + turn * 10
    const item = { product_code: '', product_name: '酸奶', unit: turn ? '' : '杯', qty, price: 3 }
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id } = await post('/so/save', { ...head, items: [item] })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    let used = qty / 5
    // Repeats by hand what issuing has to do: empty one lot before touching the next. The fifth
    // order, for example, needs 18 litres, of which 8 are the last of the first lot and 10 come
    // from the second.
    for (const lot of book) {
      const part = Math.min(lot.qty, used)
      lot.qty -= part
      used -= part
    }
    await expectAsInBook()
    await post('/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
    expect(await post('/so/deliver', { order_id })).toEqual({ amount: qty * 3 })
    // Each bill is paid in full before the next order, so the first of the list is the one just
    // made. That is why nothing is owed at the end, with a total of 950 × 3 = 2,850.
    const [owed] = (await get('/ar/list')).list
    await post('/ar/receive', { id: owed.id, amount: String(owed.bal), way: '现金', at: dayText() })
  }

  const spoilt = (await get('/lot/list')).find((lot: { no: string }) => lot.no === '昨天')
  expect(await post('/lot/dispose', { id: spoilt.id, way: '报废' })).toEqual({ taken: 10 })
  book[3]!.qty = 0
  await expectAsInBook()
  expect((await get('/ar/list')).sum).toMatchObject({ total: 2850, bal: 0 })
  // 210 litres at ¥5, of which 190 were used and 10 thrown away.
  const causes = [{ what: '报废', amount: -50 }]
  // The books have 1,050 − 950 = 100, while the 10 litres left are worth 50. The gap is the milk
  // that was scrapped, and it has to be named as the cause.
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 50, booked: 100, causes })
})

test('what has expired is neither used nor planned with, until somebody releases it', async () => {
  const { post, get } = await openCompany(app, 7151)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: '升', price: 5, min: 90 }))
  const paper = { sku, wh: 'WH-01', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 100 })
  await post('/inv/batch/in', { sku, qty: 20, batch_no: '昨天', exp_date: dayText(-1) })
  // The 20 expired litres don't count as stock, so 80 are set against the minimum of 90. With all
  // 100 there would be no warning.
  expect((await get('/inv/alerts')).low_stock).toMatchObject([{ qty: 80, safe_qty: 90 }])
  const bill = { product_code: 'SN', product_name: '酸奶', mat_name: '', loss_pct: 0 }
  await post('/cost/bom/save', { ...bill, sku, qty: 1 })
  const sell = async (qty: number) => {
    const items = [{ product_code: '', product_name: '酸奶', unit: '杯', qty, price: 8 }]
    const head = { customer_id: 0, customer_name: '晨光', order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items })
  }
  const workFor = async (order_id: number) => {
    await post('/so/to-wo', { order_id })
    return (await get(`/so/detail?id=${order_id}`)).wos[0].id as number
  }
  const lots = async () => (await get('/inv/batch')).list.map(({ batch_no, qty }: Batch) => [batch_no, qty])

  // 80 litres came without a date. They go first, although nobody typed a batch for them.
  await post('/wo/issue', { wo_id: await workFor((await sell(70)).id) })
  expect(await lots()).toEqual([['昨天', 20]])

  const { id } = await sell(15)
  // The 70 litres just issued leave 10 that can be used. The order needs 15 and the minimum is 90,
  // so 15 + 90 − 10 = 95 have to be bought.
  expect((await post('/mrp/from-so')).rows).toMatchObject([{ stock_qty: 10, safe_qty: 90, suggest_qty: 95 }])
  const plan = {
    order: (await sell(15)).order_no,
    qty: 15,
    unit: '杯',
    machine: '',
    team: '',
    plan: '',
    due: '',
  }
  const { no } = await post('/prod/wo/save', plan)
  // There are three ways to take material for work, and each has to refuse 15 litres while only 10
  // can be used. None may take a part before it refuses, as the figures after the release count on
  // all that was there.
  await expect(post('/bom/pick', { no })).rejects.toThrow('鲜奶 缺 5升')
  await expect(post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty: 15, by: '' })).rejects.toThrow(
    '另有 20 升 已过期',
  )
  const wo_id = await workFor(id)
  await expect(post('/wo/issue', { wo_id })).rejects.toThrow('鲜奶 需 15，现有 10（另有 20 已过期')

  const [lot] = await get('/lot/list')
  // The lot is past its date already, so the decision releases it at once and isn't just a plan.
  // All 15 litres then come from it, which leaves 5, although 10 without a batch were there too.
  await post('/lot/dispose', { id: lot.id, way: '优先投产' })
  await post('/wo/issue', { wo_id })
  expect(await lots()).toEqual([['昨天', 5]])
})

test('what was made here gets its shelf life by the number of its batch, and a wrong date its right one', async () => {
  const { post, get } = await openCompany(app, 7153)
  const head = { customer_id: 0, customer_name: '晨光', order_date: '', deliver_date: '' }
  const item = { product_code: 'SN', product_name: '酸奶', unit: '杯', qty: 100, price: 3 }
  const { id: order_id } = await post('/so/save', { ...head, items: [item] })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  // Finishing in two parts makes two batches, neither of which has a date yet.
  for (const good_qty of [60, 40]) await post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
  const lots = async () => (await get('/inv/batch')).list.map((lot: Batch) => [lot.qty, lot.exp_days])
  const [{ batch_no }] = (await get('/inv/batch')).list
  // The answer for this product and batch says that the 60 typed below are those already there.
  // They only get a date, and no goods are added.
  const own = { [`batch SN ${batch_no}`]: 'same' }
  // The first turn sets a date, the second corrects it, and the third repeats it, which must
  // change nothing. The other batch stays without a date throughout.
  for (const days of [300, 3, 3]) {
    await post('/inv/batch/in', { sku: '酸奶', qty: 60, batch_no, exp_date: dayText(days), twins: own })
    expect(await lots()).toEqual([
      [60, days],
      [40, undefined],
    ])
  }
  // More of a lot is more of it, also when it is typed before its goods are booked.
  await post('/inv/batch/in', { sku: 'SN', qty: 60, batch_no, exp_date: dayText(9) })
  expect((await lots()).map(([qty]: [number]) => qty)).toEqual([60, 40, 60])
})

test('what a customer sends back belongs to its batches again, and keeps their dates', async () => {
  const { post, get } = await openCompany(app, 7154)
  const { sku } = await post('/mat/save', material({ name: '酸奶', unit: '杯', price: 3 }))
  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, qty: 100 })
  for (const [qty, days] of [
    [55, 10],
    [45, 20],
  ] as const)
    await post('/inv/batch/in', { sku, qty, exp_date: dayText(days) })
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '晨光超市' })
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 100, qty: '100 杯', amount: 500 }
  const sent = { party, order: '', ...goods, carrier: '', st: '已发货', confirmed: true }
  const { no: order } = await post('/sales/shipment/save', sent)
  const lots = async () => (await get('/inv/batch')).list.map((lot: Batch) => [lot.qty, lot.exp_days])
  expect(await lots()).toEqual([])

  // A return that is undone must leave no trace in the batches, and must not count when the next
  // one is shared out.
  await post('/wms/doc/book', { ...paper, qty: 50, order })
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  expect(await lots()).toEqual([])
  const { id: wh } = await post('/wms/warehouse/save', newStore('隔离仓', '成品'))
  // What comes back is shared among the batches as they were sent, 55 to 45. Of 30 that would be
  // 16.5 and 13.5, and in whole cups it is 17 and 13.
  await post('/wms/doc/book', { ...paper, wh, qty: 30, order })
  expect(await lots()).toEqual([
    [17, 10],
    [13, 20],
  ])
  // Taking the 30 out of that store empties both batches, which shows that they had come back into
  // it and not into the one they were sent from.
  await post('/wms/doc/book', { ...paper, kind: '出库', wh, qty: 30 })
  expect(await lots()).toEqual([])
})

test('bread that was out to be sliced belongs to its batch again, and isn’t sold once that has expired', async () => {
  const { post, get } = await openCompany(app, 7156)
  const item = { product_code: 'BR', product_name: '面包', unit: '个', qty: 50, price: 8 }
  const head = { customer_id: 0, customer_name: '晨光', order_date: '', deliver_date: '' }
  async function make(days: number) {
    const { id: order_id } = await post('/so/save', { ...head, items: [item], confirmed: true })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    const { batch_no } = await post('/wo/finish', { wo_id, good_qty: 50, bad_qty: 0 })
    const twins = { [`batch BR ${batch_no}`]: 'same' }
    await post('/inv/batch/in', { sku: 'BR', qty: 50, batch_no, exp_date: dayText(days), twins })
    return order_id as number
  }
  // Without a comparing function, `sort` goes by the text of each row. That is why 5 stands
  // between 25 and 50 in the lists below.
  const lots = async () =>
    (await get('/inv/batch')).list.map((lot: Batch) => [lot.qty, lot.wh, lot.exp_days]).sort()
  const order_id = await make(2)
  const paper = { sku: 'BR', wh: 'WH-02', loc: '', by: '', rel: '切片' }
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 40, order: OUTSIDE })
  // The number of the sending serves twice: returns refer to it, and the batch has it in place of
  // a store for as long as its goods are out.
  const [{ no: order }] = await get('/wms/sent?sku=BR')
  const back = (qty: number, wh = 'WH-02') =>
    post('/wms/doc/book', { ...paper, kind: '入库', qty, wh, order })
  await back(15)
  // A second, fresher batch now lies in the store, so that the next return could be taken for the
  // wrong one. The 20 that come back must still have 2 days and not 9.
  await make(9)
  const { id: wh } = await post('/wms/warehouse/save', newStore('二号成品仓', '成品'))
  await back(20, wh)
  const before = await lots()
  expect(before).toEqual([
    [20, wh, 2],
    [25, 'WH-02', 2],
    [5, order, 2],
    [50, 'WH-02', 9],
  ])
  // They hadn't come back, or others had.
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  expect(await lots()).toEqual([[25, order, 2], before[1], before[3]])
  await back(20, wh)
  expect(await lots()).toEqual(before)

  // Only the date is faked, so that real timers go on running for whatever waits on them. Three
  // days later the first batch is a day over, and the second has 6 left.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3 * DAY })
  // The order is sent from a store that holds 20, but these have expired. They stay there, and the
  // 20 are taken from the fresh batch in the other store, which falls from 50 to 30.
  await post('/so/deliver', { order_id, wh, goods: [20] })
  expect(await lots()).toEqual([
    [20, wh, -1],
    [25, 'WH-02', -1],
    [30, 'WH-02', 6],
    [5, order, -1],
  ])
  // Here 30 is both what the fresh batch still has and what is left of the order for 50.
  await expect(post('/so/deliver', { order_id, wh, goods: [31] })).rejects.toThrow('只能发 30 个')
})

test('what came back from outside work, and is entered anew, counts on its own day', async () => {
  const { post, postAnew, get } = await openCompany(app, 7157)
  const item = { product_code: 'BR', product_name: '面包', unit: '个', qty: 50, price: 8 }
  const head = { customer_id: 0, customer_name: '晨光', order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', { ...head, items: [item] })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 50, bad_qty: 0 })
  const paper = { sku: 'BR', wh: 'WH-02', loc: '', by: '', rel: '切片' }
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 40, order: OUTSIDE })
  const [{ no: order }] = await get('/wms/sent?sku=BR')
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 40, order })
  // Taken before the clock moves, since the paper entered anew has to bear this day and not the
  // one 40 days later.
  const day = dayText()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 40 * DAY })
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  await postAnew('/wms/doc/book', { ...paper, kind: '入库', qty: 30, order })
  // No other document here has a quantity of 30, so it is enough to find the new one.
  const own = (await get('/wms/docs')).list.find(({ qty }: { qty: number }) => qty === 30)
  expect(own.at.slice(0, 10)).toBe(day)
})

test('a wrong date is put right while other goods have no batch yet, also for what has been sold and comes back', async () => {
  const { post, get } = await openCompany(app, 7155)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: '升', price: 5 }))
  const paper = { kind: '入库', sku, loc: '', rel: '', by: '' }
  const lot = { sku, batch_no: 'L1', exp_date: dayText(3) }
  for (const [wh, qty] of [
    ['WH-02', 50],
    ['WH-01', 10],
  ] as const) {
    // Each part gets its batch before more goods come in, so that the number can only fall to
    // them. The result is one batch in two stores.
    await post('/wms/doc/book', { ...paper, wh, qty })
    await post('/inv/batch/in', { ...lot, qty })
  }
  // These 40 never get a batch. The 10 typed below could be taken for some of them, and only the
  // answer in `twins` says that they are the known lot.
  await post('/wms/doc/book', { ...paper, wh: 'WH-01', qty: 40 })
  const sold = { ...paper, kind: '出库', wh: 'WH-02', qty: 50 }
  await post('/wms/doc/book', sold)
  const lots = async () => (await get('/inv/batch')).list.map((each: Batch) => [each.qty, each.exp_days])
  expect(await lots()).toEqual([[10, 3]])

  const right = { ...lot, qty: 10, exp_date: dayText(9), twins: { [`batch ${sku} L1`]: 'same' } }
  expect(await post('/inv/batch/in', right)).toEqual({ batch_no: 'L1', known: true })
  expect(await lots()).toEqual([[10, 9]])
  // Undoing the sale brings back 50 of the lot. They were gone when the date was corrected, and
  // still have to return with 9 days and not with 3.
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  expect(await lots()).toEqual([
    [50, 9],
    [10, 9],
  ])
  expect((await get('/inv/moves')).list[0].rel).toMatch(/ 撤回$/)
})

test('who keeps the store has to decide on what expires, and a wish to use it first ends with its last day', async () => {
  const { post, get } = await openCompany(app, 7152)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: '升', price: 5, min: 90 }))
  await post('/wms/doc/book', { sku, wh: 'WH-01', loc: '', rel: '', by: '', kind: '入库', qty: 100 })
  for (const days of [3, 300])
    await post('/inv/batch/in', { sku, qty: 50, batch_no: `${days} 天`, exp_date: dayText(days) })
  // Answers undefined when no batch waits for a decision, as the board then has no such group.
  const waiting = async () => {
    const { groups } = await get('/todo/board')
    return groups.find(({ type }: { type: string }) => type === 'lot')?.items
  }
  const [item] = await waiting()
  expect(await waiting()).toEqual([{ id: item.id, no: '3 天', name: '鲜奶', left: 3 }])
  // The batch still has 3 days, so the wish is noted only as a plan. It takes the batch off the
  // board until its last day is over.
  await post('/lot/dispose', { id: item.id, way: '优先投产' })
  expect(await waiting()).toBeUndefined()

  expect((await get('/inv/alerts')).low_stock).toEqual([])

  // Five days on, the batch is two days over and the plan no longer holds. It waits for a decision
  // again, and only the 50 litres of the other batch count as stock.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * DAY })
  expect(await waiting()).toMatchObject([{ no: '3 天', left: -2 }])
  expect((await get('/inv/alerts')).low_stock).toMatchObject([{ qty: 50 }])
  await expect(post('/lot/dispose', { id: item.id, way: '报废', qty: 51 })).rejects.toThrow('最多 50 升')
  // Of some, yoghurt can still be made. The others are thrown away.
  await post('/lot/dispose', { id: item.id, way: '降价使用', qty: 30 })
  expect((await get('/inv/alerts')).low_stock).toMatchObject([{ qty: 80 }])
  expect(await post('/lot/dispose', { id: item.id, way: '报废' })).toEqual({ taken: 20 })
  expect(await waiting()).toBeUndefined()
  // The scrapped batch stays listed with 0 left, as a record of what was decided.
  const lots = (await get('/lot/list')).map(({ way, qty }: any) => [way, qty])
  expect(lots).toEqual([
    ['报废', 0],
    ['降价使用', 30],
    [undefined, 50],
  ])
})
