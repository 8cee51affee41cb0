/** One event that two people enter, on whichever screen, counts once. */
import { expect, test } from 'vitest'
import type { Api } from '../../../api/contract'
import { findCaller } from '../../base/caller'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { bookStock } from '../../warehouse/stock/stock'
import { stockAt } from '../../warehouse/stock/rows'

/**
 * Sends the same business event in twice over a shared test app and checks that it counts only
 * once. Two equal orders race, then the chain delivers goods that a form opened earlier would also
 * have shipped, then one invoice is posted twice at the same moment. The steps build on each other
 * in one database: the customer, the opening stock and the winning order are used by what follows,
 * so their order matters.
 */
const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const session = (await findCaller(app.database.sql, `Bearer ${token}`))!
/**
 * Returns the raw answer, so a refusal can be examined; must throws on it instead. The cast only
 * satisfies the typed keys, since a query string is glued on.
 */
const call = (key: keyof Api, body?: unknown, query = '') =>
  app.call((key + query) as 'GET /so/list', { token, body }) as Promise<any>
const must = async (...asked: Parameters<typeof call>) => {
  const { ok, msg, data } = await call(...asked)
  if (!ok) throw new Error(msg)
  return data
}
/**
 * Taken when a form would open, and sent back later as its seen.
 */
const newest = async (list: string) => (await must('GET /lists/newest', undefined, `?list=${list}`)) as object
const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }

test('an order’s goods leave once, by the chain’s delivery or by a shipment form that was open meanwhile', async () => {
  const { id: party } = await must('POST /bizdata/customer/save', { ...blank, n: '北岸茶业' })
  const goods = { sku: 'G1', wh: 'WH-02', qty: 200, fresh: { name: '画册', unit: '本', cat: '成品', min: 0 } }
  await app.database.change(({ sql }) => bookStock({ sql, session }, [goods], { as: 'opening', rel: '' }))
  const items = [{ product_code: 'G1', product_name: '画册', unit: '本', qty: 100, price: 5 }]
  const texts = { customer_name: '', order_date: '', deliver_date: '' }
  const order = { customer_id: Number(party.slice(2)), ...texts, items, seen: await newest('chainOrders') }

  // Either request may win, so the refused one is found by its ok and not by its place.
  const [first, second] = await Promise.all([call('POST /so/save', order), call('POST /so/save', order)])
  const refused = first.ok ? second : first
  expect(refused).toMatchObject({ ok: false, stands: { newest: expect.any(Number) } })
  expect(refused.msg).toContain('刚下了相同的订单')
  const { id: order_id, order_no } = (first.ok ? first : second).data

  const from = { sku: 'G1', whId: 'WH-02', loc: '', qtyN: 100, qty: '100 本', amount: 500, carrier: '' }
  // The seen is read before the delivery below, which makes this form out of date by the time it
  // is saved.
  const shipment = { party, order: order_no, ...from, st: '已发货', seen: await newest('shipments') }
  await must('POST /so/to-wo', { order_id })
  const { wos } = await must('GET /so/detail', undefined, `?id=${order_id}`)
  await must('POST /wo/finish', { wo_id: wos[0].id, good_qty: 100, bad_qty: 0 })
  await must('POST /so/deliver', { order_id })
  const late = await call('POST /sales/shipment/save', { ...shipment, twins: {} })
  expect(late.msg).toContain(`已登记过 画册 100 本（销售发货 ${order_no}`)
  // 200 at opening + 100 made - 100 delivered = 200. A second shipment would leave 100.
  expect((await stockAt({ sql: app.database.sql, session }, 'G1', 'WH-02'))?.qty).toBe(200)

  // The order is worth 100 × 5 = 500, and 500 / 1.13 = 442.48 before tax.
  const request = {
    party,
    order: order_no,
    amt: 442.48,
    taxRate: 13,
    title: '',
    seen: await newest('salesInvoices'),
  }
  const twice = await Promise.all([1, 2].map(() => call('POST /sales/invoice/save', request)))
  expect(twice.filter(({ ok }) => ok)).toHaveLength(1)
})
