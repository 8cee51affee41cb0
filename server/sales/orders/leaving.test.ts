/** Goods that leave the finished-goods stores: for an order, beside one, and from one store to another. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { stockShelf } from '../../testing/shelf'

const app = await shareTestApp()

async function openDairy(id: number) {
  const company = await openCompany(app, id)
  const { inside, post, get } = company
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '晨光超市', credit: 0 })
  const shelve = (sku: string, name: string, qty: number, wh = 'WH-02') =>
    inside((change) => stockShelf(change, [{ sku, wh, qty, fresh: { name, unit: '盒', cat: '成品' } }]))
  const sell = (product_name: string, qty: number) => {
    const items = [{ product_code: '', product_name, unit: '盒', qty, price: 8 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items })
  }
  const ship = (sku: string, qtyN: number, order = '') => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 盒`, amount: qtyN * 30 }
    return post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' }, 'manager')
  }
  const lineOf = async (order: number) => (await get(`/so/detail?id=${order}`)).items[0]
  const bills = async () => (await get('/ar/list')).list.map(({ amount }: { amount: number }) => amount)
  const shipments = async () => (await get('/lists/window?list=shipments')).rows
  return { ...company, party, shelve, sell, ship, lineOf, bills, shipments }
}

test('goods that travel beside an order are not billed as the order’s, and whoever bills hears of them', async () => {
  const { inside, post, get, party, shelve, sell, ship, lineOf, bills, shipments } = await openDairy(7101)
  await shelve('Y', '酸奶', 70)
  await shelve('B', '黄油', 10)
  const { id: order_id, order_no } = await sell('酸奶', 50)
  expect(await get(`/sales/customer-orders?id=${party}`)).toMatchObject([{ goods: ['Y', '酸奶'] }])

  await ship('B', 10, order_no)
  expect(await lineOf(order_id)).toMatchObject({ delivered_qty: 0 })
  expect(await shipments()).toMatchObject([{ order: '', item: '黄油' }])
  await ship('Y', 50, order_no)
  expect(await lineOf(order_id)).toMatchObject({ delivered_qty: 50 })
  await post('/so/deliver', { order_id })
  expect(await bills()).toEqual([400])

  // The order is settled: what is sent for it now is billed by itself too.
  await ship('Y', 20, order_no)
  const told = await inside(
    ({ sql }) => sql<{ content: string }>`
      select content from notices where company = 7101 and title = '📦 已发货，请登记应收' order by id`,
  )
  expect(told.map(({ content }) => content)).toEqual([
    '晨光超市 黄油 10 盒 ¥300',
    `晨光超市 酸奶 比订单 ${order_no} 多发 20，订单不含这部分`,
  ])
})
