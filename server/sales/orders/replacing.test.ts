/** A customer sends cracked pieces back, and gets others for them. */
import { afterAll, expect, test, vi } from 'vitest'
import { sum } from '../../../api/money'
import { offersFrom } from '../../../api/sales/orders/goods'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { ORDERS } from './orders'
import { SHIPMENTS } from './records'
import { onlyPaidPieces } from './upgrades'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/**
 * Each company buys 2000 kg of clay at 2, needs 1 kg for a jar, and has an order for 1000 jars at
 * 10. The helpers returned are bound to that one order and read its state anew at each call.
 */
async function openPottery(company: number) {
  const books = await openBooks(app, company)
  const { post, get, inside, months } = books
  const { sku: clay } = await post('/mat/save', material({ name: '瓷土', unit: 'kg', price: 2 }))
  await books.buy(await books.supplier('高岭矿业'), clay, 2000, 2, 'WH-01')
  const jar = { product_code: 'CG', product_name: '瓷罐' }
  await post('/cost/bom/save', { ...jar, sku: clay, mat_name: '', qty: 1, loss_pct: 0 })
  const party = await books.customer('茶庄')
  const items = [{ ...jar, unit: '只', qty: 1000, price: 10 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const jars = { sku: 'CG', wh: 'WH-02', loc: '', rel: '报废', by: '' }
  const paper = (kind: string, qty: number, order = '', answers = {}) =>
    post('/wms/doc/book', { ...jars, kind, qty, order, ...answers })
  return {
    ...books,
    month: months[0],
    paper,
    deliver: (how: object = {}) => post('/so/deliver', { order_id, ...how }),
    replace: () => post('/so/replace', { order_id }),
    order: async () => (await get('/so/list')).list[0],
    line: async () => (await get(`/so/detail?id=${order_id}`)).items[0],
    offers: async () => offersFrom(await get(`/so/detail?id=${order_id}`)),
    // Takes the first shipment of the order, so it suits a return of goods from the first
    // delivery.
    sent: async () => (await inside((change) => SHIPMENTS.all(change, { of: order_no })))[0]!.no,
    // Adds up all shipments of the order, so a replacement that was charged by mistake would show
    // as more than 10 000.
    worth: async () =>
      sum(await inside((change) => SHIPMENTS.all(change, { of: order_no })), ({ amount }) => amount),
    async make(qty: number) {
      await post('/so/to-wo', { order_id })
      // Work orders of an earlier run stay in the detail; the filter passes over them, so that a
      // second `make` finishes the new one.
      const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos.filter(
        ({ status }: { status: number }) => status < 2,
      )
      await post('/wo/issue', { wo_id })
      await post('/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
    },
  }
}

// After 600 jars the order is still open and just gets longer lines; after 1000 it has ended, and
// `replace` has to reopen it.
test.each([
  ['goes on', 600],
  ['has ended', 1000],
])('what came back is sent once more, without a bill, where the order %s', async (_, first) => {
  // Gives the companies 7906 and 7910, so the two cases don't share any books.
  const pottery = await openPottery(7900 + first / 100)
  const { month, keep, make, deliver, replace, order, line, paper, sent } = pottery
  on(`${month}-05`)
  await make(1000)
  await deliver({ goods: [first] })
  await paper('入库', 50, await sent())
  expect(await order()).toMatchObject({ back: [{ qty: 50 }] })
  // Those that came back are thrown away, and not the good ones beside them.
  await paper('出库', 50, '', { twins: { 'kept CG WH-02': 'same' } })
  await replace()
  // The first call moved the 50 from `returned_qty` to `replaced`, so nothing is left to replace.
  await expect(replace()).rejects.toThrow('没有要补发的退货')
  // In both cases 1000 jars were made and 1050 are now to leave, hence 50 missing. The amount
  // stays, as the additional jars are free.
  expect(await order()).toMatchObject({ back: [], status: 1, missing: [{ qty: 50 }], amount: 10_000 })
  await make(50)
  await deliver()
  expect(await line()).toMatchObject({ qty: 1050, delivered_qty: 1050, replaced: 50 })
  expect(await order()).toMatchObject({ status: 3, amount: 10_000 })
  expect(await pottery.worth()).toBe(10_000)
  // The accountant is told of those that were thrown away.
  keep(month, { 1403: 4000 - 2000, 2202: -4000, 6401: 2000, 1122: 10_000, 6001: -10_000 })
  // The ledger has to agree with the hand-kept figures: 1050 jars left, but the revenue is 1000 ×
  // 10.
  await pottery.expectAlike()
})

test('cracked pieces that were thrown away before anybody inspected them keep no good ones from leaving', async () => {
  const { make, deliver, replace, offers, paper, sent } = await openPottery(7930)
  await make(1000)
  await deliver()
  await paper('入库', 50, await sent())
  await paper('出库', 50)
  await paper('入库', 80)
  await replace()
  // 80 good jars lie in the store and 50 are wanted. Were the 50 discarded ones still held back,
  // just 30 could be offered.
  expect(await offers()).toMatchObject([{ qty: 50 }])
})

test('of a return that was mistyped, only what really came back is kept from leaving', async () => {
  const { get, post, make, deliver, line, paper, sent } = await openPottery(7940)
  await make(1000)
  await deliver({ goods: [600] })
  await paper('入库', 90, await sent())
  const [{ id }] = (await get('/wms/docs')).list
  // This corrects part of the paper and doesn't withdraw it whole, so what is held back for
  // inspection has to shrink with it.
  await post('/wms/doc/undo', { id, qty: 9 })
  await deliver()
  // The 400 good jars that remained after the first 600 have all left. With 90 still held back,
  // the line would fall short of 1000.
  expect(await line()).toMatchObject({ delivered_qty: 1000 })
})

test('what replaces other goods costs nothing on the store’s paper either', async () => {
  const { make, deliver, replace, order, paper, sent, worth } = await openPottery(7950)
  await make(1000)
  await deliver()
  await paper('入库', 50, await sent())
  await replace()
  await make(50)
  const { order_no } = await order()
  // The paper cites the order and not the shipment, so these jars leave as a delivery, without
  // `/so/deliver`.
  await paper('出库', 50, order_no)
  // Charging the 50 jars would make this 10 500.
  expect(await worth()).toBe(10_000)
})

test('goods that are refunded aren’t sent once more', async () => {
  const { get, post, make, deliver, replace, order, paper, sent } = await openPottery(7920)
  await make(1000)
  await deliver()
  await paper('入库', 50, await sent())
  const [bill] = (await get('/ar/list')).list
  // The bill falls by 300, which pays for 30 of the 50 returned jars at 10 each.
  await post('/ar/save', { id: bill.id, was: { amount: 10_000 }, now: { amount: 9700 } })
  // The 20 jars that weren't refunded can still be replaced; a customer doesn't get both money and
  // goods for the same jar.
  expect(await order()).toMatchObject({ back: [{ qty: 20 }] })
  await replace()
  expect(await order()).toMatchObject({ back: [], missing: [{ qty: 20 }] })
})

test.each([
  ['replaced', 7971, 10_000],
  ['refunded', 7972, 9500],
])(
  'after some jars from the stock were %s, they have earned what their customer pays',
  async (how, company, earned) => {
    const { get, post, inside, deliver, replace, order, paper, sent } = await openPottery(company)
    const fresh = { name: '瓷罐', unit: '只' }
    // These jars come from the shelf and not from a work order, so their revenue has to be told
    // from what was sold.
    await inside((change) => stockShelf(change, [{ sku: 'CG', wh: 'WH-02', qty: 1100, fresh }]))
    const { order_no } = await order()
    await paper('出库', 1000, order_no)
    await deliver({ goods: [] })
    await paper('入库', 50, await sent())
    if (how === 'replaced') {
      await replace()
      await paper('出库', 50, order_no)
    } else {
      const [{ id, amount }] = (await get('/ar/list')).list
      // 50 jars at 10 each are refunded, which leaves 9500.
      await post('/ar/save', { id, was: { amount }, now: { amount: amount - 500 } })
    }
    expect((await get('/prod/wo/margins')).total.revenue).toBe(earned)
    // 1000 jars where they were replaced, 950 where they were refunded.
    const qty = earned / 10
    expect((await inside((change) => ORDERS.get(change, order_no)))!.sold).toMatchObject([{ qty }])
    const upgraded = await inside(async (change) => {
      const row = (await ORDERS.get(change, order_no))!
      // Puts in 1050, a count that takes the free jars for paid ones, to see that `onlyPaidPieces`
      // brings it back to the paid pieces.
      await ORDERS.put(change, { ...row, sold: row.sold!.map((line) => ({ ...line, qty: 1050 })) })
      // The `after` given here does nothing, so whatever is handed to it is dropped.
      await onlyPaidPieces({ ...change, after: () => {} })
      return ORDERS.get(change, order_no)
    })
    expect(upgraded!.sold).toMatchObject([{ qty }])
  },
)

test('what was to replace other goods is owed to the customer again where the order ends before', async () => {
  const { get, post, make, deliver, replace, order, line, paper, sent } = await openPottery(7960)
  await make(1000)
  await deliver()
  await paper('入库', 50, await sent())
  await replace()
  await make(30)
  await deliver()
  const { id: order_id } = await order()
  // 30 of the 50 replacements have left. `endReplacing` takes the other 20 off the line and counts
  // them as returned again.
  await post('/so/deliver', { order_id, close: true, confirmed: true }, 'manager')
  expect(await order()).toMatchObject({ amount: 10_000, back: [{ qty: 20, unit: '只' }] })
  const { list } = await get('/notice/list')
  expect(list).toContainEqual(expect.objectContaining({ title: '↩ 客户退货不再补发，请核对应收和发票' }))
  // The customer would rather have the jars after all.
  await replace()
  await make(20)
  await deliver()
  // The early end lowered `replaced` from 50 to 30, and the second `replace` raised it to 50
  // again; the line's quantity went from 1050 to 1030 and back.
  expect(await line()).toMatchObject({ qty: 1050, delivered_qty: 1050, replaced: 50, amount: 10_000 })
  // One bill has stood unchanged throughout, since none of these steps refunded or charged
  // anything.
  expect((await get('/ar/list')).list).toMatchObject([{ amount: 10_000 }])
})

test('what replaces other goods leaves without a bill, also before the rest of its order', async () => {
  const { get, make, deliver, replace, order, paper, sent } = await openPottery(7970)
  await make(1000)
  await deliver({ goods: [600] })
  await paper('入库', 50, await sent())
  await replace()
  const billed = async () => (await get('/ar/list')).sum.total
  await deliver({ goods: [50] })
  // `replaced` noted in `paidFirst` that 600 jars had left before, so the next 50 are the free
  // ones.
  expect(await billed()).toBe(6000)
  await deliver({ goods: [10] })
  // The replacements are all sent by now, so these 10 jars are billed at 10 each.
  expect(await billed()).toBe(6100)
  // They have left by then, so an early end owes the customer none.
  await deliver({ goods: [], close: true, confirmed: true })
  // 660 jars have left, of which 610 are paid for; the amount of the order falls to that.
  expect([await billed(), await order()]).toMatchObject([6100, { status: 3, amount: 6100, back: [] }])
})
