/** Goods that are bought in one unit and kept in another, from their order to their use. */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { MATERIALS } from '../masters/materials'
import { bookStock } from './stock'
import { stockAt } from './rows'
import { WEIGHTS } from './weights'

/**
 * Runs each row of the table through order, receipt, transfer, issue and count, and compares what
 * the stores then hold with the pieces in the last column. The steps work on the same stock, so
 * each expected quantity rests on the steps before it. Where the last column is undefined, the
 * order must be refused and nothing after it runs.
 */
const app = await shareTestApp()
const PICTURE = 'data:image/png;base64,AAAA'
/**
 * Raised before each use, so every row gets a company of its own and the code 'M' starts afresh.
 */
let companies = 7600

/** What is bought, the unit in which the store keeps it, what one weighs there, and how many of these it is. */
test.each([
  [2, '万张', '张', 0, 20_000],
  [2, '吨', 'kg', 0, 2000],
  [500, 'kg', '吨', 0, 0.5],
  [0.5, 'g', 'kg', 0, 0.0005],
  [500, 'KG', '张', 0.5, 1000],
  [3, '令', '令', 0, 3],
  [4, '坨', '坨', 0, 4],
  [4, '坨', '件', 0, undefined],
  [3, '令', '张', 0, 1500],
  [10, '箱', '瓶', 0, undefined],
  [500, 'kg', '张', 0, undefined],
])('%d %s that are kept in %s are stocked, moved, counted and used', async (...goods) => {
  const [qty, unit, kept, kg, pieces] = goods
  const { post, inside } = await openCompany(app, ++companies)
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M', name: '料', unit: kept, price: 1 }))
    await stockShelf(change, [{ sku: 'M', wh: 'WH-01', qty: 0, fresh: { name: '料', unit: kept } }])
    // The weight links kilograms to sheets: 500 KG at 0.5 each make 1000. Without it, the same
    // purchase is refused in the table's last row.
    if (kg) await WEIGHTS.put(change, { sku: 'M', name: '料', kg, desc: '' })
  })
  const { id: supId } = await post('/archive/add', {
    kind: 'supplier',
    name: '远山',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  const texts = { contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
  // The price is per ordered unit, so that every order comes to 1000, whatever its quantity.
  const order = { ...texts, supId, name: '料', qty, unit, price: 1000 / qty }
  if (pieces === undefined) {
    await expect(post('/pur/po/save', order)).rejects.toThrow(`按「${kept}」计量`)
    return
  }
  const { no: po } = await post('/pur/po/save', order)
  const signed = { name: '王', img: PICTURE }
  const signs = { delivery: signed, receiver: signed, reviewer: signed }
  const photos = { delivery: [PICTURE], receipt: [PICTURE] }
  const receipt = { po, date: '', whId: 'WH-01', bin: 'A-02', counts: [{ ok: qty, bad: 0 }], photos, signs }
  await post('/pur/po/receive', { ...receipt, seen: { receipts: 0 } })
  const held = async (wh: string) => (await inside((change) => stockAt(change, 'M', wh)))?.qty
  expect(await held('WH-01')).toBe(pieces)

  const { id: second } = await post('/wms/warehouse/save', newStore('二厂原料仓', '原料'))
  const transfer = { sku: 'M', fromWh: 'WH-01', toWh: second, qty: pieces / 2, toLoc: '', note: '' }
  const { no } = await post('/wms/move/send', transfer)
  await post('/wms/move/receive', { no })
  expect([await held('WH-01'), await held(second)]).toEqual([pieces / 2, pieces / 2])

  // A quarter is used, as whoever takes it names it, and costs a quarter of what was paid.
  const use = { sku: 'M', wh: second, qty: -qty / 4, unit }
  // For 2 万张, this takes 0.5 万张: 5,000 of 20,000 sheets, so 250 of 1000.
  const { lines } = await inside((change) => bookStock(change, [use], { as: 'issue', rel: '领料' }))
  expect(lines).toMatchObject([{ moved: -pieces / 4, cost: 250 }])

  // Half arrived here and a quarter has left, so `sys` is the remaining quarter. The count finds
  // twice that, and approving it raises the row to half.
  const counted = { sku: 'M', sys: pieces / 4, real: pieces / 2 }
  const { count } = await post('/wms/count/submit', { wh: second, by: '', lines: [counted] })
  await post('/wms/count/approve', { no: count.no }, 'manager')
  expect(await held(second)).toBe(pieces / 2)
})
