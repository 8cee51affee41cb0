/** Material is drawn and used before its invoice comes, which takes the tax off what it has cost. */
import { afterAll, expect, test, vi } from 'vitest'
import { thisMonth } from '../../api/times'
import { shareTestApp } from '../testing/app'
import { openBooks } from '../testing/hand-kept'
import { material } from '../testing/materials'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

const books = await openBooks(app, 794)
const { post, get, keep } = books
/**
 * The whole test posts to one month, and the amounts handed to `keep` add up to zero in each call.
 */
const [month] = books.months
/**
 * The customer's id comes with two characters in front, which are cut off before the number is
 * read.
 */
const customer_id = Number((await books.customer('江北家具')).slice(2))
/**
 * Counts up across the four cases, so that no two invoices share a number.
 */
let invoices = 0

test.each([
  ['production', 'before'],
  ['production', 'after'],
  ['chain', 'before'],
  ['chain', 'after'],
] as const)('an order that %s has made, with the invoice %s its delivery', async (way, time) => {
  const { sku } = await post('/mat/save', material({ name: `钢板${way}${time}`, unit: '公斤', price: 20 }))
  const seller = `林场${way}${time}`
  // 100 kg at 11.3 come to 1130, tax included. The seller's name differs in each case, which lets
  // the invoice be found by it later.
  await books.buy(await books.supplier(seller), sku, 100, 11.3, 'WH-01')
  keep(month, { 1403: 1130, 2202: -1130 })

  const product = `G-${way}-${time}`
  // Ten kg go into a piece and nothing is lost, so the 4 pieces ordered use 40 kg, which cost 40 ×
  // 11.3 = 452.
  const bill = { product_code: product, product_name: product, sku, mat_name: '', qty: 10, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: product, product_name: product, unit: '个', qty: 4, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  let no: string
  if (way === 'chain') {
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
    no = wo_no
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 4, bad_qty: 0 })
  } else {
    const plan = { order: order_no, rt: '', qty: 4, unit: '个', machine: '', team: '', plan: '', due: '' }
    no = (await post('/prod/wo/save', plan)).no
    // Drawn in two goes, 30 + 10, which make up the 40 kg of the bill.
    for (const qty of [30, 10]) await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty, by: '' })
    await post('/prod/wo/report', { no, qty: 4 })
    await post('/prod/wo/receive', { no, qty: 4, wh: 'WH-02', loc: '', quality: '合格' })
  }
  // The same cost has to come out of the margins and of the calculated list, and for `production`
  // also out of the order's own cost. The list is read after `/cost/wo/calc` has been posted.
  const expectCost = async (cost: number) => {
    await books.expectAlike()
    const { rows } = await get('/prod/wo/margins')
    expect(rows.find((row: { no: string }) => row.no === no).material).toBeCloseTo(cost)
    if (way === 'production') expect((await get(`/prod/wo/cost?no=${no}`)).cost).toBeCloseTo(cost)
    await post('/cost/wo/calc')
    const { list } = await get('/cost/wo/list')
    expect(list.find((row: { wo_no: string }) => row.wo_no === no).mat_cost).toBeCloseTo(cost)
  }
  // Four pieces at 500 make 2000 of revenue, and the cost of the material leaves 1403.
  const deliver = async (cost: number) => {
    await post('/so/deliver', { order_id })
    keep(month, { 1122: 2000, 6001: -2000, 6401: cost, 1403: -cost })
  }
  // Delivered goods have their cost in 6401, while those not yet delivered leave it in 5001. The
  // invoice must later correct whichever account holds it.
  if (time === 'after') await deliver(452)
  else keep(month, { 5001: 452, 1403: -452 })
  await expectCost(452)

  const account = time === 'after' ? 6401 : 5001
  // Without its tax of 130, the material costs 10 a kg instead of 11.3. Of the 1.3 saved on each
  // kg, 60 × 1.3 = 78 belong to what is still in stock and 40 × 1.3 = 52 to what was used, so 452
  // becomes 400.
  const invoiced = { 2202: 1130, 1002: -1130, 2221: 130, 1403: -78, [account]: -52 }
  const book = () => books.invoice(`${20_000_000 + ++invoices}`, seller, 1000, 130)
  await book()
  keep(month, invoiced)
  await expectCost(400)

  // It was the wrong one, and is booked anew.
  const deleteVoucher = async () => {
    const vouchers = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list
    const { id } = vouchers.find(({ summary }: { summary: string }) => summary.startsWith('发票入账'))
    await post('/fin/voucher/del', { id })
    // Deleting the voucher turns every amount of the invoice round, which brings the cost back to
    // 452.
    keep(month, Object.fromEntries(Object.entries(invoiced).map(([code, amount]) => [code, -amount])))
  }
  await deleteVoucher()
  await expectCost(452)
  const { list } = await get('/fin/invoice/to-book')
  const { id } = list.find((invoice: { seller: string }) => invoice.seller === seller)
  await post('/fin/invoice/to-voucher', { ids: [id] })
  keep(month, invoiced)
  await expectCost(400)

  // Ten weren't used.
  await post('/wms/doc/book', {
    sku,
    wh: 'WH-01',
    loc: '',
    rel: '',
    by: '',
    kind: '入库',
    qty: 10,
    order: no,
  })
  // The ten go back at the invoiced price of 10, so 100 leave the order and 300 remain.
  keep(month, { 1403: 100, [account]: -100 })
  await expectCost(300)
  if (time === 'before') {
    await post('/so/deliver', { order_id })
    keep(month, { 1122: 2000, 6001: -2000, 6401: 300, 5001: -300 })
    await expectCost(300)
  }
  // Without the invoice the price is 11.3 again, now for the 30 kg that were really used: 30 ×
  // 11.3 = 339.
  await deleteVoucher()
  await expectCost(339)
})
