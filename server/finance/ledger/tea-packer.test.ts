/** A month of a tea packer that sells from stock and in its shop, against a book that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { offersFrom } from '../../../api/sales/orders/goods'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('packed tea is sent from stock without being made again, and the shop’s sales wait for the accountant', async () => {
  const books = await openBooks(app, 776)
  const { post, get, keep, voucher } = books
  const [month, next] = books.months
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
  const offers = async (id: number) => offersFrom(await get(`/so/detail?id=${id}`))
  const { id: order_id, order_no } = await order(40)
  expect(await offers(order_id)).toMatchObject([{ text: '成品仓有 罐装绿茶 100 件', qty: 40, amount: 3164 }])
  const shipment = { party, order: order_no, sku: 'LC-1', whId: 'WH-02', loc: '', carrier: '', st: '已发货' }
  await post('/sales/shipment/save', { ...shipment, qtyN: 40, qty: '40 件', amount: 3164 })
  await post('/so/deliver', { order_id })
  keep(month, { 1122: 3164, 6001: -3164 })
  expect(await offers((await order(80)).id)).toMatchObject([{ qty: 60 }])

  await post('/store/save', { name: '湖滨店', address: '', manager: '', phone: '' })
  const [{ id: store_id }] = await get('/store/list')
  const sold = {
    customer: '周女士',
    phone: '',
    product: '罐装绿茶',
    spec: '',
    remark: '',
    need_date: dayText(),
  }
  async function sell(qty: number, status = '已完成') {
    await post('/store/orders/save', { store_id, ...sold, qty, price: 67.8 })
    const [{ id }] = await get('/store/orders')
    if (status !== '待确认') await move(id, status)
    return id as number
  }
  async function move(id: number, status: string) {
    const order = (await get('/store/orders')).find((each: { id: number }) => each.id === id)
    await post('/store/orders/update', { id, was: { status: order.status }, now: { status } })
  }
  const shops = async () =>
    (await get('/fin/health')).items.find(({ name }: { name: string }) => name === '门店和网店收入')
  // Somebody has written down the first day's sales by hand. The rest of the month, with what the shop has bought and
  // spent, is booked in December on the month's last day.
  await sell(5)
  await voucher('1001', '6001', 339, '门店收入')
  keep(month, { 1001: 339, 6001: -339 })
  expect(await shops()).toMatchObject({ state: 'ok' })
  // What somebody gets back for a dented tin, and the closing of the month, leave that day's sales booked.
  await voucher('6001', '1001', 20, '退款')
  keep(month, { 6001: 20, 1001: -20 })
  await voucher('6001', '4103', 319, '结转损益')
  keep(month, { 6001: 319, 4103: -319 })
  expect(await shops()).toMatchObject({ state: 'ok' })
  const returned = await sell(10)
  const bag = { item: '礼袋', qty: 100, unit: '个', price: 1, amount: 100, pdate: dayText(), supplier: '' }
  await post('/store/cost/purchase/save', bag)
  await post('/store/cost/expense/save', { category: 'rent', amount: 300, note: '', ymonth: month })
  await post('/store/cost/expense/save', { category: 'salary', amount: 900, note: '', ymonth: month })
  expect((await shops()).hint).toContain('已完成 1017.00，还有 678.00 没有记账')

  on(`${next}-03`)
  const seen = { takings: 339, costs: 400 }
  const answers = { way: '1012', taxRate: 13, paid: '1001' }
  await expect(post('/fin/shops/settle')).rejects.toThrow('请选择收款方式和税率')
  await expect(post('/fin/shops/settle', { ...answers, seen })).rejects.toThrow('678')
  expect((await post('/fin/shops/settle', answers)).vnos).toHaveLength(2)
  keep(month, { 1012: 678, 6001: -600, 2221: -78 })
  keep(month, { 6401: 100, 6601: 300, 1001: -400 })
  await expect(post('/fin/shops/settle', answers)).rejects.toThrow('门店和网店都已记账')

  // An order from before that is handed over now leaves the booked month as it is.
  on(`${month}-28`)
  const late = await sell(1, '待确认')
  on(`${next}-04`)
  await move(late, '已完成')
  expect((await get('/fin/shops/gap')).months).toMatchObject([{ month: next, takings: 67.8 }])
  await move(late, '生产中')
  expect(await shops()).toMatchObject({ state: 'ok' })

  // What comes back after that takes its part out of the month in which it came, unless it was only a slip.
  await move(returned, '生产中')
  await move(returned, '已完成')
  expect(await shops()).toMatchObject({ state: 'ok' })
  await move(returned, '生产中')
  expect(await get('/fin/shops/gap')).toMatchObject({ takings: -678, costs: 0, ...answers })
  expect((await get(`/store/cost/overview?month=${month}`)).revenue).toBe(1017)
  const { vnos } = await post('/fin/shops/settle', answers)
  const { list } = await get(`/fin/voucher/list?period=${next}`)
  await post('/fin/voucher/del', { id: list.find((each: { vno: string }) => each.vno === vnos[0]).id })
  await post('/fin/shops/settle', answers)
  keep(next, { 1012: -678, 6001: 600, 2221: 78 })

  // Each of the tins cost 30. Those that the shop has sold are still in the stock.
  keep(month, { 6401: 1200, 1403: -1200 })
  await books.expectAlike()

  // An order that never was is taken out of each month that has counted it.
  await post('/store/orders/del', { id: returned })
  expect((await get('/fin/shops/gap')).months).toMatchObject([
    { month, takings: -678 },
    { month: next, takings: 678 },
  ])
})
