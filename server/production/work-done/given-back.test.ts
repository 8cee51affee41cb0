/** Material of an order that has ended: a pick that was mistyped is entered anew, and what wasn't used comes back. */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { stockAt } from '../../warehouse/stock/rows'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

const books = await openBooks(app, 793)
const { post, get, keep } = books
const [month] = books.months
const customer_id = Number((await books.customer('江北家具')).slice(2))
const vendor = await books.supplier('林场')
const { sku: board } = await post('/mat/save', material({ name: '木板', unit: '张', price: 50 }))
await books.buy(vendor, board, 100, 40, 'WH-01')
keep(month, { 1403: 4000, 2202: -4000 })
const bill = { product_code: 'G-1', product_name: '柜子', sku: board, mat_name: '', qty: 5, loss_pct: 0 }
await post('/cost/bom/save', bill)
const paper = { sku: board, wh: 'WH-01', loc: '', rel: '', by: '' }

/** Four cabinets that were made of 20 boards and delivered. */
async function delivered(way: 'chain' | 'production') {
  const items = [{ product_code: 'G-1', product_name: '柜子', unit: '个', qty: 4, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  let no: string
  if (way === 'chain') {
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
    no = wo_no
    await post('/wms/doc/book', { ...paper, kind: '出库', qty: 20, order: no })
    await post('/wo/finish', { wo_id, good_qty: 4, bad_qty: 0 })
  } else {
    const plan = { order: order_no, rt: '', qty: 4, unit: '个', machine: '', team: '', plan: '', due: '' }
    no = (await post('/prod/wo/save', plan)).no
    await post('/prod/wo/pick', { no, sku: board, wh: 'WH-01', qty: 20, by: '' })
    await post('/prod/wo/report', { no, qty: 4 })
    await post('/prod/wo/receive', { no, qty: 4, wh: 'WH-02', loc: '', quality: '合格' })
  }
  await post('/so/deliver', { order_id })
  keep(month, { 1122: 2000, 6001: -2000, 6401: 800, 1403: -800 })
  return { no, order_no: order_no as string }
}
const wanted = async (text: string) =>
  (await get(`/wms/wanted?${new URLSearchParams({ sku: board, text })}`)) as { no: string; named?: true }[]
const held = async (text = '') =>
  (await get(`/wms/sent?${new URLSearchParams({ sku: board, text })}`)) as { no: string; qty: number }[]
const costOf = async (no: string) => (await get(`/prod/wo/cost?no=${no}`)).cost

test.each(['production', 'chain'] as const)('an order that %s has made', async (way) => {
  const { no, order_no } = await delivered(way)
  await books.expectAlike()

  // 20 were typed, 25 were taken. The order has been delivered by now, and bears the right ones all the same.
  const [{ id }] = (await get(`/wms/docs?sku=${board}`)).list
  await post('/wms/doc/undo', { id })
  keep(month, { 6401: -800, 1403: 800 })
  await books.expectAlike()
  expect(await wanted('领料出库')).toContainEqual(expect.objectContaining({ no }))
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 25, order: no })
  keep(month, { 6401: 1000, 1403: -1000 })
  await books.expectAlike()

  // More is handed out later for whoever names the order, but nobody is asked about one that has all it needs.
  expect(await wanted('领料出库')).not.toContainEqual(expect.objectContaining({ no }))
  expect(await wanted(`补料 ${no}`)).toContainEqual(expect.objectContaining({ no, named: true }))
  expect(await wanted(`订单 ${order_no}`)).toContainEqual(expect.objectContaining({ no, named: true }))

  // Three weren't used, and then two more.
  expect(await held()).toContainEqual(expect.objectContaining({ no, qty: 25 }))
  const back = { ...paper, kind: '入库', order: no }
  await expect(post('/wms/doc/book', { ...back, qty: 26 })).rejects.toThrow('25 张')
  await post('/wms/doc/book', { ...back, qty: 3 })
  await post('/wms/doc/book', { ...back, qty: 2 })
  keep(month, { 6401: -200, 1403: 200 })
  await books.expectAlike()
  expect(await held()).toContainEqual(expect.objectContaining({ no, qty: 20 }))
  if (way === 'production') expect(await costOf(no)).toBe(800)

  // The second was a mistake, and what has partly come back can't be taken back whole.
  const papers = (await get(`/wms/docs?sku=${board}`)).list
  await expect(post('/wms/doc/undo', { id: papers[2].id })).rejects.toThrow('退回')
  await post('/wms/doc/undo', { id: papers[0].id })
  keep(month, { 6401: 80, 1403: -80 })
  await books.expectAlike()
  if (way === 'production') expect(await costOf(no)).toBe(880)
  expect(await books.faults()).not.toContain('库存成本')
})

test('what lies at the line for an order comes back from there', async () => {
  const items = [{ product_code: 'G-1', product_name: '柜子', unit: '个', qty: 2, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const plan = { order: order_no, rt: '', qty: 2, unit: '个', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await post('/bom/pick', { no })
  keep(month, { 5001: 400, 1403: -400 })
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 4, order: no })
  keep(month, { 5001: -160, 1403: 160 })
  await books.expectAlike()
  expect(await books.inside((change) => stockAt(change, board, 'WH-05'))).toMatchObject({ qty: 6 })
  expect(await costOf(no)).toBe(240)

  // Somebody writes two papers for one more: the first takes it off the line, and from the order's cost.
  const more = { ...paper, qty: 1, rel: `${no} 退料` }
  await post('/wms/doc/book', { ...more, kind: '出库', wh: 'WH-05' })
  await post('/wms/doc/book', { ...more, kind: '入库', order: no })
  keep(month, { 5001: -40, 1403: 40 })
  await books.expectAlike()
  expect(await books.inside((change) => stockAt(change, board, 'WH-05'))).toMatchObject({ qty: 5 })
  expect(await costOf(no)).toBe(200)

  // What nobody waits for any more is free at the line, and the order has cost nothing.
  await post('/so/deliver', { order_id, close: true, confirmed: true })
  keep(month, { 5001: -200, 1403: 200 })
  await books.expectAlike()
  expect(await costOf(no)).toBe(0)
})
