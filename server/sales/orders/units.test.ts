/** An order in one unit, for goods that are kept in another, from its entry to its bill. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { MATERIALS } from '../../warehouse/masters/materials'
import { stockAt } from '../../warehouse/stock/rows'
import { WEIGHTS } from '../../warehouse/stock/weights'

const app = await shareTestApp()
/**
 * Raised before each use, so every factory is a company of its own and no unit, price or stock
 * carries over from one case to the next.
 */
let companies = 7300

/** The product is kept in that unit, and one of it takes 2 sheets of 100,000,000 at ¥0.01. */
async function openFactory(kept: string, kg = 0) {
  const company = await openCompany(app, ++companies)
  await company.inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M', name: '纸', unit: '张', price: 0.01 }))
    await stockShelf(change, [{ sku: 'M', wh: 'WH-01', qty: 1e8, fresh: { name: '纸', unit: '张' } }])
    // With an empty kept, the product has no stock row, and its unit has to come from elsewhere,
    // such as its first order.
    if (kept) await stockShelf(change, [{ sku: 'G', wh: 'WH-02', qty: 0, fresh: { name: '货', unit: kept } }])
    if (kg) await WEIGHTS.put(change, { sku: 'G', name: '货', kg, desc: '' })
  })
  const bill = { product_code: 'G', product_name: '货', mat_name: '', sku: 'M', qty: 2, loss_pct: 0 }
  await company.post('/cost/bom/save', bill)
  const { post, get, inside } = company
  const contact = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  // The id has a prefix of two characters before its number, as in C-001. Orders want the bare
  // number, hence the slice(2) further down.
  const { id: party } = await post('/bizdata/customer/save', { ...contact, n: '远山' })
  async function sell(qty: number, unit: string) {
    // The price is set so that an order comes to 1000 whatever its quantity: 500 kg cost 2 each,
    // and 2 吨 cost 500 each. The product is given by name alone.
    const items = [{ product_code: '', product_name: '货', unit, qty, price: 1000 / qty }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id, order_no } = await post('/so/save', { ...head, items, confirmed: true })
    const detail = async () => {
      const { order, items } = await get(`/so/detail?id=${id}`)
      return { status: order.status, sent: items[0].delivered_qty }
    }
    return { id, order_no, detail }
  }
  // Sheets drawn so far, as the difference from the 100,000,000 that were stocked.
  const used = async () => 1e8 - (await inside((change) => stockAt(change, 'M', 'WH-01')))!.qty
  return { ...company, party, sell, used }
}

/** An order, what its goods are kept in and weigh, and how many of these it is. */
const ORDERS = [
  [1, '万本', '本', 0, 10_000],
  [1, '万本', '', 0, 10_000],
  [2, '吨', 'kg', 0, 2000],
  [500, 'kg', '吨', 0, 0.5],
  [500, 'KG', '张', 0.5, 1000],
  [3, '令', '令', 0, 3],
  [4, '令', '张', 0, 2000],
  [40, 'pcs', '个', 0, 40],
  [4, '坨', '坨', 0, 4],
  [4, '千米', '千米', 0, 4],
] as const

// The order, its work order and its deliveries count in the unit of the order, while material and
// costs follow pieces, the same quantity in the unit of the stock. So 500 KG of sheets that weigh
// 0.5 kg are 1000 pieces and take 2000 sheets of paper.
test.each(ORDERS)(
  'the chain makes and bills %d %s of what is kept in %s',
  async (qty, unit, kept, kg, pieces) => {
    const { post, get, sell, used } = await openFactory(kept, kg)
    const { id, detail } = await sell(qty, unit)
    expect((await post('/mrp/from-so')).rows).toMatchObject([{ sku: 'M', gross_qty: 2 * pieces }])
    await post('/so/to-wo', { order_id: id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${id}`)).wos
    await post('/wo/issue', { wo_id })
    expect(await used()).toBe(2 * pieces)
    // A half is delivered before the rest is made.
    for (const amount of [500, 500]) {
      // The amount finished is told in the unit of the order: for 1 万本 each half is 0.5, not 5000.
      // Each delivery then bills half of the 1000.
      await post('/wo/finish', { wo_id, good_qty: qty / 2, bad_qty: 0 })
      expect(await post('/so/deliver', { order_id: id })).toMatchObject({ amount })
    }
    expect(await detail()).toEqual({ status: 3, sent: qty })
    const [{ no }] = (await get('/prod/wo/names')).rows
    expect(await get(`/prod/wo/origin?no=${no}`)).toMatchObject({
      workOrder: { done: qty, receipt: { sku: 'G' } },
      picks: [{ items: [{ name: '纸', qty: 2 * pieces, unit: '张' }] }],
    })
    await post('/cost/wo/calc')
    // Its material cost ¥0.02 each.
    expect((await get('/cost/wo/list')).list).toMatchObject([{ qty: pieces, mat_cost: 0.02 * pieces }])
  },
)

// Here the work order is written in the unit of the stock, so it plans, reports and receives
// pieces, and the order has to convert what is sent back into its own unit.
test.each(ORDERS)(
  'production makes %d %s of what is kept in %s, and the desk sends them',
  async (...order) => {
    const [qty, unit, kept, kg, pieces] = order
    const { post, get, party, sell, used } = await openFactory(kept, kg)
    const { id, order_no, detail } = await sell(qty, unit)
    const plan = {
      order: order_no,
      qty: pieces,
      unit: kept || '本',
      machine: '',
      team: '',
      plan: '',
      due: '',
    }
    const { no, price } = await post('/prod/wo/save', plan)
    // The price has been converted to one piece: 2 吨 at 500 become 2000 kg at 0.5. The product may
    // be off by a rounding error, so it is compared loosely.
    expect(price * pieces).toBeCloseTo(1000)
    expect((await get(`/bom/match?no=${no}`)).needs).toMatchObject([{ need: 2 * pieces }])
    await post('/bom/pick', { no })
    expect(await used()).toBe(2 * pieces)
    await post('/prod/wo/report', { no, qty: pieces })
    const { sku } = await post('/prod/wo/receive', { no, qty: pieces, wh: 'WH-02', loc: '', quality: '合格' })
    // Receiving the goods moves the order on to status 2, but nothing counts as sent until a
    // shipment leaves.
    expect(await detail()).toEqual({ status: 2, sent: 0 })

    const goods = { sku, whId: 'WH-02', loc: '', carrier: '', st: '已发货', qtyN: pieces / 4, qty: '一部分' }
    await post('/sales/shipment/save', { ...goods, party, order: order_no, amount: 250 })
    // For 1 万本, the 2500 本 that were shipped show as 0.25 on the order.
    expect(await detail()).toEqual({ status: 2, sent: qty / 4 })
    expect(await post('/so/deliver', { order_id: id })).toMatchObject({ amount: 1000 })
    expect(await detail()).toEqual({ status: 3, sent: qty })
  },
)

test.each([
  ['箱', '瓶'],
  ['坨', '件'],
  ['kg', '张'],
])(
  'an order in %s for what is kept in %s is refused where it is entered, with the unit that fits',
  async (unit, kept) => {
    const { sell } = await openFactory(kept)
    // The message must name the unit that the goods are kept in, so that whoever enters the order
    // knows which one to use.
    await expect(sell(10, unit)).rejects.toThrow(`按「${kept}」计量`)
  },
)

test.each(['桶', ''])(
  'what is kept in "%s" is ordered by weight, once somebody has entered that as its order has told them',
  async (kept) => {
    const { post, sell } = await openFactory(kept)
    // When kept is empty, this order is what settles that the goods are counted in 桶.
    await sell(10, '桶')
    await expect(sell(500, 'kg')).rejects.toThrow('在原料档案里填写每桶的重量后，就能按重量登记')
    // That is no second article of the same name.
    const entered = material({ name: '货', unit: '桶', kg: 20 })
    expect(await post('/mat/save', entered)).toEqual({ sku: 'G' })
    await sell(500, 'kg')
    // At 20 kg each, 500 kg are 25 桶. With the 10 of the first order that makes 35, and 70 sheets
    // in one row of the plan.
    expect((await post('/mrp/from-so')).rows).toMatchObject([{ gross_qty: 2 * (10 + 25) }])
  },
)

test('a product that was ordered in boxes isn’t ordered in bottles before it is stocked, and its unit is asked for once', async () => {
  const { sell, get } = await openFactory('')
  await expect(sell(10, '')).rejects.toThrow('请填写单位')
  await sell(10, '箱')
  await expect(sell(10, '瓶')).rejects.toThrow('按「箱」计量')
  // An empty unit was refused before the first order. Now it is filled in from the order in 箱,
  // which is still open.
  const { id } = await sell(20, '')
  expect((await get(`/so/detail?id=${id}`)).items).toMatchObject([{ unit: '箱', product_code: 'G' }])
})

test('a unit that was mistyped once binds no order after it was closed', async () => {
  const { post, sell } = await openFactory('')
  const { id } = await sell(10, '箱')
  await expect(sell(10, '组')).rejects.toThrow('按「箱」计量')
  // Closed without any delivery. While the order was open, its unit ruled out 组; once it is
  // closed, the same entry goes through.
  await post('/so/deliver', { order_id: id, close: true, confirmed: true })
  expect((await sell(10, '组')).id).toBeGreaterThan(id)
})

test('the first order in boxes buys and takes material for the jars in them, and cartons are handed out whole', async () => {
  const { post, get, party, inside } = await openFactory('')
  for (const [sku, name] of [
    ['PP', '玻璃瓶'],
    ['ZX', '纸箱'],
  ] as const)
    await inside((change) =>
      stockShelf(change, [{ sku, wh: 'WH-01', qty: 500, fresh: { name, unit: '个' } }]),
    )
  const bill = { product_code: 'GJ', product_name: '果酱', mat_name: '', loss_pct: 0 }
  await post('/cost/bom/save', { ...bill, sku: 'PP', qty: 1 })
  // This is 1/24 rounded to six places, one carton for 24 jars, and the source of the small excess
  // in the needs below.
  await post('/cost/bom/save', { ...bill, sku: 'ZX', qty: 0.041667 })
  const order = (unit: string) => {
    const items = [{ product_code: 'GJ', product_name: '果酱', unit, qty: 2, price: 100 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items })
  }
  // A bare 箱 doesn't tell how many jars it holds, so the reply is a question with an example
  // instead of an order.
  expect((await order('箱')).question).toContain('如「箱(24瓶)」')
  const { id: order_id } = await order('箱(24瓶)')
  const needs = (await post('/mrp/from-so')).rows.map(({ gross_qty }: { gross_qty: number }) => gross_qty)
  // Two boxes of 24 are 48 jars, and 48 × 0.041667 = 2.000016 cartons.
  expect(needs).toEqual([48, 2.000016])
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  const { mats } = await get(`/wo/detail?id=${wo_id}`)
  // The tiny excess must not cost a third carton: 2 are handed out, although the plan keeps the
  // exact figure.
  expect(mats.map(({ issued_qty }: { issued_qty: number }) => issued_qty)).toEqual([48, 2])
})
