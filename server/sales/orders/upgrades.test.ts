import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { withParties } from '../../finance/ledger/parties'
import { postVoucher } from '../../finance/ledger/vouchers'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { billOf, replaceBill } from './receivables/bill-rows'
import { CHAIN_ORDERS } from './records'
import { billsOfLosses, billsOfOrdersInHand, costsOfMadeGoods, paymentsOfTypedMoney } from './upgrades'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('what vouchers by hand had written off before the upgrade is collected no more, and nothing else is settled', async () => {
  const books = await openBooks(app, 7920)
  const { get, inside, post } = books
  const sku = await books.stocked('钢板', 100)
  const lose = (cents: number, summary: string) =>
    inside(async (change) => {
      const lines = [{ code: '6701', debit: cents } as const, { code: '1122', credit: cents } as const]
      const named = await withParties(change, summary, lines)
      return postVoucher(change, { source: 'manual', date: dayText(), summary, lines: named })
    })
  const [pump, door] = [await books.customer('南山水泵'), await books.customer('佳美门窗')]
  const orders = [await books.sell(pump, sku, 1, 400), await books.sell(pump, sku, 1, 300)]
  const { id: loss } = await lose(30_000, `坏账 南山水泵 ${orders[1]}`)

  // Of this one, somebody has lowered the bill, as the data check had advised, and typed a new one.
  orders.push(await books.sell(door, sku, 1, 200), await books.sell(door, sku, 1, 100))
  await lose(5000, '坏账 佳美门窗')
  const open = async () =>
    Object.fromEntries((await get('/ar/list')).list.map(({ order_no, bal }: any) => [order_no, bal]))
  const { id } = (await get('/ar/list')).list.find((each: any) => each.order_no === orders[2])
  await inside(async (change) => {
    const bill = await billOf(change, id)
    await replaceBill(change, bill, { ...bill, amount: 15_000 })
  })
  const texts = { received: '', order_no: '', invoice_no: '', due_date: '', bill_date: dayText() }
  await post('/ar/save', { customer: '佳美门窗', amount: 50, ...texts })

  const renew = () =>
    app.database.change((change) => billsOfLosses({ ...change, session: { company: 7920 } }))
  await renew()
  const rest = { [orders[0]!]: 400, [orders[2]!]: 150, [orders[3]!]: 100, '': 50 }
  expect(await open()).toEqual({ ...rest, [orders[1]!]: 0 })
  // It is owed again once its voucher is deleted.
  await post('/fin/voucher/del', { id: loss })
  expect(await open()).toEqual({ ...rest, [orders[1]!]: 300 })
})

test('what had been typed for an order in hand is booked by its delivery, and its deposit is an advance until then', async () => {
  const books = await openBooks(app, 7921)
  const { get, post, keep, months } = books
  const sku = await books.stocked('点胶机', 1)
  const party = await books.customer('天工汽配')
  const texts = { received: '', order_no: '', invoice_no: '', due_date: '', bill_date: dayText() }
  const { id } = await post('/ar/save', { customer: '天工汽配', amount: 300, ...texts })
  await post('/ar/receive', { id, amount: '300' })
  const items = [{ product_code: sku, product_name: '点胶机', unit: '张', qty: 1, price: 1000 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  await app.database.change(async (change) => {
    await change.sql`update receivables set order_no = ${order} where company = 7921`
    await billsOfOrdersInHand({ ...change, session: { company: 7921 } })
  })
  keep(months[0], { 1002: 300, 2203: -300 })
  await books.expectAlike()
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 1, qty: '1 台', amount: 1000 }
  await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  await post('/so/deliver', { order_id, goods: [], twins: {} })
  expect((await get('/ar/list')).list.map(({ bal }: any) => bal)).toEqual([700, 0])
  keep(months[0], { 1122: 700, 2203: 300, 6001: -1000 })
  await books.expectAlike()
})

test('what had been typed as received before the upgrade is a payment, which the books have once', async () => {
  const books = await openBooks(app, 7922)
  const { get, post, keep, months, inside } = books
  await books.customer('南山水泵')
  const texts = { received: '', order_no: '', invoice_no: '', due_date: '', bill_date: dayText() }
  const bill = async (amount: number) =>
    (await post('/ar/save', { customer: '南山水泵', amount, ...texts })).id as number
  // Of the first one, a voucher has booked the sale alone, and of the third one nobody has booked anything.
  const typed = [await bill(500), await bill(300), await bill(200)]
  const [sale] = typed
  await inside(({ sql }) => sql`update receivables set received = 20000, typed = 20000 where company = 7922`)
  await books.voucher('1122', '6001', 500, '应收 南山水泵')
  await inside(async ({ sql }) => {
    const [{ id }] = (await sql<{
      id: number
    }>`select max(id) as id from fin_vouchers where company = 7922`) as [{ id: number }]
    await sql`update receivables set voucher = ${id} where company = 7922 and id = ${sale!}`
  })
  await app.database.change((change) => paymentsOfTypedMoney({ ...change, session: { company: 7922 } }))
  expect(await get(`/ar/receipts?id=${sale}`)).toMatchObject([{ amount: 200 }])
  await post('/ar/book')
  keep(months[0], { 1002: 400, 1122: 400, 6001: -800 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
})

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
