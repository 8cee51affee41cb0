/*
 * Runs a whole company through the app's endpoints, from purchase to delivery, and checks that
 * goods drawn from two separate stores never mix. Materials are bought into both raw stores, then
 * ten orders are made in the two works by turns, while a local tally is kept of what each store
 * should hold. Stock, receivables and stock value are compared with figures worked out by hand, so
 * every step depends on those before it.
 */
import { expect, test } from 'vitest'
import { round } from '../../../api/money'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore, newSupplier } from '../../testing/materials'

const app = await shareTestApp()

test('a factory with two works makes ten orders, each from one works’ store, and stock, books and bills agree', async () => {
  const { post, get } = await openCompany(app, 7160)
  const { id: secondRaw } = await post('/wms/warehouse/save', newStore('二厂原料仓', '原料'))
  const { id: secondGoods } = await post('/wms/warehouse/save', newStore('二厂成品仓', '成品'))
  const works = [
    { raw: 'WH-01', goods: 'WH-02' },
    { raw: secondRaw as string, goods: secondGoods as string },
  ]
  const { sku: sheet } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 100 }))
  const { sku: bolt } = await post('/mat/save', material({ name: '螺栓', unit: '个', price: 0.5 }))
  const bill = { product_code: 'GZ', product_name: '柜子', mat_name: '', loss_pct: 0 }
  // One cabinet takes 1 sheet and 8 bolts, so an order of ten uses 10 and 80.
  await post('/cost/bom/save', { ...bill, sku: sheet, qty: 1 })
  await post('/cost/bom/save', { ...bill, sku: bolt, qty: 8 })
  const { id: supplier_id } = await post('/pur/vendor/save', newSupplier({ name: '宝山' }))

  /** What each store holds of each material. The first works has too few bolts for a whole order at the end. */
  const book: Record<string, number> = {}
  const buy = async (sku: string, wh: string, qty: number, price: number) => {
    const order = { supplier_id, expect_date: dayText(), wh, items: [{ sku, qty, price }] }
    const { id } = await post('/pur/order/save', order)
    const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
    await post('/pur/receipt/create', { iid, total: qty, good: qty, why: '—', wh, loc: '' })
    // This sets the tally and doesn't add to it, so each material may be bought only once per
    // store.
    book[`${sku} ${wh}`] = qty
  }
  // Five orders per works use 50 sheets and 400 bolts, which leaves 10 sheets in each store, and 5
  // bolts in the first but 500 in the second.
  for (const { raw } of works) {
    await buy(sheet, raw, 60, 100)
    await buy(bolt, raw, raw === 'WH-01' ? 405 : 900, 0.5)
  }

  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山' })
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const sell = async () => {
    // The code is empty, so the name has to match that of the bill of materials.
    const item = { product_code: '', product_name: '柜子', unit: '个', qty: 10, price: 300 }
    return post('/so/save', { ...head, items: [item] })
  }
  const ofChain = async (order_id: number) => {
    await post('/so/to-wo', { order_id })
    return (await get(`/so/detail?id=${order_id}`)).wos[0].id as number
  }
  for (let turn = 0; turn < 10; turn++) {
    const { raw: wh, goods } = works[turn % 2]!
    const { id: order_id, order_no: order } = await sell()
    // Turns 0, 1, 4, 5, 8 and 9 go by the sales order's own work order, the others by a production
    // order. Each works thus gets both ways.
    if (turn % 4 < 2) {
      const wo_id = await ofChain(order_id)
      await post('/wo/issue', { wo_id, wh })
      await post('/wo/finish', { wo_id, good_qty: 10, bad_qty: 0, wh: goods })
    } else {
      const plan = { order, qty: 10, unit: '个', machine: '', team: '', plan: '', due: '' }
      const { no } = await post('/prod/wo/save', plan)
      await post('/bom/pick', { no, wh })
      await post('/prod/wo/report', { no, qty: 10 })
      await post('/prod/wo/receive', { no, qty: 10, wh: goods, loc: '', quality: '合格' })
    }
    book[`${sheet} ${wh}`]! -= 10
    book[`${bolt} ${wh}`]! -= 80
    expect(await post('/so/deliver', { order_id })).toEqual({ amount: 3000 })
  }
  // The stock list gives warehouses by name, the tally by id. The stores for finished goods are
  // left out.
  const names = new Map([
    ['原料仓', 'WH-01'],
    ['二厂原料仓', secondRaw],
  ])
  const held = (await get('/stock/list')).list.filter(({ qty, wh }: any) => qty && names.has(wh))
  expect(Object.fromEntries(held.map(({ sku, wh, qty }: any) => [`${sku} ${names.get(wh)}`, qty]))).toEqual(
    book,
  )

  // Five bolts are left in the first store, and nothing comes from the second unasked.
  const wo_id = await ofChain((await sell()).id)
  await expect(post('/wo/issue', { wo_id, wh: 'WH-01' })).rejects.toThrow(
    '「原料仓」库存不足：螺栓 需 80，现有 5',
  )
  // Ten deliveries of 3,000 each; the eleventh order was never delivered.
  expect((await get('/ar/list')).sum).toMatchObject({ total: 30_000, bal: 30_000 })
  // 20 sheets and 505 bolts remain in both stores together, worth 2,252.5. The refused issue must
  // not have changed that.
  const worth = round(20 * 100 + 505 * 0.5)
  expect(await get('/fin/stock/gap')).toMatchObject({ worth, gap: 0 })
})
