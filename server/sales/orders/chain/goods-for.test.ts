/** Which goods can go to the customer of an order, where they lie, and what keeps the others there. */
import { expect, test } from 'vitest'
import { type Offer, offersFrom } from '../../../../api/sales/orders/goods'
import { dayText } from '../../../../api/times'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { material, newStore } from '../../../testing/materials'
import { stockShelf } from '../../../testing/shelf'
import { stockAt, stockRows } from '../../../warehouse/stock/rows'

/**
 * The tests share one app. Each opens a company of its own in it, so stock and orders of one test
 * don't show up in another.
 */
const app = await shareTestApp()
/**
 * Counted up before use, so the first company is 7801. The numbers must stay apart from those of
 * other tests on the same app.
 */
let companies = 7800

type Order = Awaited<ReturnType<Awaited<ReturnType<typeof openCosmetics>>['order']>>

/**
 * Opens a company with two customers and returns the steps that the tests are built from. They go
 * through the endpoints, apart from `shelve` and `held`, which work on the stock directly.
 */
async function openCosmetics() {
  const company = await openCompany(app, ++companies)
  const { inside, post, get } = company
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '美妆行' })
  const { id: other } = await post('/bizdata/customer/save', { ...untyped, n: '药房' })
  // The price is 10 for each ordered unit, so a box of 24 costs as much as a single bottle.
  // Expected amounts below are the ordered quantity times 10. The customer's number is the party
  // id without its first two characters.
  async function order(qty: number, unit = '瓶', product_code = '', from = party) {
    const head = { customer_id: Number(from.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const item = { product_code, product_name: '面霜', unit, qty, price: 10 }
    const taken = await post('/so/save', { ...head, items: [item] })
    // Read anew at each call, as what can leave changes with every booking in between.
    const detail = () => get(`/so/detail?id=${taken.id}`)
    const offers = async () => offersFrom(await detail())
    return {
      ...taken,
      detail,
      offers,
      // Without `goods`, whatever is ready leaves. With an empty list nothing leaves, and the call
      // bills what has already gone.
      deliver: (body = {}) => post('/so/deliver', { order_id: taken.id, ...body }),
    }
  }
  /** By a work order of production, which stores its goods under a code of its own. */
  async function report(order_no: string, qty: number, planned = qty) {
    // `planned` may exceed `qty`, which leaves the work order with pieces still to report.
    const plan = {
      order: order_no,
      rt: '',
      qty: planned,
      unit: '瓶',
      machine: '',
      team: '',
      plan: '',
      due: '',
    }
    const { no } = await post('/prod/wo/save', plan)
    // The work order takes one unit of a material before anything is reported on it.
    const { sku } = await post('/mat/save', material({ name: '香精' }))
    const some = { sku, wh: 'WH-01', qty: 1, by: '' }
    await post('/wms/doc/book', { ...some, kind: '入库', loc: '', rel: '' })
    await post('/prod/wo/pick', { ...some, no })
    await post('/prod/wo/report', { no, qty })
    const store = { wh: 'WH-02', loc: '', quality: '合格' }
    // The result is a function that receives goods into the store, so a test can do that later and
    // in parts. It also carries the work order's number as `no`.
    return Object.assign((received: number) => post('/prod/wo/receive', { no, qty: received, ...store }), {
      no,
    })
  }
  // Puts stock in place without a document or a work order, so these goods belong to no order.
  const shelve = (sku: string, wh: string, qty: number) =>
    inside((change) =>
      stockShelf(change, [{ sku, wh, qty, fresh: { name: '面霜', unit: '瓶', cat: '成品' } }]),
    )
  // Gives undefined where the store has no row for the goods, and 0 where the row is used up.
  const held = async (sku: string, wh: string) => (await inside((change) => stockAt(change, sku, wh)))?.qty
  const drop = (sku: string, qty: number, wh = 'WH-02') =>
    post('/wms/doc/book', { kind: '出库', sku, wh, qty, loc: '', rel: '报废', by: '' })
  return { ...company, other, order, report, shelve, held, drop }
}

test('what lies at a dealer and expires first stays there, unless somebody chooses that store', async () => {
  const { post, order, shelve, held } = await openCosmetics()
  const { id: dealer } = await post('/wms/warehouse/save', newStore('杭州门店仓', '成品'))
  await shelve('C', dealer, 80)
  // Gives the dealer's 80 an expiry date in 30 days. Going by expiry alone would take them first.
  await post('/inv/batch/in', { sku: 'C', qty: 80, exp_date: dayText(30) })
  const { id: order_id, deliver, detail } = await order(100, '瓶', 'C')
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await detail()).wos
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  await deliver({ goods: [60] })
  // All 60 came from the 100 just made, and the dealer's 80 are untouched.
  expect([await held('C', 'WH-02'), await held('C', dealer)]).toEqual([40, 80])
  // Now the store is named, so 40 leave the dealer although 40 still lie in WH-02.
  await deliver({ goods: [40], wh: dealer })
  expect([await held('C', 'WH-02'), await held('C', dealer)]).toEqual([40, 40])
})

// The two runs swap which order is sent first, so the outcome can't hang on which was placed
// first.
test.each([
  [0, 1],
  [1, 0],
])(
  'whichever of two orders is sent first gets what lies near, and the other what was taken to a dealer',
  async (...turns) => {
    const { post, order, held } = await openCosmetics()
    const { id: dealer } = await post('/wms/warehouse/save', newStore('经销商仓', '成品'))
    // Five boxes of 24 are 120 bottles, so both orders need the same amount in different units.
    const orders = [await order(5, '箱(24瓶)', 'C'), await order(120, '瓶', 'C')]
    for (const { id: order_id, detail } of orders) {
      await post('/so/to-wo', { order_id })
      const [{ id: wo_id, qty: good_qty }] = (await detail()).wos
      await post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
    }
    // Finishing both work orders puts 240 into WH-02. Moving 120 away leaves just enough there for
    // one order.
    const moved = { sku: 'C', fromWh: 'WH-02', toWh: dealer, qty: 120, toLoc: '', note: '' }
    const { no } = await post('/wms/move/send', moved)
    const [first, second] = turns.map((turn) => orders[turn]!) as [Order, Order]
    // The first order takes the 120 that stayed, though half of the 240 was made for the other
    // one.
    await first.deliver()
    // The move has been sent and not received, so the second order's goods count as being on the
    // road.
    expect((await second.detail()).goods).toMatchObject([{ qty: 120, heldBack: '在途' }])
    await post('/wms/move/receive', { no })
    // After arrival they are in stock, yet a plain delivery refuses and names the store. Nothing
    // is made again, because the company still holds the goods.
    await expect(second.deliver()).rejects.toThrow('经销商仓有 面霜 120 瓶，要从那里发货，请先选择该仓')
    await second.deliver({ wh: dealer })
    expect([await held('C', 'WH-02'), await held('C', dealer)]).toEqual([0, 0])
  },
)

test('what production has made too many of is offered for the next order of the product', async () => {
  const { post, get, other, order, report } = await openCosmetics()
  const first = await order(10)
  const receive = await report(first.order_no, 10)
  // Reported goods that nobody has received are still in the workshop, and can't leave from there.
  expect((await first.detail()).goods).toMatchObject([{ ordered: 10, store: '车间', heldBack: '待入库' }])
  await receive(10)
  // Seven of the ten go, and the other three stay in the store under the first order.
  await first.deliver({ goods: [7] })
  const next = await order(5)
  // The three are offered to the next order while the first is still open, with `of` telling whose
  // they are.
  expect(await next.offers()).toMatchObject([{ qty: 3, of: first.order_no }])
  // The seven were billed when they left, so this call bills nothing more and just ends the order.
  // `confirmed` skips the question that closing may raise.
  await first.deliver({ goods: [], close: true, confirmed: true })
  expect(await next.offers()).toMatchObject([{ text: '成品仓有 成品·面霜 3 瓶', qty: 3, amount: 30 }])
  // Whoever would dispatch it to production reads so, too.
  expect((await get(`/prod/wo/draft?order=${next.order_no}`)).stocked).toBe('成品仓有 成品·面霜 3 瓶')
  // They may bear the first customer's print.
  const others = await order(5, '瓶', '', other)
  // The same three goods are offered to another customer too, with a note on whom they were made
  // for.
  const [{ text, sku }] = (await others.offers()) as [Offer]
  expect(text).toBe('成品仓有 成品·面霜 3 瓶（是为 美妆行 做的）')
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 3, qty: '3 瓶', amount: 30, carrier: '', st: '已发货' }
  const shipment = { party: other, order: others.order_no, ...goods }
  // Saving the shipment answers with a question instead of an error, so the user can decide.
  expect((await post('/sales/shipment/save', shipment)).question).toContain('是为 美妆行 做的')
  // Whoever orders them in boxes hears that none of these fit.
  expect((await order(2, '箱')).question).toContain('「成品·面霜」的库存按「瓶」计量')
})

// Both ways of correcting the mistake are run: undoing the receipt, and booking the goods out
// again.
test.each(['撤回', '出库'])(
  'what came into the wrong store is named with it, and gets to where it is sold at its cost by %s',
  async (way) => {
    const { post, get, order } = await openCosmetics()
    const { sku } = await post('/mat/save', material({ name: '面霜', unit: '瓶', price: 8 }))
    const { detail, offers } = await order(100, '瓶', sku)
    const book = (kind: '入库' | '出库', wh: string) =>
      post('/wms/doc/book', { kind, sku, wh, qty: 600, loc: '', rel: '', by: '' })
    await book('入库', 'WH-01')
    const lying = { name: '面霜', store: '原料仓', heldBack: '非成品仓' }
    // The 600 are split into the 100 that the order needs and 500 beyond it. Both parts are held
    // back, since the store isn't one for finished goods.
    expect((await detail()).goods).toMatchObject([
      { ...lying, ordered: 100 },
      { ...lying, qty: 500 },
    ])
    expect(await offers()).toEqual([])
    // The undo takes the first document of the list, which here is the receipt just booked.
    if (way === '出库') await book('出库', 'WH-01')
    else await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
    await book('入库', 'WH-02')
    expect(await offers()).toMatchObject([{ qty: 100, wh: 'WH-02' }])
    // 600 at a cost of 8 make 4,800. Neither correction may lose that cost or count it twice.
    expect(await get('/stock/summary')).toMatchObject({ value: 4800 })
  },
)

test('panes of another size are not offered, though they lie under the same code', async () => {
  const { post, get } = await openCosmetics()
  // Replaces the helper from above, because these orders share one product code and differ in the
  // size within the name.
  async function order(product_name: string) {
    const items = [{ product_code: 'GL-10', product_name, unit: '块', qty: 10, price: 90 }]
    const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
    const { id } = await post('/so/save', { ...head, items })
    return { id, offers: async () => offersFrom(await get(`/so/detail?id=${id}`)) }
  }
  const { id } = await order('钢化玻璃 1320×760')
  await post('/so/to-wo', { order_id: id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${id}`)).wos
  // Twenty are made for an order of ten, so ten are left over for somebody else.
  await post('/wo/finish', { wo_id, good_qty: 20, bad_qty: 0 })
  // The first name writes the size with `*` instead of `×` and must still match; the second is
  // really another size under the same code.
  const [next, smaller] = [await order('钢化玻璃 1320*760'), await order('钢化玻璃 600×500')]
  expect([await next.offers(), await smaller.offers()]).toMatchObject([[{ qty: 10 }], []])
})

test('an order is never offered its own goods, nor any that came back and failed', async () => {
  const { post, get, order, drop } = await openCosmetics()
  const first = await order(10, '瓶', 'C')
  await post('/so/to-wo', { order_id: first.id })
  const [{ id: wo_id }] = (await first.detail()).wos
  await post('/wo/finish', { wo_id, good_qty: 6, bad_qty: 0 })
  // The order's own six appear among its goods with `ordered` set. Offers are what could be added
  // from elsewhere.
  expect(await first.detail()).toMatchObject({ goods: [{ ordered: 6, of: first.order_no }] })
  // Six of the ten leave, and the order stays open for the other four.
  await first.deliver()

  // Takes the first inspection that waits, so a test must have settled the earlier ones before it
  // calls this.
  const inspect = async (ok_qty: string, ng_qty: string) => {
    const [{ id }] = (await get('/qc/insp/list?result=待检')).list
    await post('/qc/insp/submit', { id, ok_qty, ng_qty, defect_type: '', note: '' })
  }
  // Settles the inspection of the six that were made. Otherwise the next call would hit this one
  // instead of that of the returned goods.
  await inspect('6', '0')
  const [{ no }] = await get('/wms/sent?sku=C')
  // Naming the shipment in `order` makes this receipt a return of goods that were sent.
  await post('/wms/doc/book', {
    kind: '入库',
    sku: 'C',
    wh: 'WH-02',
    qty: 4,
    loc: '',
    rel: '',
    by: '',
    order: no,
  })
  const next = await order(10, '瓶', 'C')
  expect(await next.detail()).toMatchObject({ goods: [{ qty: 4, heldBack: '待检' }] })
  // One of the four passes and three fail, which splits the returned goods into a row that can
  // leave and a row that can't.
  await inspect('1', '3')
  expect(await next.detail()).toMatchObject({
    goods: [{ qty: 1 }, { qty: 3, heldBack: '不合格' }],
  })
  // Nobody sends them, from whichever screen.
  const { party } = (await next.detail()).order
  // Two are asked for while one is fit to leave. This goes through the shipment screen, so the
  // rule can't rest on the order's own delivery alone.
  const sent = { party, order: next.order_no, sku: 'C', whId: 'WH-02', loc: '', amount: 0, carrier: '' }
  await expect(post('/sales/shipment/save', { ...sent, qtyN: 2, qty: '2 瓶', st: '已发货' })).rejects.toThrow(
    '仅 1 瓶（另有 3 瓶 已过期、不合格或待检，不能用）',
  )
  // In a store for bad goods they are nobody's.
  const { id: toWh } = await post('/wms/warehouse/save', newStore('召回隔离仓', '成品'))
  // The three failed ones move to a store for recalled goods. Until now they were listed as held
  // back; from there they are no longer listed at all.
  const { no: move } = await post('/wms/move/send', {
    sku: 'C',
    fromWh: 'WH-02',
    toWh,
    qty: 3,
    toLoc: '',
    note: '',
  })
  await post('/wms/move/receive', { no: move })
  expect((await next.detail()).goods).toMatchObject([{ qty: 1 }])
  expect((await next.detail()).goods).toHaveLength(1)
  await drop('C', 3, toWh)
})

// `more` is what can still be received afterwards: the 20 pieces if the report is passed, none if
// it is rejected.
test.each([
  ['pass', 20],
  ['reject', 0],
])(
  'what was reported before its order was closed can be received once it is confirmed: %s',
  async (action, more) => {
    const { post, get, order, report, held } = await openCosmetics()
    const { order_no, deliver } = await order(100)
    // Five of a planned hundred are reported and received, so the work order is far from done when
    // its order closes.
    const receive = await report(order_no, 5, 100)
    const { sku } = await receive(5)
    const pieces = {
      wo_no: receive.no,
      op_id: 0,
      op_seq: 0,
      op_name: '',
      machine: '',
      bad_qty: 0,
      remark: '',
    }
    // Reported by staff and not yet confirmed, so these 20 are still undecided when the order is
    // closed.
    await post('/prodreport/save', { ...pieces, good_qty: 20 }, 'staff')
    // The five in stock leave with this delivery, and closing stops the production of the rest.
    await deliver({ close: true, confirmed: true })
    const [{ id }] = (await get('/prodreport/list?pending=1')).list
    await post('/prodreport/confirm', { id, action }, 'manager')
    if (more) await receive(more)
    // The first five have gone to the customer, so the store holds exactly what was received after
    // the closing.
    expect(await held(sku, 'WH-02')).toBe(more)
    // With the confirmed pieces received, or rejected, the work order has nothing left, and a
    // single further piece is refused.
    await expect(receive(1)).rejects.toThrow('该工单已入库')
  },
)

test('what comes back of a batch that has expired meanwhile is no order’s, whatever was released of it', async () => {
  const { post, get, order } = await openCosmetics()
  const { id: order_id, deliver, detail } = await order(100, '瓶', 'C')
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await detail()).wos
  const { batch_no } = await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  await deliver({ goods: [60] })
  // Answers in advance that this is the batch which the work order made, and not another one with
  // the same number.
  const twins = { [`batch C ${batch_no}`]: 'same' }
  // The batch expired yesterday, so the 40 still in stock can't be sent as they are.
  await post('/inv/batch/in', { sku: 'C', qty: 100, batch_no, exp_date: dayText(-1), twins })
  const [{ id }] = await get('/lot/list')
  // Ten of the expired batch are released for use, and those alone may leave.
  await post('/lot/dispose', { id, way: '降价使用', qty: 10 })
  const [{ no }] = await get('/wms/sent?sku=C')
  const back = { kind: '入库', sku: 'C', wh: 'WH-02', qty: 30, loc: '', rel: '', by: '' }
  // Thirty of the sixty that were sent come back into the same expired batch. The release of ten
  // must not stretch to them.
  await post('/wms/doc/book', { ...back, order: no })
  // The ten released ones leave for 10 each, which makes 100. Of the 40 that were open, 30 have no
  // usable goods, so they are to be made again.
  expect(await deliver()).toMatchObject({ amount: 100, again: [{ qty: 30, unit: '瓶' }] })
  expect((await detail()).goods).toEqual([])
  // 100 made, less 60 and 10 sent, plus 30 returned, leaves 60 in the batch.
  expect((await get('/inv/batch')).list).toMatchObject([{ batch_no, qty: 60 }])
})

test('goods that a dealer has, or that were recalled, are named and leave only where somebody chooses their store', async () => {
  const { post, get, order, shelve } = await openCosmetics()
  const { id: dealer } = await post('/wms/warehouse/save', newStore('经销商仓', '成品'))
  await shelve('C', dealer, 80)
  // Two boxes of 24 are 48 bottles, which the dealer's 80 would cover.
  const { id, offers, detail } = await order(2, '箱(24瓶)', 'C')
  expect(await offers()).toEqual([])
  // The row for the order counts 48 in stock units and 2 in ordered ones. The empty pattern just
  // asks for a second row, the part of the 80 beyond the order.
  expect((await detail()).goods).toMatchObject([
    { qty: 48, ordered: 2, store: '经销商仓', heldBack: '别仓' },
    {},
  ])
  // With the store chosen, the same 48 are on offer. The amount is two boxes at 10 each.
  expect(offersFrom(await get(`/so/detail?id=${id}&wh=${dealer}`))).toMatchObject([{ qty: 48, amount: 20 }])
})

test('a month of orders takes what lies nearest, makes the rest, and agrees with a page kept by hand', async () => {
  const { post, get, inside, other, order, shelve, drop } = await openCosmetics()
  const store = async (name: string) => (await post('/wms/warehouse/save', newStore(name, '成品'))).id
  const [branch, dealer, recalled] = [
    await store('杭州分仓'),
    await store('经销商仓'),
    await store('召回隔离仓'),
  ]
  for (const [wh, qty] of [
    ['WH-02', 76],
    [branch, 480],
    [dealer, 96],
    [recalled, 48],
  ] as const)
    // prettier-ignore
    await shelve('C', wh, qty)
  // Without a store it asks for what a plain delivery would find; with one, for what lies there as
  // well.
  const offered = async ({ id }: Order, wh = '') => offersFrom(await get(`/so/detail?id=${id}&wh=${wh}`))
  // Ships exactly what was offered through the shipment screen. The order's own delivery is then
  // called with an empty list to bill it.
  async function ship({ party, order: order_no, sku, wh: whId, qty: qtyN, amount }: Offer) {
    const goods = { sku, whId, loc: '', qtyN, qty: `${qtyN} 瓶`, amount, carrier: '', st: '已发货' }
    await post('/sales/shipment/save', { party, order: order_no, ...goods })
  }
  // The second batch of jars comes from a new work order, so it looks for one that is still under
  // way rather than taking the first.
  async function make({ id: order_id, detail }: Order, good_qty: number) {
    await post('/so/to-wo', { order_id })
    const { id: wo_id } = (await detail()).wos.find(({ status }: { status: number }) => status < 2)
    await post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
  }
  // Picks the inspection by its quantity, as others may be waiting at the same time.
  async function inspect(qty: number, ng: number) {
    const { id } = (await get('/qc/insp/list?result=待检')).list.find(
      (each: { qty: number }) => each.qty === qty,
    )
    await post('/qc/insp/submit', { id, ok_qty: `${qty - ng}`, ng_qty: `${ng}`, defect_type: '', note: '' })
  }

  // 240 瓶: 76 lie in 成品仓, and 164 come from the branch. None are made, and neither the dealer's nor the recalled leave.
  const boxes = await order(10, '箱(24瓶)', 'C')
  const [near] = await offered(boxes)
  expect(near).toMatchObject({ wh: 'WH-02', qty: 76 })
  await ship(near!)
  expect(await offered(boxes)).toEqual([])
  // 240 less the 76 already shipped leaves 164, well within the branch's 480.
  const [far] = await offered(boxes, branch)
  expect(far).toMatchObject({ wh: branch, qty: 164 })
  await ship(far!)
  // Both shipments go on one bill: ten boxes at 10 are 100, and the order is complete.
  await boxes.deliver({ goods: [] })

  // Of 60 瓶 that were made, 4 are cracked. They are scrapped and made again, as the other stores keep theirs.
  const jars = await order(60, '瓶', 'C', other)
  await make(jars, 60)
  await inspect(60, 4)
  // The 56 good ones can leave. For the missing four the goods of other stores are named, since
  // those could stand in.
  expect((await jars.detail()).goods).toMatchObject([{ qty: 56 }, { qty: 4, heldBack: '别仓' }])
  await jars.deliver({ goods: [56] })
  await drop('C', 4)
  // With the cracked four scrapped, the order could still be served from elsewhere, so the
  // delivery refuses and asks for a store to be chosen.
  await expect(jars.deliver()).rejects.toThrow('要从那里发货，请先选择该仓')
  // `anew` leaves the other stores out of account. The order then holds nothing for its last four,
  // and they count as not made.
  expect(await jars.deliver({ anew: true })).toMatchObject({ again: [{ qty: 4, unit: '瓶' }] })
  await make(jars, 4)
  await jars.deliver()

  // 1 瓶 of the boxes comes back, and is replaced by one of the branch, for which nobody pays.
  const [sent] = (await get('/wms/sent?sku=C')).filter(({ qty }: { qty: number }) => qty === 164)
  // The shipment of 164 is the one from the branch. The bottle goes back into the recalled store,
  // where it can't be sent out again by itself.
  const back = { kind: '入库', sku: 'C', wh: recalled, qty: 1, loc: '', rel: '', by: '', order: sent.no }
  await post('/wms/doc/book', back)
  await post('/so/replace', { order_id: boxes.id })
  const [one] = await offered(boxes, branch)
  expect(one).toMatchObject({ wh: branch, qty: 1 })
  await ship(one!)
  // The replacement is worth nothing to bill, yet the call is needed: it ends the order, which is
  // whole again.
  await boxes.deliver({ goods: [] })

  // The near store took in 60 and 4 and gave out 76, 56, 4 and 4, which ends at 0. The branch has
  // 480 − 164 − 1 = 315, the dealer still has 96, and the recalled store has 48 + 1 = 49.
  const held = (await inside(stockRows)).map(({ wh, qty }) => [wh, qty])
  expect(held).toEqual([['WH-02', 0], [branch, 315], [dealer, 96], [recalled, 49]]) // prettier-ignore
  expect((await get('/so/list')).list).toMatchObject([
    { status: 3, missing: [], back: [] },
    { status: 3, missing: [], back: [] },
  ])
  // The boxes make 100, the first 56 jars 560 and the last four 40. The replaced bottle adds no
  // bill.
  const bills = (await get('/ar/list')).list.map(({ amount }: { amount: number }) => amount)
  expect(bills.toSorted((a: number, b: number) => a - b)).toEqual([40, 100, 560])
})
