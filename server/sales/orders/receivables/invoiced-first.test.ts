/*
 * Runs invoices that are ahead of deliveries through the app's endpoints, and keeps by hand the
 * ledger movements expected for each month. expectAlike then holds the app's books against these,
 * so each keep has to come before it. Amounts are signed, and those of one keep add up to zero.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

// The order is 10 × 113 = 1130, which is the invoice's 1000 with 13% tax. Nothing has left at
// issue, so all 130 wait on 2203.
test('the tax of an invoice that comes before its goods is owed at once, and lowers the sale only with them', async () => {
  const books = await openBooks(app, 781)
  const { post, keep, voucher } = books
  const [first, second] = books.months
  await voucher('1002', '4001', 5000, '股东投入')
  keep(first, { 1002: 5000, 4001: -5000 })
  const sku = await books.stocked('钢板', 10)
  const party = await books.customer('北岸机械')
  const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty: 10, price: 113 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const paper = { party, order, amt: 1000, taxRate: 13, title: '' }
  const { id } = await post('/sales/invoice/save', paper)
  await post('/sales/invoice/issue', { id })
  keep(first, { 2203: 130, 2221: -130 })

  // Of 1130 invoiced, 452 leave now and 678 stay ahead: 130 × 678 / 1130 = 78 still waits, and 52
  // lowers the sale to 400. The reversal gives these 52 back to the sale.
  on(`${second}-02`)
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 4, qty: '4 张', amount: 452 }
  await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  await post('/so/deliver', { order_id })
  keep(second, { 1122: 452, 6001: -400, 2203: -52 })
  await books.expectAlike()
  await post('/sales/invoice/reverse', { id })
  keep(second, { 6001: -52, 2203: -78, 2221: 130 })
  await books.expectAlike()
})

test('an invoice that came after a mistaken one is for what has left once that is withdrawn', async () => {
  const { post, get, keep, months, stocked, customer, sell, expectAlike } = await openBooks(app, 7811)
  const party = await customer('佳美门窗')
  await sell(party, await stocked('钢化玻璃', 1), 1, 113)
  const ask = async () => {
    const twins = { [`invoiced ahead ${party}`]: 'same' }
    return (await post('/sales/invoice/save', { party, order: '', amt: 100, taxRate: 13, title: '', twins }))
      .id
  }
  // The order of requests matters: the first takes up the delivered 113, so the second is wholly
  // ahead until the withdrawal frees that delivery.
  const mistaken = await ask()
  await post('/sales/invoice/issue', { id: await ask() })
  await post('/sales/invoice/withdraw', { id: mistaken })
  expect(await get('/sales/uninvoiced')).toEqual([])
  keep(months[0], { 1122: 113, 6001: -100, 2221: -13 })
  await expectAlike()
})
