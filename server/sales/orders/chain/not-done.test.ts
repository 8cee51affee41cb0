/** Goods that came into the store before they are done, as they are plated before they are packed. */
import { expect, test } from 'vitest'
import type { ServerNotice } from '../../../../api/messaging/notices'
import type { Fitting, ListedOrder } from '../../../../api/sales/orders/chain'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { OUTSIDE } from '../../../../api/warehouse/wanted'
import { shareTestApp } from '../../../testing/app'
import { newInvoice, newSupplier } from '../../../testing/materials'
import { openPlant } from '../../../testing/plant'

/**
 * Both tests run against this one app, each opening a plant under its own number.
 */
const app = await shareTestApp()

test('an order offers 发货 for what is packed, and not for what waits for the plater, is there, or is to be packed', async () => {
  const { post, get, pick, ways, rt } = await openPlant(app, 7790, '拉手', [{}, { name: '包装', rate: 2 }])
  const items = [{ product_code: '', product_name: '拉手', unit: '件', qty: 100, price: 20 }]
  const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
  const { id, order_no: order } = await post('/so/save', { ...head, items })
  const plan = { order, rt, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await pick(no)
  // All 100 pass the first operation and none the second, 包装, so the receipt below comes before
  // the work is done.
  await ways.工序报工(100, no, 1)
  const receipt = { no, wh: 'WH-02', loc: '', quality: '合格', twins: { [`early ${no}`]: 'same' } }
  // The order's line has no product code. The receipt answers with the code that the goods are
  // kept under, and the later papers and the second order need it.
  const { sku } = await post('/prod/wo/receive', { ...receipt, qty: 100 })
  // Reads the list afresh at each call, since every booking in between may change both the state
  // and the flag.
  const stateOf = async () => {
    const { status, ready } = (await get('/so/list')).list.find((each: ListedOrder) => each.id === id)
    return [SO_STATES[status as 0].name, ready]
  }
  const isReady = async () => (await stateOf())[1]
  const deliver = () => post('/so/deliver', { order_id: id })

  expect(await stateOf()).toEqual(['生产中', false])
  await expect(deliver()).rejects.toThrow('还有工序没做完')
  const paper = { sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  // The later rel overrides the empty one in the shared paper, so the goods leave for the plater
  // by name.
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 100, rel: '宏光电镀', order: OUTSIDE })
  expect(await isReady()).toBe(false)
  // The number of the outgoing paper ties each return to what was sent: first 70 of the 100, later
  // the other 30.
  const [out] = await get(`/wms/sent?sku=${sku}`)
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 70, order: out.no })
  expect(await isReady()).toBe(false)
  // Another order for the same product gets none of what isn't packed.
  const other = { ...items[0], product_code: sku, qty: 30 }
  // It asks for 30, fewer than the 70 that lie in the store, so a mere lack of quantity can't
  // explain why it is offered nothing.
  const { id: second } = await post('/so/save', { ...head, items: [other] })
  const offered = async () =>
    (await get(`/so/detail?id=${second}`)).goods.filter(({ heldBack }: Fitting) => !heldBack)
  expect(await offered()).toEqual([])
  await expect(post('/so/deliver', { order_id: second })).rejects.toThrow()

  await ways.工序报工(50, no, 2)
  expect(await isReady()).toBe(true)
  const { goods } = await get(`/so/detail?id=${id}`)
  // Of the 70 that are back 50 are packed, which leaves 20 undone, and 30 are still out. Matching
  // an array checks its length too, so a further lot would fail here.
  expect(goods).toMatchObject([{ qty: 50 }, { qty: 20, heldBack: '未做完' }, { qty: 30, heldBack: '在途' }])
  // Only the 50 packed pieces go, at 20 each.
  expect(await deliver()).toMatchObject({ amount: 1000 })
  expect(await isReady()).toBe(false)

  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 30, order: out.no })
  // These are the 20 that waited in the store and the 30 just returned. With them all 100 are
  // packed, though 50 have already been delivered.
  await ways.工序报工(50, no, 2)
  expect(await stateOf()).toEqual(['已完工', true])
  const told = (await get('/notice/list')).list.find(
    ({ title }: ServerNotice) => title === '📦 订单的货已入库',
  )
  expect(told.content).toContain('拉手 50 件，可以发货')
})

test('what is spoilt at the plater holds back none of the pieces that are packed, and the order’s costs name its bill', async () => {
  const { post, get, pick, ways, rt } = await openPlant(app, 7791, '拉手', [{}, { name: '包装', rate: 2 }])
  const items = [{ product_code: '', product_name: '拉手', unit: '件', qty: 100, price: 20 }]
  const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
  const { id, order_no: order } = await post('/so/save', { ...head, items })
  const plan = { order, rt, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await pick(no, 100)
  await ways.工序报工(100, no, 1)
  const receipt = { no, wh: 'WH-02', loc: '', quality: '合格', twins: { [`early ${no}`]: 'same' } }
  const { sku } = await post('/prod/wo/receive', { ...receipt, qty: 100 })
  const vid = `${(await post('/pur/vendor/save', newSupplier({ name: '宏光电镀' }))).id}`
  const paper = { sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 100, order: OUTSIDE, vid })
  const [out] = await get(`/wms/sent?sku=${sku}`)
  const settles = [{ no: out.no, qty: 60 }]
  // 50 pieces come back but 60 are settled, so 10 are spoilt and 40 are still at the plater.
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 50, order: out.no, settles })
  await ways.工序报工(50, no, 2)
  const line = async () => (await get(`/so/detail?id=${id}`)).items[0]
  // The 10 spoilt pieces no longer count as produced: 100 − 10 = 90. Of these 50 are packed, and
  // the other 40 are begun only.
  expect(await line()).toMatchObject({ produced_qty: 90, begun_qty: 40 })
  expect(await post('/so/deliver', { order_id: id })).toMatchObject({ amount: 1000 })

  const bill = newInvoice({ seller: '宏光电镀', number: '30999002', amount: 90, category: '电镀费' })
  const { id: invoice } = await post('/fin/invoice/save', bill)
  await post('/fin/invoice/to-voucher', { ids: [invoice], paid: { 宏光电镀: 'owed' } })
  // The goods alone come to 90 × 8 = 720, so a material cost above 790 must include more than 70
  // of the plater's 90.
  const [{ material, operations }] = (await get('/prod/wo/margins')).rows
  // 90 pieces of ¥8, and their plating but for what the spoilt ones bear; what was cut, and what is packed.
  expect(material).toBeGreaterThan(790)
  // That is 45 for the first operation and 100 for packing, 145 together; the first counts 90
  // pieces, not the 100 reported.
  expect(operations).toBeCloseTo(90 * 0.5 + 50 * 2)
})
