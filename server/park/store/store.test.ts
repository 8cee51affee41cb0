/*
 * Plays purchases, stock bookings and monthly costs through the endpoints of one shared test app
 * and compares the figures they answer. Several lines in one booking, and the takings of a sale,
 * are written directly inside a database change instead. The tests share a company and its stock,
 * so each keeps to item names of its own. Only the sample data goes to another company, since this
 * one has costs by then.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { lowerTakings, setTakings } from './costs'
import { bookStoreStock, type StoreLine } from './stock'

const app = await shareTestApp()
const token = app.manager
const session = { company: COMPANY }
const post = (path: string, body = {}) => app.call(`POST /store/${path}`, { token, body })
/**
 * The `!` hides that an unknown name gives undefined, which the test of the mistyped purchase
 * expects.
 */
const itemOf = async (name: string) =>
  (await app.call('GET /store/stock/list', { token })).data!.list.find((each) => each.name === name)!
/**
 * All lines run in one database change, so a refused line also undoes those before it.
 */
const book = (...lines: StoreLine[]) =>
  app.database.change(({ sql }) => bookStoreStock({ sql, session }, lines))

/** Records a purchase and answers its id. */
async function buy(item: string, qty: number, price: number, more = {}) {
  await post('cost/purchase/save', {
    item,
    qty,
    unit: '斤',
    price,
    amount: qty * price,
    pdate: '2025-01-15',
    supplier: '',
    ...more,
  })
  // Relies on the newest purchase coming first. With another `pdate` this answers a January
  // purchase all the same, so the flour test ignores it.
  return (await app.call('GET /store/cost/purchases?month=2025-01', { token })).data!.list[0]!.id
}

test('a purchase stocks in, and its deletion takes back the quantity and the price', async () => {
  const first = await buy('五花肉', 10, 10)
  // The spaces are trimmed, so both purchases share one item, at a cost of (10 × 10 + 10 × 1000) /
  // 20 = 505.
  const mistyped = await buy(' 五花肉 ', 10, 1000)
  const { id } = await itemOf('五花肉')
  await post('stock/out', { id, qty: 4, note: '' })
  expect(await itemOf('五花肉')).toMatchObject({ qty: 16, cost: 505 })

  expect((await post('cost/purchase/del', { id: mistyped })).data).toEqual({ short: 0 })
  expect((await post('cost/purchase/del', { id: mistyped })).ok).toBe(false)
  expect(await itemOf('五花肉')).toMatchObject({ qty: 6, cost: 10 })
  // Only 6 of the 10 are left after the 4 that went out, so 4 are reported short.
  expect((await post('cost/purchase/del', { id: first })).data).toEqual({ short: 4 })
  const { list } = (await app.call(`GET /store/stock/logs?id=${id}`, { token })).data!
  expect(list.map(({ ltype, qty, after_qty }) => `${ltype} ${qty} ${after_qty}`)).toEqual([
    'out -6 0',
    'out -10 6',
    'out -4 16',
    'in 10 20',
    'in 10 10',
  ])
})

test('a mistyped purchase takes the item along that it has made', async () => {
  const item = { name: '牛腩', unit: '斤', warn_qty: 0 }
  await post('stock/save', item)
  // 牛男 was made by its purchase and goes with it. 牛腩 was saved before its purchase, so its id is
  // the lower one and it stays.
  const ids = [await buy('牛男', 3, 40), await buy('牛腩', 3, 40)]
  for (const id of ids) await post('cost/purchase/del', { id })
  expect([await itemOf('牛男'), await itemOf('牛腩')]).toEqual([
    undefined,
    expect.objectContaining({ qty: 0 }),
  ])
})

test('small quantities stay exact, and lines are booked together or not at all', async () => {
  await post('stock/in', { name: '茶叶', unit: '斤', qty: 1.05, price: 80, note: '' })
  const { id } = await itemOf('茶叶')
  const cups = (count: number): StoreLine => ({ id, qty: -0.035 * count, note: '订单' })
  // 20 cups take 0.7 of the 1.05 and leave 0.35, too little for the 0.385 of 11 more. The next
  // line can book 10 × 0.105 = 1.05 only if the 0.7 came back.
  await expect(book(cups(20), cups(11))).rejects.toThrow('库存不足：茶叶 仅 0.35斤')
  expect(await book(...Array.from({ length: 10 }, () => cups(3)))).toEqual(Array(10).fill(-0.105))
  expect(await book({ ...cups(1), short: 'takeAll' })).toEqual([0])
  expect(await itemOf('茶叶')).toMatchObject({ qty: 0, cost: 80 })
})

test('a count answers its difference, and an item at its level is warned', async () => {
  const item = { name: '可乐', unit: '瓶', warn_qty: 5 }
  await post('stock/save', item)
  expect((await post('stock/save', item)).msg).toBe('该品类已存在：可乐')
  const { id } = await itemOf('可乐')
  // `warnCount` covers the whole stock. 牛腩 and 茶叶 lie at 0 with a warning level of 0 by now, and
  // must not be counted.
  const count = async (qty: number) => [
    (await post('stock/check', { id, qty, note: '' })).data.diff,
    (await app.call('GET /store/stock/list', { token })).data!.warnCount,
  ]
  expect([await count(5.001), await count(5), await count(5), await count(0)]).toEqual([
    [5.001, 0],
    [-0.001, 1],
    [0, 1],
    [-5, 1],
  ])
  for (const path of ['stock/in', 'stock/out', 'stock/check']) {
    expect((await post(path, { id, ...item, qty: -1, price: 0, note: '' })).status).toBe(400)
  }
})

test('what is bought by the 斤 and kept in kilograms is one stock', async () => {
  await post('stock/save', { name: '牛骨', unit: 'kg', warn_qty: 0 })
  const bought = await buy('牛骨', 10, 14)
  expect(await itemOf('牛骨')).toMatchObject({ unit: 'kg', qty: 5, cost: 28 })
  await post('cost/purchase/del', { id: bought })
  expect(await itemOf('牛骨')).toMatchObject({ qty: 0 })
})

test('only purchases without an item make new ones', async () => {
  await buy('调料', 0, 0, { amount: 30 })
  await buy('调料', 0, 0, { amount: 20 })
  expect((await post('stock/frompurchase')).data).toEqual({ created: 1 })
  expect((await post('stock/frompurchase')).data).toEqual({ created: 0 })
})

test("a month's costs stand against its takings", async () => {
  const day = dayText(-40)
  const month = day.slice(0, 7)
  // 2.5 × 3.333 is 8.33, and the rent is 1000.1 − 50 = 950.1, together 958.43.
  await buy('面粉', 2.5, 3.333, { pdate: day })
  for (const amount of [1000.1, -50])
    await post('cost/expense/save', { category: 'rent', amount, note: '', ymonth: month })
  expect(
    (await post('cost/expense/save', { category: 'rent', amount: 0, note: '', ymonth: month })).msg,
  ).toBe('请填写金额')
  await app.database.change(async ({ sql }) => {
    // A counts once although it is set twice, and C is withdrawn below, which leaves 800 from two
    // sales and 958.43 / 2 = 479.22 for each.
    for (const sale of ['A', 'A', 'B', 'C']) await setTakings({ sql, session }, sale, { day, amount: 400 })
    await setTakings({ sql, session }, 'C')
    // What comes back for an earlier month's order is no order less.
    await setTakings({ sql, session }, 'order 1', { amount: 300 })
    await setTakings({ sql, session }, 'order 2', { day, amount: 0 })
    await lowerTakings({ sql, session }, 'order 2', 100)
  })
  const now = (await app.call('GET /store/cost/overview', { token })).data!
  // The 100 given back lower this month's 300 to 200, but one order still bears the whole cost.
  expect([now.revenue, now.unitCost]).toEqual([200, now.total])
  expect((await app.call(`GET /store/cost/overview?month=${month}`, { token })).data).toEqual({
    total: 958.43,
    revenue: 800,
    gross: -158.43,
    grossRate: -19.8,
    unitCost: 479.22,
    byCat: { purchase: 8.33, rent: 950.1 },
  })
  const { list } = (await app.call('GET /store/cost/trend', { token })).data!
  expect(new Set(list.map(({ month }) => month)).size).toBe(6)
  expect(list.at(-1)!.month).toBe(dayText().slice(0, 7))
  expect(list).toContainEqual({ month, cost: 958.43, revenue: 800, gross: -158.43 })
})

test('sample data is made only in a company without costs', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  const demo = async () => (await app.call('POST /store/cost/demo', { token })).data!.skipped
  expect([await demo(), await demo()]).toEqual([false, true])
  for (const key of [
    'GET /store/cost/purchases',
    'GET /store/cost/expenses',
    'GET /store/stock/list',
  ] as const) {
    expect((await app.call(key, { token })).data!.list).toHaveLength(6)
  }
})
