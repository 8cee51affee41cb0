/** Customers send goods back that they have paid for or still owe, and the books follow their bills. */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

/**
 * Plays one month of a small firm's books through the app's own endpoints: capital, a purchase,
 * three sales, a payment, then bills that are lowered afterwards. Along the way it hands `keep`
 * the amounts by which accounts should move, debits positive and credits negative. The steps share
 * one ledger and build on each other, so a changed price or quantity shifts the figures further
 * down.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('whoever lowers the bill of a delivery has booked the return, and what was paid for it can go back', async () => {
  const books = await openBooks(app, 778)
  const { post, get, keep, voucher } = books
  const [month] = books.months
  await voucher('1002', '4001', 10_000, '股东投入')
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 10 }))
  await books.buy(await books.supplier('宝山钢厂'), sku, 100, 10)
  keep(month, { 1002: 10_000, 4001: -10_000 })
  keep(month, { 1403: 1000, 2202: -1000 })
  const billOf = async (order_no: string) =>
    (await get('/ar/list')).list.find((bill: { order_no: string }) => bill.order_no === order_no)
  const lower = async (order_no: string, amount: number) => {
    // Read afresh, since `was` has to be the amount that the bill bears right before this edit.
    const { id, amount: was } = await billOf(order_no)
    return post('/ar/save', { id, was: { amount: was }, now: { amount } })
  }
  const uninvoiced = async () =>
    (await get('/sales/uninvoiced')).map(({ amount }: { amount: number }) => amount)

  const [paying, owing, broke] = [
    await books.customer('湖滨茶行'),
    await books.customer('鹭岛茶庄'),
    await books.customer('远山饭店'),
  ]
  const paidFor = await books.sell(paying, sku, 20, 30)
  const owed = await books.sell(owing, sku, 10, 30)
  const lost = await books.sell(broke, sku, 10, 30)
  await post('/sales/payment/save', { party: paying, amount: 600, way: '银行转账', at: '', note: '' })
  // Sales of 600, 300 and 300 make 1200; the 600 paid leave 600 owed.
  keep(month, { 1122: 600, 1002: 600, 6001: -1200 })

  await lower(owed, 240)
  keep(month, { 1122: -60, 6001: 60 })
  // 600 was received for a bill that is now 510. Nothing is owed that could shrink, so the 90 wait
  // in 2203.
  await lower(paidFor, 510)
  keep(month, { 2203: -90, 6001: 90 })
  expect(await billOf(paidFor)).toMatchObject({ received: 510, bal: 0 })
  expect(await uninvoiced()).toEqual([300, 240, 510])

  const [{ no }] = (await get('/lists/window?list=payments')).rows
  const back = { no, way: '现金' }
  expect(await post('/sales/payment/refund', back)).toEqual({ amount: 90 })
  await expect(post('/sales/payment/refund', back)).rejects.toThrow('没有多出的款项')
  await expect(post('/sales/payment/undo', { no })).rejects.toThrow('请先撤销退款')
  const refund = (await get('/lists/window?list=payments')).rows.find(
    ({ amount }: { amount: number }) => amount === -90,
  )
  await post('/sales/payment/undo', { no: refund.no })
  // The cash refund was undone, so just this one counts below.
  await post('/sales/payment/refund', { ...back, way: '银行转账' })
  keep(month, { 2203: 90, 1002: -90 })

  // A debt that was written off by hand isn't taken off the sales as well.
  await voucher('6701', '1122', 100, '远山饭店 坏账')
  // From 300 to 200 is just the 100 already taken off 1122, so 6001 stays and the sale still
  // counts 300.
  await lower(lost, 200)
  keep(month, { 6701: 100, 1122: -100 })
  expect(await uninvoiced()).toEqual([300, 240, 510])

  // Two of the sheets came back, and forty have left.
  await post('/wms/doc/book', {
    kind: '入库',
    sku,
    qty: 2,
    wh: 'WH-02',
    loc: '',
    rel: '湖滨茶行退货',
    by: '',
  })
  await post('/fin/stock/settle', { rest: '6401' })
  // Of 100 sheets at 10, 40 left and 2 came back: 38 × 10 = 380.
  keep(month, { 6401: 380, 1403: -380 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('应收账款')
})
