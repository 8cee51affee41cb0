/** Two months of a maker of fittings, against a book that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

// A hinge takes 2 kg of steel at 10 yuan, so it costs 20 and sells for 50; the amounts kept below
// follow from that. Debits are positive and credits negative, so each `keep` adds up to zero.
test('goods that were made for one order and leave for an urgent one take their cost along', async () => {
  const books = await openBooks(app, 780)
  const { post, get, keep, voucher } = books
  const [first, second] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  keep(first, { 1002: 50_000, 4001: -50_000 })
  const { sku } = await post('/mat/save', material({ name: '钢带', unit: 'kg', price: 10 }))
  await books.buy(await books.supplier('兴隆钢材'), sku, 1000, 10, 'WH-01')
  keep(first, { 1403: 10_000, 2202: -10_000 })
  const hinge = { product_code: 'HY-1', product_name: '合页' }
  await post('/cost/bom/save', { ...hinge, sku, mat_name: '', qty: 2, loss_pct: 0 })
  const order = async (name: string, qty: number) => {
    const party = await books.customer(name)
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id, order_no } = await post('/so/save', {
      ...head,
      items: [{ ...hinge, unit: '件', qty, price: 50 }],
    })
    return { id, order_no, party }
  }
  // Issues the material at once but returns the finishing as a function, so that an order can be
  // finished in parts. Status 0 picks out the new work order when the same order is made a second
  // time.
  const make = async (order_id: number) => {
    await post('/so/to-wo', { order_id })
    const { wos } = await get(`/so/detail?id=${order_id}`)
    const { id: wo_id } = wos.find(({ status }: { status: number }) => status === 0)
    await post('/wo/issue', { wo_id })
    return (good_qty: number) => post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
  }

  const usual = await order('木语橱柜', 100)
  const finish = await make(usual.id)
  keep(first, { 5001: 2000, 1403: -2000 })
  await finish(40)
  const urgent = await order('海外贸易行', 30)
  const goods = { sku: 'HY-1', whId: 'WH-02', loc: '', carrier: '', qtyN: 30, qty: '30 件', amount: 1500 }
  await post('/sales/shipment/save', { party: urgent.party, order: urgent.order_no, ...goods, st: '已发货' })
  await post('/so/deliver', { order_id: urgent.id })
  keep(first, { 1122: 1500, 6001: -1500 })
  // The 30 pieces take 30 × 20 = 600 out of 5001, though they were made for the usual order. Of
  // its 2000, 1400 stay for the other 70.
  keep(first, { 6401: 600, 5001: -600 })
  await books.expectAlike()

  // What is left of the usual order leaves in two parts, and what it has lost is made anew.
  on(`${second}-02`)
  await finish(60)
  await post('/so/deliver', { order_id: usual.id })
  // The 10 left of the first 40 and the 60 finished now make 70 pieces: 3500 of sales, and 1400 of
  // cost that empties 5001.
  keep(second, { 1122: 3500, 6001: -3500 })
  keep(second, { 6401: 1400, 5001: -1400 })
  const again = await make(usual.id)
  // The 30 pieces that went to the urgent order need 30 × 2 × 10 = 600 of material again.
  keep(second, { 5001: 600, 1403: -600 })
  await again(30)
  // Ten of them are dropped.
  await post('/wms/doc/book', {
    kind: '出库',
    sku: 'HY-1',
    qty: 10,
    wh: 'WH-02',
    loc: '',
    rel: '摔坏',
    by: '',
  })
  keep(second, { 6401: 200, 5001: -200 })
  // After the breakage 20 pieces are left for the 30 still due, so this delivery falls short.
  // Their cost of 400 brings 5001 back to zero.
  await post('/so/deliver', { order_id: usual.id, close: true })
  keep(second, { 1122: 1000, 6001: -1000 })
  keep(second, { 6401: 400, 5001: -400 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('库存成本')
})
