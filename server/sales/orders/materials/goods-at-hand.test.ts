/** Goods that were there before their recipe: a factory has entered and counted them, and pastes the recipe under a code of its own. */
import { expect, test } from 'vitest'
import { offersFrom } from '../../../../api/sales/orders/goods'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { material } from '../../../testing/materials'

const app = await shareTestApp()
/**
 * Each `openCompany` call takes the next number, 7751 first, so the tests share one app without
 * meeting each other's stock, orders or recipes.
 */
let companies = 7750

/**
 * Two codes stand for the same cable: the stock lies under the one that `/mat/save` gave it, while
 * the recipe of 0.5 kg of copper per metre hangs on LS-01. The name 电缆 joins them, so it has to be
 * the same in the material, the recipe and the order lines.
 */
async function openCableWorks(there: number) {
  const { post, get } = await openCompany(app, ++companies)
  const { sku: cable } = await post('/mat/save', material({ name: '电缆', unit: '米' }))
  const { sku: copper } = await post('/mat/save', material({ name: '铜丝', unit: 'kg', price: 70 }))
  const papers = { kind: '入库', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...papers, sku: cable, wh: 'WH-02', qty: there })
  const recipe = { product_code: 'LS-01', product_name: '电缆', sku: copper, mat_name: '', loss_pct: 0 }
  await post('/cost/bom/save', { ...recipe, qty: 0.5 })
  async function order(qty: number, product_code: string, unit = '') {
    const items = [{ product_code, product_name: '电缆', unit, qty, price: 50 }]
    const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
    const { id } = await post('/so/save', { ...head, items })
    const detail = () => get(`/so/detail?id=${id}`)
    const offers = async () => offersFrom(await detail()).map((offer) => offer.qty)
    const isStocked = async () =>
      (await get('/so/list')).list.find((listed: { id: number }) => listed.id === id).stocked
    return { id, detail, offers, isStocked }
  }
  /** What the orders need of the copper, and what is to be bought of it. */
  async function toBuy() {
    const { rows } = await post('/mrp/from-so')
    return rows.map((row: Record<'gross_qty' | 'suggest_qty', number>) => [row.gross_qty, row.suggest_qty])
  }
  return { post, get, order, toBuy, cable }
}

test.each(['', 'LS-01', 'its own'])(
  'an order by the code "%s" gets what lies there, and the rest is made by the recipe',
  async (typed) => {
    const { post, order, toBuy, cable } = await openCableWorks(10_000)
    const code = typed === 'its own' ? cable : typed
    const first = await order(8000, code)
    expect(await first.offers()).toEqual([8000])
    expect(await toBuy()).toEqual([])
    // Each metre is there once.
    const second = await order(5, code, '千米')
    // 5 千米 are 5000 m, of which the first order has left 10,000 − 8000 = 2000. The other 3000 m
    // take 0.5 kg each, hence 1500 kg, all to be bought as no copper is in stock.
    expect(await toBuy()).toEqual([[1500, 1500]])
    expect([await first.isStocked(), await second.isStocked()]).toEqual([true, true])
    const third = await order(1, code)
    expect(await third.isStocked()).toBe(false)
    // Closing the third order takes its demand out again, which would otherwise add to the copper
    // counted below.
    await post('/so/deliver', { order_id: third.id, close: true, confirmed: true })
    // Whoever has it made all the same needs the material for it.
    await post('/so/to-wo', { order_id: second.id })
    expect((await second.detail()).wos).toMatchObject([{ qty: 5 }])
    // The work order covers the whole line, so the 2000 m no longer lessen it: 5000 × 0.5 = 2500
    // kg.
    expect(await toBuy()).toEqual([[2500, 2500]])
  },
)

test('what was made for the own stores is there for any customer, also by weight once that is known', async () => {
  const { post, get } = await openCompany(app, ++companies)
  async function order(qty: number, unit: string, own?: true) {
    const items = [{ product_code: '', product_name: '外墙漆', unit, qty, price: 300 }]
    const head = { customer_id: 0, customer_name: own ? '' : '远山', own, order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items })
  }
  const { id: order_id } = await order(40, '桶', true)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 40, bad_qty: 0 })
  await order(10, '桶')
  // Without a weight per barrel, kg can't be set against 桶. The answer is a question and no order
  // is stored, so the list below has three entries, not four.
  expect(await order(500, 'kg')).toMatchObject({
    question: expect.stringContaining('在原料档案里填写每桶的重量后'),
  })
  await post('/mat/save', material({ name: '外墙漆', unit: '桶', kg: 20 }))
  await order(500, 'kg')
  const { list } = await get('/so/list')
  // 500 kg at 20 kg each are 25 barrels, and with the 10 before them 35 of the 40 are taken. The
  // latest order comes first, so `false` belongs to the own order that made the barrels.
  expect(list.map(({ stocked }: { stocked: boolean }) => stocked)).toEqual([true, true, false])
  expect(await post('/mrp/from-so')).toMatchObject({ rows: [], miss: [] })
})
