/** Goods that left without an order wait until a receivable says that it is for them. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../../api/times'
import { shareTestApp } from '../../../testing/app'
import { openBooks } from '../../../testing/hand-kept'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/**
 * Each test passes its own company number, so the goods that wait in one don't show up in another.
 * Goods cost 100 apiece here, so 7 units make 700.
 */
async function openShop(company: number) {
  const books = await openBooks(app, company)
  const { post, get } = books
  const sku = await books.stocked('配电箱', 100)
  const party = await books.customer('北岸机械')
  const ship = async (qtyN: number) => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 台`, amount: qtyN * 100 }
    const sent = { party, order: '', ...goods, carrier: '', st: '已发货' }
    return (await post('/sales/shipment/save', sent)).no as string
  }
  const texts = { received: '', order_no: '', invoice_no: '', bill_date: dayText(), due_date: '' }
  // `sent` holds the shipment numbers that the form names, and `twins` the user's answers to
  // questions that an earlier try was refused with. `received` is empty, so no payment is booked.
  const bill = (amount: number, sent: string[], twins = {}) =>
    post('/ar/save', { customer: '北岸机械', amount, ...texts, sent, twins })
  // Keyed by shipment number, so the expectations don't depend on the order of the list.
  const waiting = async () =>
    Object.fromEntries(
      (await get('/fin/unbilled')).map(({ no, amount }: { no: string; amount: number }) => [no, amount]),
    )
  return { ...books, sku, party, ship, bill, waiting }
}

test('a receivable is for the goods that its form names, in whole or in part, as long as it stands', async () => {
  const { post, get, sku, ship, bill, waiting } = await openShop(7960)
  const [one, two, three] = [await ship(7), await ship(2), await ship(3)]
  const all = { [one]: 700, [two]: 200, [three]: 300 }
  // Just as much for something else.
  await bill(700, [])
  // An equal amount is no link: the bill of 700 names no shipment, so the one worth 700 goes on
  // waiting.
  expect(await waiting()).toEqual(all)

  // 900 is exactly 700 and 200, so both shipments are covered in full and no question comes up.
  const { id } = await bill(900, [one, two])
  expect(await waiting()).toEqual({ [three]: 300 })
  await expect(bill(200, [two])).rejects.toThrow('所选的发货刚登记过应收')
  const [listed] = (await get('/ar/list')).list.filter((each: { id: number }) => each.id === id)
  // The list has to give the shipments back, as the edit below sends them as its earlier state.
  expect(listed.sent).toEqual([one, two])
  // One of them was meant for the next month's, and one comes back.
  await post('/ar/save', { id, was: { amount: 900, sent: [one, two] }, now: { amount: 700, sent: [one] } })
  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '', order: two, qty: 1 }
  await post('/wms/doc/book', paper)
  // The edit frees the second shipment with its 200, and the return of one unit takes 100 off. The
  // first stays covered by the 700.
  expect(await waiting()).toEqual({ [two]: 100, [three]: 300 })
  await post('/ar/del', { id })
  // Deleting the bill frees the first shipment in full, but the return of the second still counts.
  expect(await waiting()).toEqual({ [one]: 700, [two]: 100, [three]: 300 })

  // Of less than the goods are worth, only the user knows whether the rest follows.
  const asked = { [`rest ${one}`]: 'same' }
  await expect(bill(450, [one])).rejects.toThrow('余下的以后再登记吗')
  const { id: part } = await bill(450, [one], asked)
  // With the answer 'same' the rest is to be billed later, so 700 less 450 leaves 250 waiting.
  expect(await waiting()).toEqual({ [one]: 250, [two]: 100, [three]: 300 })
  await post('/ar/save', { id: part, was: { invoice_no: '' }, now: { invoice_no: '0815' } })
  // Needs the 250 to be still open after the invoice number was edited. With 'other' the remaining
  // 10 are given up and the shipment stops waiting.
  await bill(240, [one], { [`rest ${one}`]: 'other' })
  expect(await waiting()).toEqual({ [two]: 100, [three]: 300 })
})

test('what a customer got beyond their order is billed by itself, unless it came back first', async () => {
  const { post, sku, party, bill, waiting } = await openShop(7962)
  const items = [{ product_code: sku, product_name: '配电箱', unit: '张', qty: 10, price: 100 }]
  // The numeric id is the party without its first two characters.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 15, qty: '15 台', amount: 1500 }
  const { no } = await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' })
  // 15 units left for an order of 10, so only the 5 beyond it wait, worth 500.
  expect(await waiting()).toEqual({ [no]: 500 })
  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '', order: no, qty: 2 }
  await post('/wms/doc/book', paper)
  // The return of 2 lowers the part beyond the order first: 3 units, or 300, are left, and the
  // order's own 10 are still billed at 1000 below.
  expect(await waiting()).toEqual({ [no]: 300 })
  expect(await post('/so/deliver', { order_id, goods: [] })).toMatchObject({ amount: 1000 })
  const { id } = await bill(300, [no])
  expect(await waiting()).toEqual({})
  await post('/ar/del', { id })
  // Deleting brings back 300 and not 500, since the 2 returned units stay returned.
  expect(await waiting()).toEqual({ [no]: 300 })
})

test('goods that leave for an order after its early end are billed with it, and only what is beyond it by itself', async () => {
  const { post, get, stocked, customer } = await openBooks(app, 7898)
  const sku = await stocked('钢板', 20)
  const party = await customer('远帆机械')
  const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty: 10, price: 10 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const ship = async (qtyN: number) => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 张`, amount: qtyN * 10 }
    const sent = { party, order, ...goods, carrier: '', st: '已发货', confirmed: true }
    return (await post('/sales/shipment/save', sent)).no as string
  }
  // A pair: what the order itself has unbilled, then the amounts that wait outside it.
  const waiting = async () => [
    (await get(`/so/detail?id=${order_id}`)).unbilled,
    (await get('/fin/unbilled')).map(({ amount }: any) => amount),
  ]
  await ship(4)
  await post('/so/deliver', { order_id, goods: [], close: true, confirmed: true })
  await ship(3)
  // The order was closed after 4 of its 10 units, so 3 more still fall within it: 30 for the
  // order, nothing beyond.
  expect(await waiting()).toEqual([30, []])
  const last = await ship(5)
  // 12 units have left by now. The order takes the 6 that it lacked after the first delivery, 60
  // in all, and the 2 beyond it wait as 20.
  expect(await waiting()).toEqual([60, [20]])
  await post('/wms/doc/book', {
    kind: '入库',
    sku,
    wh: 'WH-02',
    loc: '',
    rel: '',
    by: '',
    order: last,
    qty: 2,
  })
  // The 2 returned units come off the part beyond the order, although the shipment also held units
  // for it, so the 60 stay.
  expect(await waiting()).toEqual([60, []])
})
