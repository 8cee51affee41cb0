/** What a factory makes itself, and uses in other products. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { material } from '../../../testing/materials'
import { stockShelf } from '../../../testing/shelf'
import { PRODUCT_BILLS } from './product-bills'

const app = await shareTestApp()

async function openFactory(company: number) {
  const { inside, post, get } = await openCompany(app, company)
  const make = async (name: string, unit: string, price = 0) =>
    (await post('/mat/save', material({ name, unit, price }))).sku as string
  const [chip, resistor, shell] = [
    await make('芯片', '个', 2),
    await make('电阻', '个', 0.01),
    await make('外壳', '个', 4),
  ]
  const [board, module] = [await make('主板', '片'), await make('模块', '个')]
  const bills = {
    [board]: { [chip]: 1, [resistor]: 10 },
    [module]: { [board]: 1, [resistor]: 2 },
    DEV: { [module]: 2, [board]: 1, [shell]: 1 },
  }
  const bill = (product_code: string, sku: string, qty: number) =>
    post('/cost/bom/save', { product_code, product_name: product_code, sku, mat_name: '', qty, loss_pct: 0 })
  for (const [code, parts] of Object.entries(bills))
    for (const [sku, qty] of Object.entries(parts)) await bill(code, sku, qty)
  const order = async (product_code: string, qty: number, unit: string, customer_name = '海科电气') => {
    const items = [{ product_code, product_name: '', unit, qty, price: 50 }]
    const head = { customer_id: 0, customer_name, order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items, confirmed: true })
  }
  const put = (sku: string, qty: number) =>
    inside((change) => stockShelf(change, [{ sku, wh: 'WH-01', qty }]))
  /** What is to be bought, by name. */
  async function toBuy() {
    const { rows } = await post('/mrp/from-so')
    const short = (rows as { mat_name: string; suggest_qty: number }[]).filter((row) => row.suggest_qty)
    return Object.fromEntries(short.map((row) => [row.mat_name, row.suggest_qty]))
  }
  return { inside, post, get, bill, order, put, toBuy, chip, resistor, shell, board, module }
}

test('the plan buys the parts of what is made, to any depth, and counts each stock once', async () => {
  const { order, put, toBuy, bill, chip, board, module } = await openFactory(731)
  await order('DEV', 2, '箱(5台)')
  expect(await toBuy()).toEqual({ 芯片: 30, 电阻: 340, 外壳: 10 })
  await put(board, 12)
  await put(chip, 3)
  expect(await toBuy()).toEqual({ 芯片: 15, 电阻: 220, 外壳: 10 })
  // A customer's boards are made in addition, and the factory's own ones are those that it lacks.
  await order(board, 5, '片')
  expect(await toBuy()).toEqual({ 芯片: 20, 电阻: 270, 外壳: 10 })
  await order(board, 18, '片', '第731厂')
  expect(await toBuy()).toEqual({ 芯片: 20, 电阻: 270, 外壳: 10 })

  await expect(bill(board, module, 1)).rejects.toThrow('本身要用到该产品')
  await expect(bill(board, board, 1)).rejects.toThrow('本身要用到该产品')
})

test('boards that a work order has made are those that the devices take, at what their parts have cost', async () => {
  const { post, get, order, put, toBuy, chip, resistor, shell, board } = await openFactory(732)
  await post('/cost/bom/save', {
    product_code: 'TV',
    product_name: '电视',
    sku: board,
    mat_name: '',
    qty: 1,
    loss_pct: 0,
  })
  const [sets, boards] = [await order('TV', 100, '台'), await order(board, 100, '片', '第732厂')]
  for (const [sku, qty] of [
    [chip, 100],
    [resistor, 1000],
    [shell, 1],
  ] as const)
    await put(sku, qty)
  const make = async (order_no: string, unit: string) => {
    const work = { order: order_no, qty: 100, unit, machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', work)
    await post('/bom/pick', { no })
    await post('/prod/wo/report', { no, qty: 100 })
    return post('/prod/wo/receive', { no, qty: 100, wh: 'WH-02', loc: '', quality: '合格' })
  }
  expect(await make(boards.order_no, '片')).toMatchObject({ sku: board })
  await post('/so/deliver', { order_id: boards.id, close: true, goods: [0], confirmed: true })
  expect(await toBuy()).toEqual({})
  await make(sets.order_no, '台')
  const { rows } = await get('/prod/wo/margins')
  expect(rows).toMatchObject([
    { prod: '电视', material: 210 },
    { prod: '主板', material: 0 },
  ])
})

test('a plan buys what somebody buys who makes one piece after the other', async () => {
  const { inside, post } = await openCompany(app, 733)
  const random = (most: number) => Math.floor(Math.random() * most)
  for (let run = 0; run < 20; run++) {
    const codes = Array.from({ length: 9 }, (_, at) => `${run}-${at}`)
    // Each is made of some that come after it; the last four are bought.
    const parts = codes.map((_, at) =>
      at < 5
        ? codes.flatMap((sku, other) => (other > at && !random(3) ? { sku, qty: 1 + random(3) } : []))
        : [],
    )
    const held = new Map(codes.map((sku) => [sku, random(2) * random(40)]))
    await inside(async (change) => {
      for (const [at, own] of parts.entries())
        for (const part of own) {
          const id = await PRODUCT_BILLS.newKey(change, Number)
          const product = { product_code: codes[at]!, product_name: '' }
          await PRODUCT_BILLS.put(change, { id, ...product, ...part, mat_name: '', loss_pct: 0 })
        }
      for (const [sku, qty] of held)
        await stockShelf(change, [{ sku, wh: 'WH-01', qty, fresh: { name: sku, unit: '个' } }])
    })
    const items = codes
      .slice(0, 2)
      .map((product_code) => ({ product_code, qty: 1 + random(9), due_date: null }))
    const bought = new Map<string, number>()
    function take(sku: string) {
      const left = held.get(sku)!
      const own = parts[codes.indexOf(sku)]!
      if (left) held.set(sku, left - 1)
      else if (own.length) makeOne(own)
      else bought.set(sku, (bought.get(sku) ?? 0) + 1)
    }
    function makeOne(own: readonly { sku: string; qty: number }[]) {
      for (const { sku, qty } of own) for (let count = 0; count < qty; count++) take(sku)
    }
    for (const { product_code, qty } of items)
      for (let count = 0; count < qty; count++) makeOne(parts[codes.indexOf(product_code)]!)
    const { rows } = await post('/mrp/calc', { items, include_safe: false })
    const short = (rows as { sku: string; suggest_qty: number }[]).filter((row) => row.suggest_qty)
    expect(new Map(short.map((row) => [row.sku, row.suggest_qty]))).toEqual(bought)
  }
})
