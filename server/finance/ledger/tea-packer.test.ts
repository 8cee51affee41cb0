/** A month of a tea packer that sells from stock and in its shop, against a book that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('packed tea is sent from stock without being made again, and the shop’s sales wait for the accountant', async () => {
  const books = await openBooks(app, 776)
  const { post, get, keep, voucher } = books
  const [month] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  keep(month, { 1002: 50_000, 4001: -50_000 })
  const { sku: leaf } = await post('/mat/save', material({ name: '毛茶', unit: 'kg', price: 120 }))
  await books.buy(await books.supplier('云雾茶场'), leaf, 50, 120, 'WH-01')
  keep(month, { 1403: 6000, 2202: -6000 })
  const tin = { product_code: 'LC-1', product_name: '罐装绿茶' }
  await post('/cost/bom/save', { ...tin, sku: leaf, mat_name: '', qty: 0.25, loss_pct: 0 })
  await post('/asm/line', { fg: 'LC-1', qty: 100, wh: 'WH-02' })

  const party = await books.customer('湖滨饭店')
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const order = async (qty: number) =>
    (await post('/so/save', { ...head, items: [{ ...tin, unit: '件', qty, price: 79.1 }] })) as {
      id: number
      order_no: string
    }
  const atHand = async (id: number) => (await get(`/so/detail?id=${id}`)).atHand
  const { id: order_id, order_no } = await order(40)
  expect(await atHand(order_id)).toMatchObject([
    { name: '罐装绿茶', qty: 100, unit: '件', wanted: 40, worth: 3164 },
  ])
  const shipment = { party, order: order_no, sku: 'LC-1', whId: 'WH-02', loc: '', carrier: '', st: '已发货' }
  await post('/sales/shipment/save', { ...shipment, qtyN: 40, qty: '40 件', amount: 3164 })
  await post('/so/deliver', { order_id })
  keep(month, { 1122: 3164, 6001: -3164 })
  expect(await atHand((await order(80)).id)).toMatchObject([{ qty: 60 }])

  await post('/store/save', { name: '湖滨店', address: '', manager: '', phone: '' })
  const [{ id: store_id }] = await get('/store/list')
  const sold = { customer: '周女士', phone: '', product: '罐装绿茶', spec: '', qty: 3, price: 68, remark: '' }
  await post('/store/orders/save', { store_id, ...sold, need_date: dayText() })
  const [{ id, status }] = await get('/store/orders')
  await post('/store/orders/update', { id, was: { status }, now: { status: '已完成' } })
  const shops = async () =>
    (await get('/fin/health')).items.find(({ name }: { name: string }) => name === '门店和网店收入')
  expect((await shops()).hint).toContain('已完成 204.00，还有 204.00 没有记账')
  await voucher('1001', '6001', 204, '门店收入')
  keep(month, { 1001: 204, 6001: -204 })
  expect(await shops()).toMatchObject({ state: 'ok' })

  // Each of the tins cost 30. The three that the shop has sold are still in the stock.
  await post('/fin/stock/settle')
  keep(month, { 6401: 1200, 1403: -1200 })
  await books.expectAlike()
})
