/*
 * These tests follow the cost of material and work from the draw to the sale. They go through the
 * app's endpoints as users would: draw steel, report, receive, deliver, then read the trial
 * balance, the vouchers or the margins. `openOrder` opens a plant with a sales order and a work
 * order, and `newOrder` adds further orders to the same plant. Steel costs ¥8 a kilogram and a
 * shelf takes one kilogram unless a test says otherwise, so most figures are multiples of eight.
 * The order of steps matters, since many tests change a cost after the goods have moved on.
 */
import { expect, test } from 'vitest'
import type { DataOf } from '../../../api/contract'
import { sum } from '../../../api/money'
import type { Margin } from '../../../api/production/orders/costs'
import { SO } from '../../../api/sales/orders/states'
import { thisMonth } from '../../../api/times'
import type { Batch } from '../../../api/warehouse/batches'
import { shareTestApp } from '../../testing/app'
import { newInvoice } from '../../testing/materials'
import { openPlant, WORKER } from '../../testing/plant'
import { valueOf } from '../../warehouse/costs/values'
import { costOfMade } from './made-goods'

const app = await shareTestApp()
/**
 * Raised before each use, so every plant gets a fresh company in the shared app and no test meets
 * another's stock or bookings.
 */
let companies = 9600
const CUSTOMER = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
const STEEL = { sku: 'M-1', kind: '原料', name: '钢材', qty: 1, unit: 'kg', basis: 'batch' }

type Plant = Awaited<ReturnType<typeof openPlant>>

/** A store's paper for some shelves, which names their order. */
const paper = ({ post }: Plant, kind: string, qty: number, order: string) =>
  post('/wms/doc/book', { kind, sku: 'G-1', wh: 'WH-02', qty, loc: '', rel: '', by: '', order })

/** What is in production, and what sales have cost. */
async function booked({ get }: Plant) {
  // Both figures are closing balances of the current month. An account that the trial balance
  // doesn't list counts as 0.
  const { list }: DataOf<'GET /fin/trial'> = await get(`/fin/trial?period=${thisMonth()}`)
  return ['5001', '6401'].map((own) => list.find(({ code }) => code === own)?.end ?? 0)
}

/** An order of 100 shelves, whose steel costs ¥8 a piece. */
async function openOrder(ins?: object[], ...others: string[]) {
  // Without `ins` the plant gets one plain step. With it, the first step and each further one name
  // the same materials.
  const steps = [ins ? { ins } : {}, ...others.map((name) => ({ name, ins }))]
  return newOrder(await openPlant(app, ++companies, '货架', steps), ins)
}

/**
 * `ordered` is the sales order's quantity and `qty` that of each work order. Tests that make goods
 * twice for one order raise `ordered`, such as 30 ordered and 10 a work order.
 */
async function newOrder(
  plant: Plant,
  ins?: object[],
  { qty, unit, ordered = qty }: { qty: number; unit: string; ordered?: number } = { qty: 100, unit: '件' },
) {
  const { post, get, pick, rt } = plant
  const items = [{ product_code: 'G-1', product_name: '货架', unit, qty: ordered, price: 50 }]
  const head = { customer_id: 0, customer_name: '店', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const plan = {
    order: order_no,
    rt: ins && rt,
    qty,
    unit,
    machine: '',
    team: '',
    plan: '',
    due: '',
  }
  // Each call saves a new work order from the same plan, so its helpers are bound to a number of
  // their own. The routing goes along only where the test has named materials.
  async function work() {
    const { no } = await post('/prod/wo/save', plan)
    const own = {
      no,
      pick: (qty: number) => pick(no, qty),
      report: (qty: number) => post('/prod/wo/report', { no, qty }),
      receive: (qty: number) => post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' }),
    }
    /** So many shelves, of so much steel. */
    async function make(qty: number, kg = qty) {
      // The draw comes first, so the pieces have a cost by the time they are received. `make(10,
      // 90)` gives ten shelves that cost ¥720 together.
      await own.pick(kg)
      await own.report(qty)
      await own.receive(qty)
    }
    return { ...own, make }
  }
  return {
    ...plant,
    plant,
    ...(await work()),
    /** Another one like it, for the same order. */
    work,
    // `more` is spread last, so a test can replace the goods too: `goods: []` closes an order
    // without sending anything.
    deliver: (qty: number, more?: object) => post('/so/deliver', { order_id, goods: [qty], ...more }),
    /** What the deliveries have cost so far. */
    async sold() {
      const { list }: DataOf<'GET /fin/voucher/list'> = await get(`/fin/voucher/list?period=${thisMonth()}`)
      const lines = list.toReversed().flatMap(({ items }) => items)
      // One figure for each voucher line on 6401 instead of a total, so a test can compare the
      // deliveries with each other.
      return lines.flatMap(({ subject_code, debit }) => (subject_code === '6401' ? debit : []))
    },
  }
}

test('equal deliveries cost the same, though their material is drawn bit by bit, and no bill names it', async () => {
  const { pick, report, receive, deliver, sold } = await openOrder()
  for (const _ of [1, 2, 3, 4]) {
    await pick(25)
    await report(25)
    await receive(25)
    await deliver(25)
  }
  // Each round draws 25 kg, which is ¥200. No delivery may be charged by the planned 100 pieces
  // while just a part of the steel is there.
  expect(await sold()).toEqual([200, 200, 200, 200])
})

test.each([
  // What the first order took for 100 pieces, in which unit it counted them, and what the second one makes of as many kilograms.
  [100, '件', 100, '件', 100],
  [103, '件', 100, '件', 100],
  [97, '件', 100, '件', 100],
  [100, '个', 100, '件', 100],
  [103, '件', 8, '箱(10件)', 80],
])(
  'after %i kg for 100 %s, equal deliveries of %i %s cost the same, with all %i kg drawn at the start',
  async (took, counted, qty, unit, drawn) => {
    // Both orders share one plant, so what the first used for a piece is known when the second is
    // costed. Its 97 or 103 kg for 100 pieces must not tilt the second's deliveries.
    const plant = await openPlant(app, ++companies)
    const first = await newOrder(plant, undefined, { qty: 100, unit: counted })
    await first.pick(took)
    await first.report(100)
    const { pick, report, receive, deliver, sold } = await newOrder(plant, undefined, { qty, unit })
    await pick(drawn)
    for (const _ of [1, 2, 3, 4]) {
      await report(qty / 4)
      await receive(qty / 4)
      await deliver(qty / 4)
    }
    // A quarter of the steel at ¥8 a kilogram is `drawn * 2`. For eight boxes of ten, 80 kg are
    // drawn, and each delivery of two boxes costs ¥160.
    expect(await sold()).toEqual(Array(4).fill(drawn * 2))
  },
)

test('where the routing names the material, the first delivery leaves the others what was drawn for them', async () => {
  const { pick, report, receive, deliver, sold } = await openOrder([STEEL])
  await pick(100)
  await report(25)
  await receive(25)
  await deliver(25)
  // All 100 kg are drawn, but 25 pieces need just 25 kg by the routing. The delivery costs ¥200,
  // and ¥600 wait for the other 75.
  expect(await sold()).toEqual([200])
})

test('pieces that have passed the first step alone keep the material that was drawn for them', async () => {
  // The routing names screws without a `sku`, so it says nothing of the steel that is drawn. The
  // cost has to follow the pieces.
  const { pick, post, rt, no, receive, deliver, sold } = await openOrder(
    [{ ...STEEL, sku: '', name: '螺丝' }],
    '装配',
  )
  await pick(100)
  // All 100 pieces pass the first step at once, and the second step lets them through in fours of
  // 25. The first 25 received must not take the steel of the 75 still between the steps.
  await post('/proc/report', { rt, step: 1, qty: 100, wo: no, by: WORKER })
  for (const _ of [1, 2, 3, 4]) {
    await post('/proc/report', { rt, step: 2, qty: 25, wo: no, by: WORKER })
    await receive(25)
    await deliver(25)
  }
  expect(await sold()).toEqual([200, 200, 200, 200])
})

test('goods that were received without a report bear their part of the cost', async () => {
  const { pick, receive, deliver, sold, post, no, operation } = await openOrder([
    { ...STEEL, sku: '', name: '螺丝' },
  ])
  await pick(125)
  const { id } = await operation(no, 0)
  await post('/prod/op/start', { no, id })
  await post('/prod/op/report', { no, id, qty: 40 })
  await post('/prod/op/done', { no, id })
  await receive(100)
  await deliver(50)
  // 125 kg cost ¥1000 and 100 pieces came in, so 50 of them cost ¥500. The 40 that were reported
  // don't set the share.
  expect(await sold()).toEqual([500])
})

test('equal deliveries cost the same, though more was made than ordered', async () => {
  const { pick, report, receive, deliver, sold } = await openOrder()
  await pick(120)
  await report(100)
  await receive(120)
  for (const _ of [1, 2]) await deliver(50)
  // ¥960 over the 120 pieces received is ¥8 each. Shared over the 100 ordered, a delivery would
  // cost ¥480.
  expect(await sold()).toEqual([400, 400])
})

// The first column after the name is the place in the list of sent goods, which has the newest
// first. The last is what stays sold: if the first delivery comes back, the second's 100 kg remain
// at ¥800, otherwise the first's 10 kg at ¥80.
test.each([
  ['first', 1, 800],
  ['second', 0, 80],
])(
  'what comes back of the %s delivery belongs to its batch, and costs what that does, also once the second has cost more',
  async (_, at, cost) => {
    const plant = await openPlant(app, ++companies)
    const { get, deliver, work, ...first } = await newOrder(plant, undefined, {
      qty: 10,
      unit: '件',
      ordered: 30,
    })
    const second = await work()
    const there = async () =>
      (await get('/inv/batch')).list.flatMap((batch: Batch) => (batch.qty ? batch.batch_no : []))
    const made: string[] = []
    for (const { pick, report, receive } of [first, second]) {
      await pick(10)
      await report(10)
      await receive(10)
      // Each order's goods leave before the next are made, so just one batch has stock here.
      // Putting it in front keeps `made` newest first, in step with the list of sent goods.
      made.unshift(...(await there()))
      await deliver(10)
    }
    const { no: order } = (await get('/wms/sent?sku=G-1'))[at]
    await paper(plant, '入库', 10, order)
    expect(await there()).toEqual([made[at]])
    // The second order's pieces are finished and sent by now, so these 90 kg have to reach goods
    // that have already left the work order.
    await second.pick(90)
    expect(await booked(plant)).toEqual([0, cost])
  },
)

test('an order that is sent from the stock bears its goods, and the work on them that is told later', async () => {
  const { plant, no, pick, report, receive } = await openOrder()
  const { post, get } = plant
  await pick(100)
  await report(100)
  await receive(100)
  const { id: party } = await post('/bizdata/customer/save', { ...CUSTOMER, n: '远山' })
  const items = [{ product_code: 'G-1', product_name: '货架', unit: '件', qty: 40, price: 50 }]
  // The customer's id has two characters before its number, and the sales order wants the number
  // alone.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await post('/so/save', { ...head, items })
  const goods = { sku: 'G-1', whId: 'WH-02', loc: '', qtyN: 20, qty: '20 件', amount: 1000 }
  await post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货', confirmed: true })
  const rows = async () =>
    (await get('/prod/wo/margins')).rows.map((row: Margin) => [
      row.no,
      row.revenue,
      row.material,
      row.operations,
    ])
  // The other customer's order has no work order, so its row has an empty number. It bears 20 of
  // the 100 shelves, ¥160 of ¥800.
  expect(await rows()).toEqual([
    ['', 1000, 160, 0],
    [no, 5000, 640, 0],
  ])
  const was = { stdH: 0, actH: 0, laborRate: 45, machRate: 0 }
  await post('/prod/op/hours', { no, id: 0, was, now: { ...was, actH: 10 } })
  // Ten hours at ¥45 are ¥450, told after the goods were shipped. They divide like the material:
  // 90 for the 20 shelves, 360 for the 80.
  expect(await rows()).toEqual([
    ['', 1000, 160, 90],
    [no, 5000, 640, 360],
  ])
})

test('an order bears what others have done for it, and no goods that it no longer waits for or that somebody else has got', async () => {
  const { plant, no, pick, report, receive, deliver } = await openOrder()
  const { post, get } = plant
  const { order } = await plant.order(no)
  await pick(100)
  await report(100)
  await receive(100)
  const costs = async () => (await get('/prod/wo/margins')).rows.map((row: Margin) => [row.no, row.material])
  expect(await costs()).toEqual([[no, 800]])
  const bill = { seller: '宏光电镀', number: '20260001', amount: 200, tax: 26, category: '加工费' }
  const { id } = await post('/fin/invoice/save', newInvoice(bill))
  await post('/fin/invoice/to-voucher', { ids: [id], uses: { [id]: `order ${order}` } })
  // The plating bill adds its net ¥200 to the order's ¥800. The tax of 26 is no cost.
  expect(await costs()).toEqual([[no, 1000]])
  const { id: party } = await post('/bizdata/customer/save', { ...CUSTOMER, n: '远山' })
  const goods = { sku: 'G-1', whId: 'WH-02', loc: '', qtyN: 40, qty: '40 件', amount: 2000 }
  await post('/sales/shipment/save', {
    party,
    order: '',
    ...goods,
    carrier: '',
    st: '已发货',
    confirmed: true,
  })
  // A shelf now costs ¥10. The 40 that went to somebody else take ¥400 with them.
  expect(await costs()).toEqual([[no, 600]])
  await deliver(10, { close: true, confirmed: true })
  // The order is closed with ten shelves delivered, so it bears ¥100. The 50 left over are stock
  // that it no longer waits for.
  expect(await costs()).toEqual([[no, 100]])
})

/** All that was drawn last was a mistake. */
async function undraw({ post, get }: Plant) {
  // The newest paper for the steel comes first in the list. Call this before anything else is
  // drawn, or it undoes another draw.
  const { list } = await get('/wms/docs?sku=M-1')
  await post('/wms/doc/undo', { id: list[0].id })
}

test('goods that came back while they had cost nothing bear their part of what is drawn for them later', async () => {
  const { plant, pick, make, deliver } = await openOrder()
  await make(10)
  await deliver(10)
  await undraw(plant)
  const [{ no }] = await plant.get('/wms/sent?sku=G-1')
  await paper(plant, '入库', 4, no)
  expect(await booked(plant)).toEqual([0, 0])
  await pick(10)
  // Ten kilograms make ¥80 for ten shelves. Six are still sold, at ¥48, and the four that came
  // back carry ¥32 into the store.
  expect(await booked(plant)).toEqual([0, 48])
})

test('goods that are mended and come back once more cost the sale nothing', async () => {
  const plant = await openPlant(app, ++companies)
  const order = await newOrder(plant, undefined, { qty: 10, unit: '件', ordered: 20 })
  await order.make(10)
  await order.deliver(10)
  await (await order.work()).make(10, 90)
  const [{ no }] = await plant.get('/wms/sent?sku=G-1')
  await paper(plant, '入库', 10, no)
  expect(await booked(plant)).toEqual([0, 0])
  await paper(plant, '出库', 10, no)
  // The returned ten bring back their ¥80 and lie beside ten that cost ¥720. Together that is ¥40
  // a piece, so sending ten costs ¥400.
  expect(await booked(plant)).toEqual([0, 400])
  await paper(plant, '入库', 10, no)
  // The second return has to take back the ¥400 that was charged last, not the ¥80 of the first
  // delivery.
  expect(await booked(plant)).toEqual([0, 0])
})

test('a rest of goods that have cost nothing so far comes back for nothing, though dearer ones lie there', async () => {
  const plant = await openPlant(app, ++companies)
  const order = await newOrder(plant, undefined, { qty: 10, unit: '件', ordered: 20 })
  await order.make(10)
  await undraw(plant)
  const cupboard = await plant.dispatch('柜子', 1)
  // The shelves go to the cupboard's work order while their steel is undone, so they leave at no
  // cost.
  await paper(plant, '出库', 10, cupboard)
  await (await order.work()).make(10)
  await paper(plant, '入库', 4, cupboard)
  // Ten shelves at ¥8 now lie in the store. Were the four valued like them, ¥32 would leave
  // production that had never gone in.
  expect(await booked(plant)).toEqual([0, 0])
})

test('of an order that has ended, what its work order drew in vain is the cost, and no longer in production', async () => {
  const { plant, no, pick, report, deliver } = await openOrder()
  await pick(100)
  await report(50)
  await deliver(0, { goods: [], close: true, confirmed: true })
  // Closing the sales order alone moves nothing: the whole ¥800 is still in production until the
  // work order is ended too.
  expect(await booked(plant)).toEqual([800, 0])
  await plant.post('/prod/wo/received', { no, confirmed: true })
  expect(await booked(plant)).toEqual([0, 800])
})

test.each([
  ['the company’s own order', 'production', true, 0],
  ['the company’s own order', 'the chain', true, 0],
  ['an order that ended early', 'production', false, 32],
  ['an order that ended early', 'the chain', false, 32],
])(
  'goods for %s, made by %s, never came in, so their material is in production again',
  async (_, by, own, sold) => {
    const plant = await openPlant(app, ++companies)
    const { post, get, pick } = plant
    const items = [{ product_code: 'G-1', product_name: '货架', unit: '件', qty: 10, price: 50 }]
    const head = { own, customer_id: 0, customer_name: '店', order_date: '', deliver_date: '' }
    const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
    const plan = { order, qty: 10, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } =
      by === 'production' ? await post('/prod/wo/save', plan) : await post('/so/to-wo', { order_id })
    // An order that went through the chain lists its work order here. One saved in production
    // isn't listed, so the defaults apply, and a `wo_id` of 0 picks the production endpoints
    // below.
    const [{ id: wo_id = 0, wo_no = no } = {}] = (await get(`/so/detail?id=${order_id}`)).wos
    await pick(wo_no, 10)
    // Two receipts of different size, so that the paper of six can be found by its quantity and
    // undone alone.
    for (const qty of [4, 6])
      if (wo_id) await post('/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
      else {
        await post('/prod/wo/report', { no, qty })
        await post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
      }
    if (!own) await post('/so/deliver', { order_id, goods: [4], close: true, confirmed: true })
    const { list } = await get('/wms/docs?sku=G-1')
    await post('/wms/doc/undo', { id: list.find(({ qty }: { qty: number }) => qty === 6).id })
    // Six shelves are unmade again, and their ¥48 go back into production. Where the order was
    // closed, the four delivered stay sold at ¥32.
    expect(await booked(plant)).toEqual([48, sold])
    const { order: after } = await get(`/so/detail?id=${order_id}`)
    // The company's own order waits for its goods again, while one that was closed stays as sent.
    expect(after.status).toBe(own ? SO.making : SO.sent)
  },
)

test('goods that their own work order mends come in again at what they have left with', async () => {
  const dear = await openOrder()
  const { plant } = dear
  const { post, get } = plant
  const own = await newOrder(plant)
  // These shelves cost ¥24 each, against ¥8 for those of the other order, so the store holds goods
  // of two prices when some are taken out for mending.
  await dear.make(100, 300)
  await own.pick(100)
  await own.report(60)
  await own.receive(50)
  await own.receive(10)
  const { list: received } = await get('/wms/docs?sku=G-1')
  await post('/prod/wo/pick', { no: own.no, sku: 'G-1', wh: 'WH-02', qty: 40, by: '' })
  // These had never come.
  await post('/wms/doc/undo', { id: received[0].id })
  await own.report(80)
  // With the receipt of ten undone, 50 are in. Another 90 make 140: the 100 of the plan and the 40
  // that were mended.
  await own.receive(90)
  const costs = async () => {
    const [inWork] = await booked(plant)
    return [inWork, sum((await get('/prod/wo/margins')).rows, ({ material }: Margin) => material)]
  }
  // ¥2400 and ¥800 were drawn in all. Mending may move cost between the orders but neither add to
  // it nor leave any in production.
  expect(await costs()).toEqual([0, 3200])
  // The mended ones were dearer than anybody knew.
  await own.pick(100)
  // Another 100 kg bring ¥800, which must reach the goods in full although all of them have been
  // received.
  expect(await costs()).toEqual([0, 4000])
})

test('what two work orders mend of the same goods by turns follows what either of them has taken', async () => {
  const one = await openOrder()
  const { plant } = one
  const other = await newOrder(plant)
  // Both orders put shelves into the same store and take some out again, so the cost of each
  // depends on the other's. Four rounds make that dependence circular several times over.
  for (const { no, make } of [one, other, one, other, one, other, one, other]) {
    await make(20)
    await plant.post('/prod/wo/pick', { no, sku: 'G-1', wh: 'WH-02', qty: 10, by: '' })
  }
  await one.pick(60)
  for (const { no } of [one, other])
    expect(await plant.inside((change) => costOfMade(change, no))).toMatchObject({ more: new Map() })
})

test('what is found on an empty shelf has no work on it, also once fewer hours are told of the others', async () => {
  const { plant, no, make, deliver } = await openOrder()
  const { post, get } = plant
  await make(100)
  const hours = { stdH: 0, actH: 0, laborRate: 45, machRate: 0 }
  await post('/prod/op/hours', { no, id: 0, was: hours, now: { ...hours, actH: 10 } })
  await deliver(100)
  const found = { kind: '入库', sku: 'G-1', wh: 'WH-02', qty: 2, loc: '', rel: '找回', by: '' }
  await post('/wms/doc/book', found)
  await post('/prod/op/hours', { no, id: 0, was: { ...hours, actH: 10 }, now: { ...hours, actH: 5 } })
  // All 100 shelves with work on them are gone, so the two found ones hold none. Taking ¥225 off
  // again must not push their value below zero either.
  expect((await plant.inside((change) => valueOf(change, 'G-1'))).work).toBe(0)
  expect((await get('/prod/wo/margins')).rows).toMatchObject([{ no, operations: 225 }])
})

test('fewer hours than were told are less work on the goods that bear it', async () => {
  const { plant, no, pick, report, receive } = await openOrder()
  const { post, get } = plant
  await pick(100)
  await report(100)
  await receive(90)
  const hours = { stdH: 0, actH: 0, laborRate: 45, machRate: 0 }
  await post('/prod/op/hours', { no, id: 0, was: hours, now: { ...hours, actH: 10 } })
  await receive(10)
  await post('/prod/op/hours', { no, id: 0, was: { ...hours, actH: 10 }, now: { ...hours, actH: 5 } })
  // The hours were told with 90 shelves in the store, and ten more came before they were halved.
  // Five hours at ¥45 are left, ¥225, and the material keeps its ¥800.
  expect((await get('/prod/wo/margins')).rows).toMatchObject([{ no, material: 800, operations: 225 }])
})

test('an order bears what it has got, also where its own work order has drawn nothing', async () => {
  const plant = await openPlant(app, ++companies)
  for (const _ of [1, 2]) {
    const { pick, report, receive } = await newOrder(plant)
    await pick(100)
    await report(100)
    await receive(100)
  }
  await undraw(plant)
  const { rows } = await plant.get('/prod/wo/margins')
  // Undoing the second draw leaves ¥800 for 200 shelves that lie together. Each order bears its
  // 100 at ¥4, also the one with no steel of its own.
  expect(rows.map(({ material }: Margin) => material)).toEqual([400, 400])
})
