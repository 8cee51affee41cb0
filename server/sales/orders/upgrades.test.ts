import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { CHAIN_ORDERS } from './records'
import { costsOfMadeGoods } from './upgrades'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('what an order that had ended has cost stays as older versions had reckoned it', async () => {
  const { get, post, inside, ...books } = await openBooks(app, 7929)
  const sku = await books.stocked('钢板', 100)
  const { sku: shelf } = await post('/mat/save', material({ name: '货架', unit: '件', price: 0 }))
  const bill = { product_code: shelf, product_name: '货架', sku, mat_name: '', qty: 2, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: shelf, product_name: '货架', unit: '件', qty: 10, price: 50 }]
  const customer_id = Number((await books.customer('远帆')).slice(2))
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  await post('/wo/finish', { wo_id, good_qty: 10, bad_qty: 0, hours: 1 })
  await post('/so/deliver', { order_id })
  const [{ no: order }] = await get(`/wms/sent?sku=${shelf}`)
  const back = { kind: '入库', sku: shelf, wh: 'WH-02', qty: 4, loc: '', rel: '', by: '', order }
  await post('/wms/doc/book', back)
  const cost = async () => (await get('/prod/wo/margins')).total
  const before = await cost()
  expect(before.operations).toBe(27)

  // There, made goods lay without a cost, and their order told what had come back.
  await inside(async (change) => {
    await change.sql`update stock_docs set work = 0, cost = case when reason = 'sold' and moved > 0 then cost else 0 end
      where company = 7929 and sku = ${shelf}`
    const sold = (await CHAIN_ORDERS.all(change)).find((each) => each.order_no === order_no)!
    const lostBy = [{ no: order, at: '', qty: 4, cents: before.material * 100 * (4 / 6), work: 18 }]
    await CHAIN_ORDERS.put(change, { ...sold, items: [{ ...sold.items[0]!, lostBy }] })
  })
  await app.database.change((change) => costsOfMadeGoods({ ...change, session: { company: 7929 } }))
  expect(await cost()).toEqual(before)
})
