/*
 * Checks when a material counts as low, by booking stock in several stores and reading the summary
 * after each change. Both tests share one app, but each opens its own company, so their numbers
 * don't mix. Within a test the steps build on each other: a move or an issue changes what the next
 * expectation counts from. The first follows one material down to its line and one below it, and
 * the second has only expired goods.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import type { StockRow } from '../../../api/warehouse/stock'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'

const app = await shareTestApp()

test('a safety line holds for all stores together, wherever somebody reads of it', async () => {
  const { inside, post, get } = await openCompany(app, 941)
  const create = (name: string) => post('/mat/save', material({ name, unit: '张', min: 600, price: 1 }))
  const [kraft, glue] = [await create('牛皮纸'), await create('白胶')]
  const cold = await post('/wms/warehouse/save', { name: '冷库', type: '冷库', mgr: '', loc: '', area: 0, stack: '', stacks: 0, cap: 0, bad: false }) // prettier-ignore
  const holding = (sku: string, wh: string, qty: number) =>
    inside((change) => stockShelf(change, [{ sku, wh, qty }]))
  // Kraft paper has 550 and 100, together 650 and above its line of 600, though neither store
  // reaches it alone. Glue has 550 in all and is low.
  await holding(kraft.sku, 'WH-01', 550)
  await holding(kraft.sku, cold.id, 100)
  await holding(glue.sku, 'WH-01', 550)

  const { stock } = await get('/lists?stock=')
  expect(stock.rows.map(([, { sku, min }]: [number, StockRow]) => [sku, min])).toEqual([
    [kraft.sku, 600],
    [kraft.sku, 600],
    [glue.sku, 600],
  ])

  const low = async () => ((await get('/stock/summary')).lowList as StockRow[]).map(({ name }) => name)
  expect(await low()).toEqual(['白胶'])
  expect(await post('/wms/doc/replenish')).toMatchObject({ items: 1 })
  // What is on the road counts as well, and arrives with its date.
  const dated = { sku: kraft.sku, wh: 'WH-01', qty: 550, batch: { batch_no: 'L1', exp_date: dayText(9) } }
  // The 550 without a date are swapped for as many with one, so the total stays the same and the
  // batch can be followed on its way.
  await inside((change) => stockShelf(change, [{ ...dated, qty: -550, batch: undefined }, dated]))
  const sent = { sku: kraft.sku, fromWh: 'WH-01', toWh: cold.id, toLoc: '', note: '' }
  const { no } = await post('/wms/move/send', { ...sent, qty: 5 })
  expect(await low()).toEqual(['白胶'])
  await post('/wms/move/receive', { no })
  expect((await get('/inv/batch')).list).toMatchObject([
    { batch_no: 'L1', qty: 545, wh: 'WH-01', exp_days: 9 },
    { batch_no: 'L1', qty: 5, wh: cold.id, exp_days: 9 },
  ])
  await expect(post('/wms/move/send', { ...sent, toWh: 'WH-02', qty: 5 })).rejects.toThrow('或原料仓之间')

  // The shelf is emptied down to 50, and 600 are there still.
  const paper = { kind: '出库', sku: kraft.sku, wh: 'WH-01', loc: '', rel: '', by: '' }
  // Of 545 in this store 495 are left, and the 105 in the cold store make 600. Just at the line
  // nothing is low yet, and one less is.
  expect(await post('/wms/doc/book', { ...paper, qty: 50 })).toMatchObject({ qty: 495, all: 600 })
  expect(await low()).toEqual(['白胶'])
  await post('/wms/doc/book', { ...paper, qty: 1 })
  expect(await low()).toEqual(['牛皮纸', '白胶'])
})

test('what has expired is missing, also on its way to another store', async () => {
  const { post, get } = await openCompany(app, 942)
  const { sku } = await post('/mat/save', material({ name: '奶粉', min: 50 }))
  const { id: toWh } = await post('/wms/warehouse/save', newStore('二号原料仓', '原料'))
  await post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-01', qty: 100, loc: '', rel: '', by: '' })
  await post('/inv/batch/in', { sku, qty: 100, batch_no: '去年', exp_date: dayText(-1) })
  await post('/wms/move/send', { sku, fromWh: 'WH-01', toWh, toLoc: '', qty: 60, note: '' })
  // Neither the 40 that stayed nor the 60 on their way count, as all are of the expired batch. So
  // 0 stand against a line of 50.
  expect((await get('/stock/summary')).lowList).toMatchObject([{ name: '奶粉', qty: 0 }])
})
