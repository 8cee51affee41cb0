/**
 * One event, entered by two people on two screens: it counts once, or the second is asked, and one look at the question
 * decides it. What only looks the same is never swallowed.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import type { Acting } from '../../base/lists'
import { raisePurchase } from '../../purchasing/orders/orders'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { MATERIALS } from '../masters/materials'

const app = await shareTestApp()
const PICTURE = 'data:image/png;base64,AAAA'
const signed = { name: '王', img: PICTURE }
let companies = 7300

/** The first enters what has happened. The second enters it again, an hour later and from a form of their own. */
const [FIRST, SECOND] = ['admin', 'manager'] as const
type Who = typeof FIRST | typeof SECOND

interface Scene {
  /** How much has moved so far. */
  moved(): Promise<number>
}
type Road<Order> = (order: Order, who: Who) => Promise<unknown>

/**
 * Opens a company of its own with three people signed in. Requests go through `post`, which
 * answers the question of a possible twin as `asked` says and keeps its text, so a test steers and
 * checks the second person through that one object.
 */
async function openStore() {
  const company = ++companies
  const { inside } = await openCompany(app, company)
  const tokens = {
    admin: await app.signIn('admin', company),
    manager: await app.signIn('manager', company),
    staff: await app.signIn('staff', company),
  }
  const get = async (path: string): Promise<any> =>
    (await app.call(`GET ${path}`, { token: tokens.admin })).data
  /** What the second person answers, and what they were asked. */
  const asked = { answer: 'other', questions: [] as string[] }
  // Sends again with one more answer until no question is left. Answers gather in `twins` under
  // the id of the question, so several in a row can be settled, while an id that returns after its
  // answer is an error; without that check the loop could go on forever. A refusal without a
  // question becomes an exception.
  async function post(path: string, body: object = {}, who: keyof typeof tokens = 'admin'): Promise<any> {
    const twins: Record<string, string> = {}
    for (;;) {
      const reply = await app.call(`POST ${path}`, { token: tokens[who], body: { ...body, twins } })
      if (reply.ok) return reply.data
      if (!reply.twin) throw new Error(`${path}: ${reply.msg}`)
      asked.questions.push(reply.msg!)
      if (twins[reply.twin.id]) throw new Error(`${path} asks again: ${reply.msg}`)
      twins[reply.twin.id] = asked.answer
    }
  }
  const contact = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...contact, n: '远山' })
  const held = async (sku: string, wh: string) => {
    const rows = await inside(
      ({ sql }) => sql<{ qty: number }>`
        select qty from stock where company = ${company} and sku = ${sku} and wh = ${wh}`,
    )
    return rows[0]?.qty ?? 0
  }

  let made = 0
  /** A product of which each takes a sheet. */
  async function newProduct() {
    const n = ++made
    const [sku, name, product, code] = [`M-${n}`, `钢板${n}`, `货架${n}`, `G${n}`]
    await inside(async (change) => {
      await MATERIALS.put(change, material({ sku, name, unit: '张', price: 8 }))
      await stockShelf(change, [{ sku, wh: 'WH-01', qty: 1000, fresh: { name, unit: '张' } }])
    })
    const bill = { product_code: code, product_name: product, mat_name: '', sku, qty: 1, loss_pct: 0 }
    await post('/cost/bom/save', bill)
    // 12.5 sheets an hour make 100 in the 8 hours that 扫码报工 reports, the same 100 as one sheet
    // each for an order of 100.
    const ins = [{ sku, kind: '原料', name, qty: 12.5, unit: '张', basis: 'hour' }]
    const output = { outKind: 'semi', outName: '半成品', outSku: '', outQty: 1, outUnit: '件', yield: 100 }
    const pay = { mode: '计件', rate: 0.5, stdH: 0, speed: 0, speedUnit: '件/小时' }
    const steps = [{ name: `裁切${n}`, ...output, ...pay, workMode: '人工', maxWorkers: 9, ins }]
    const { code: rt } = await post('/route/save', { prod: product, base: 1, unit: '件', steps })
    return { sku, name, product, code, rt: rt as string }
  }

  /** An order for 100 of a new product, or of the one that another order has. */
  async function order(way: 'production' | 'chain', like?: Awaited<ReturnType<typeof newProduct>>) {
    const { sku, name, product, code, rt } = like ?? (await newProduct())
    const items = [{ product_code: code, product_name: product, unit: '件', qty: 100, price: 20 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...head, items, confirmed: true })
    let [wo, wo_id] = ['', 0]
    if (way === 'production') {
      const plan = { order: order_no, rt, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
      wo = (await post('/prod/wo/save', plan)).no
    } else if (way === 'chain') {
      await post('/so/to-wo', { order_id })
      const [work] = (await get(`/so/detail?id=${order_id}`)).wos
      ;[wo, wo_id] = [work.wo_no, work.id]
    }
    // Counts from the 1000 put on the shelf with the product, not from this order: after two
    // orders of 100 it is 200.
    const moved = async () => 1000 - (await held(sku, 'WH-01'))
    return { sku, name, product, code, rt, order_id, order_no, wo, wo_id, moved }
  }
  return { inside, get, post, asked, company, party, held, order }
}

type Store = Awaited<ReturnType<typeof openStore>>
type Order = Awaited<ReturnType<Store['order']>>

/**
 * An empty text stands for success. Turning a refusal into text lets `compare` go on, since a
 * second entry may be refused as well as absorbed, provided that the count stays right.
 */
const messageOf = (work: Promise<unknown>) =>
  work.then(
    () => '',
    ({ message }: Error) => message,
  )

/** Tries each road with each other, and answers where something counts wrongly. */
async function compare<Own extends Scene>(
  { asked }: Store,
  roads: Record<string, Road<Own>>,
  open: (like?: Own) => Promise<Own>,
  once: number,
) {
  // Gathers failures instead of stopping, so one run shows each pair that goes wrong. The pairs
  // are ordered, as it matters which road comes first, and a road also meets itself: the eight
  // roads of production make 64 pairs, of which one is skipped.
  const wrong: string[] = []
  for (const [first, enter] of Object.entries(roads))
    for (const [second, again] of Object.entries(roads)) {
      // A worker's second report is the business of the door for work, and a colleague assembles other goods.
      if (first === second && ['扫码报工', '组装'].includes(first)) continue
      const pair = `${first} → ${second}`
      // Changes the object in place, since `post` holds on to it and wouldn't read a new one. The
      // questions start empty for each pair.
      Object.assign(asked, { answer: 'same', questions: [] })
      const order = await open()
      await enter(order, FIRST)
      if ((await order.moved()) !== once) wrong.push(`${first}: ${await order.moved()}`)
      const refusal = await messageOf(again(order, SECOND))
      // The second person says that it is the same, so the count must still be `once`. The
      // refusal, if there was one, is only shown beside a wrong count.
      if ((await order.moved()) !== once) wrong.push(`${pair}: ${await order.moved()} ${refusal}`)
      // A question has to name who made the earlier entry, the 100 and the time, or say that the
      // same person has just submitted this; other wording counts as wrong.
      for (const question of asked.questions)
        if (
          !/^(\S+ 已登记过 .*100 .*（.*\d\d:\d\d）。是同一批|你在 .*刚提交过.*是重复提交)吗？$/.test(question)
        )
          wrong.push(question)

      // The next event, for another order.
      asked.answer = 'other'
      // The same goods again for a new order, entered by FIRST with the answer 'other'. Now it
      // must count: with `once` at 100 the first order's `moved` has to reach 200, which works
      // because `open(order)` keeps its shelf.
      const outcome = await messageOf(again(await open(order), FIRST))
      if ((await order.moved()) !== 2 * once)
        wrong.push(`${pair}, another: ${await order.moved()} ${outcome}`)
    }
  return wrong
}

/** Ways for a hundred sheets to leave the store for a work order. */
function picks({ post, get, company }: Store): Record<string, Road<Order>> {
  const paper = { kind: '出库', wh: 'WH-01', qty: 100, loc: '', by: '' }
  const wish = ({ name, sku }: Order) => ({
    kind: 'pick',
    mat_name: name,
    sku,
    qty: 100,
    unit: '张',
    wh: 'WH-01',
  })
  // Passes the last of the pending entries, so it must run right after `/ops/save`, before another
  // entry is added.
  const handle = async (who: Who) => {
    const { list } = await get('/ops/list?pending=1')
    await post('/ops/handle', { id: list.at(-1).id, action: 'pass' }, who)
  }
  const station = ({ rt }: Order) => ({ code: `RTS-${rt}-1`, worker: 'u3' })
  const taken = ({ name, sku }: Order) => [{ sku, name, unit: '张', qty: 100 }]
  return {
    出库单: ({ sku }, who) => post('/wms/doc/book', { ...paper, sku, rel: '领料出库' }, who),
    出库单到工单: ({ sku, wo }, who) => post('/wms/doc/book', { ...paper, sku, rel: '', order: wo }, who),
    async 扫码领料(order, who) {
      const asked = { ...station(order), inputs: taken(order), wo: order.wo }
      const { no } = await post('/floor/pick/request', asked, 'staff')
      await post('/floor/pick/issue', { no }, who)
    },
    // Reports as staff whoever is meant to enter, which is why it takes no `who`. Check-in and
    // check-out enclose the report, so the next pair starts with a check-in again.
    async 扫码报工(order) {
      const env = Array(5).fill(true)
      await post('/floor/check-in', { ...station(order), mode: '兼管', env, dev: `D${company}` }, 'staff')
      const orders = await get(`/floor/step-orders?code=${station(order).code}`)
      // `picked` is keyed by item and unit, as in `M-1 张`. Without an entry there the report takes
      // the 100 sheets itself.
      const { picked = {} } = orders.find(({ no }: { no: string }) => no === order.wo) ?? {}
      // The form proposes nothing that was picked for the order.
      const inputs = picked[`${order.sku} 张`] ? [] : taken(order)
      await post(
        '/floor/quick-report',
        { ...station(order), qty: 100, hours: 8, inputs, wo: order.wo },
        'staff',
      )
      await post('/floor/check-out', station(order), 'staff')
    },
    async 现场领料(order, who) {
      // For the first entry a worker files the wish and the admin passes it; for the second the
      // manager does both.
      await post('/ops/save', wish(order), who === FIRST ? 'staff' : SECOND)
      await handle(who)
    },
    async 现场领料到工单(order, who) {
      await post('/ops/save', { ...wish(order), order: order.wo }, who === FIRST ? 'staff' : SECOND)
      await handle(who)
    },
  }
}

test('material for a work order of production leaves the store once', async () => {
  const store = await openStore()
  const { post } = store
  const roads: Record<string, Road<Order>> = {
    ...picks(store),
    领料: ({ wo: no, sku }, who) => post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty: 100, by: '' }, who),
    // Sends no quantity: at one sheet each and no loss, the 100 pieces of the order need 100
    // sheets.
    BOM领料: ({ wo: no }, who) => post('/bom/pick', { no }, who),
  }
  expect(await compare(store, roads, (like) => store.order('production', like), 100)).toEqual([])
})

test('material for a work order of the chain leaves the store once', async () => {
  const store = await openStore()
  const roads: Record<string, Road<Order>> = {
    ...picks(store),
    工单领料: ({ wo_id }, who) => store.post('/wo/issue', { wo_id }, who),
  }
  expect(await compare(store, roads, (like) => store.order('chain', like), 100)).toEqual([])
})

/** Papers by hand about so many of some goods. */
function papers({ post, get }: Store, wh: string, kind: '入库' | '出库'): Record<string, Road<Goods>> {
  // Two roads to the same change of stock: a paper booked by `who`, and an entry from the field
  // that `who` passes. Both name the goods but no order.
  const paper = { kind, wh, qty: 100, loc: '', by: '', rel: '' }
  const field = { kind: kind === '入库' ? 'in' : 'out', qty: 100, unit: '件', wh }
  return {
    [`${kind}单`]: ({ sku }, who) => post('/wms/doc/book', { ...paper, sku }, who),
    async [`现场${kind}`]({ sku, name }, who) {
      await post('/ops/save', { ...field, sku, mat_name: name }, who === FIRST ? 'staff' : SECOND)
      const { list } = await get('/ops/list?pending=1')
      await post('/ops/handle', { id: list.at(-1).id, action: 'pass' }, who)
    },
  }
}

/** An order whose product is looked at, in place of its material. */
interface Made extends Order {
  /**
   * Shared by the orders for one product, so they are measured from the same starting quantity.
   */
  shelf: Goods
  /**
   * The order as it was opened, with `sku` and `name` of the material. The outer fields are
   * replaced by the product's, so a further order has to be opened from this.
   */
  made: Order
}

interface Goods extends Scene {
  sku: string
  name: string
}

/** Goods that lie in the store, of which so many have come or gone since. */
async function shelved({ inside, company }: Store, goods: { sku: string; name: string }, wh = 'WH-02') {
  const { sku, name } = goods
  // Summed by name, with or without 成品· in front, so goods booked under another item code still
  // count.
  const there = async () => {
    const rows = await inside(
      ({ sql }) => sql<{ qty: number | null }>`select sum(qty) as qty from stock
        where company = ${company} and wh = ${wh} and name in (${name}, ${`成品·${name}`})`,
    )
    return rows[0]!.qty ?? 0
  }
  await inside((change) =>
    stockShelf(change, [{ sku, wh, qty: 1000, fresh: { name, unit: '件', cat: '成品' } }]),
  )
  // Taken after the 1000 are on the shelf, so they don't count as movement. The difference has no
  // sign: 100 in and 100 out both give 100, so one scene should move goods in one direction only.
  const before = await there()
  return { ...goods, moved: async () => Math.abs((await there()) - before) }
}

test('goods that were made come into the store once', async () => {
  const store = await openStore()
  const { post } = store
  // Brings an order to the point where only the receipt of its goods is left: material issued, and
  // for production the 100 pieces reported.
  const put = (way: 'production' | 'chain') => async (like?: Made) => {
    const order = await store.order(way, like?.made)
    if (way === 'chain') await post('/wo/issue', { wo_id: order.wo_id })
    else {
      await post('/bom/pick', { no: order.wo })
      await post('/prod/wo/report', { no: order.wo, qty: 100 })
    }
    // A further order keeps the first one's shelf; a new shelf would take its starting quantity
    // afresh and miss what came before.
    const { sku, name, moved } =
      like?.shelf ?? (await shelved(store, { sku: order.code, name: order.product }))
    return { ...order, sku, name, moved, shelf: { sku, name, moved }, made: order }
  }
  const assemble: Road<Goods> = ({ sku }, who) => post('/asm/line', { fg: sku, qty: 100, wh: 'WH-02' }, who)
  const made: Record<string, Road<Made>> = { ...papers(store, 'WH-02', '入库'), 组装: assemble }
  const receipt = { qty: 100, wh: 'WH-02', loc: '', quality: '合格' }
  const received: Road<Made> = ({ wo }, who) => post('/prod/wo/receive', { no: wo, ...receipt }, who)
  expect(await compare(store, { ...made, 成品入库: received }, put('production'), 100)).toEqual([])
  const finished: Road<Made> = ({ wo_id }, who) =>
    post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 }, who)
  expect(await compare(store, { ...made, 完工: finished }, put('chain'), 100)).toEqual([])
})

test('goods for a customer leave the store once', async () => {
  const store = await openStore()
  const { inside, post, party } = store
  const open = async (like?: Made): Promise<Made> => {
    const order = await store.order('chain', like?.made)
    await post('/wo/issue', { wo_id: order.wo_id })
    await post('/wo/finish', { wo_id: order.wo_id, good_qty: 100, bad_qty: 0 })
    // The goods that other orders have made lie there too.
    const shelf = like?.shelf ?? (await shelved(store, { sku: order.code, name: order.product }))
    // Finishing the further order put 100 more into the store, which would hide the 100 that had
    // left. Taking them out again keeps `moved` at 100, and the next exit brings it to 200.
    if (like) await inside((change) => stockShelf(change, [{ sku: shelf.sku, wh: 'WH-02', qty: -100 }]))
    return { ...order, ...shelf, shelf, made: order }
  }
  const from = { whId: 'WH-02', loc: '', qtyN: 100, qty: '100 件', amount: 2000, carrier: '', st: '已发货' }
  // Takes a function, because the number of the order exists only once the pair has opened one. An
  // empty text makes a shipment that names no order.
  const ship =
    (of: (order: Made) => string): Road<Made> =>
    (order, who) =>
      post('/sales/shipment/save', { ...from, party, order: of(order), sku: order.sku, confirmed: true }, who)
  const roads: Record<string, Road<Made>> = {
    ...papers(store, 'WH-02', '出库'),
    出库单到订单: ({ sku, order_no: order }, who) =>
      post(
        '/wms/doc/book',
        { kind: '出库', wh: 'WH-02', qty: 100, loc: '', by: '', rel: '', sku, order },
        who,
      ),
    发货: ({ order_id }, who) => post('/so/deliver', { order_id }, who),
    发货单到订单: ship(({ order_no }) => order_no),
    发货单: ship(() => ''),
  }
  expect(await compare(store, roads, open, 100)).toEqual([])
})

test('bought goods come into the store once, whichever book has their order', async () => {
  const store = await openStore()
  const { post, get } = store
  const place = { wh: 'WH-01', loc: '' }
  const { id: supId } = await post('/archive/add', {
    kind: 'supplier',
    name: '宝山',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  let bought = 0
  // Puts the same purchase of 100 in one of two books. Both branches answer in one shape, with
  // `iid` for the warehouse's line or `po` for the hub's number, and the unused one left at 0 or
  // empty, so `Bought` fits both.
  const buy = (book: 'warehouse' | 'hub') => async (like?: Goods) => {
    const name = `圆钢${++bought}`
    const goods = like ?? (await shelved(store, { sku: `B-${bought}`, name }, 'WH-01'))
    if (book === 'warehouse') {
      const items = [{ sku: goods.sku, qty: 100, price: 2 }]
      const { id } = await post('/pur/order/save', { supplier_id: '', expect_date: '', wh: 'WH-01', items })
      // Saving answers with the id of the purchase, but receiving needs that of its line, so the
      // line is looked up.
      const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
      return { ...goods, iid, po: '' }
    }
    const terms = { unit: '件', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
    const { no: po } = await post('/pur/po/save', {
      ...terms,
      supId,
      sku: goods.sku,
      name: goods.name,
      qty: 100,
      price: 2,
    })
    return { ...goods, iid: 0, po }
  }
  type Bought = Awaited<ReturnType<ReturnType<typeof buy>>>
  const proof = {
    photos: { delivery: [PICTURE], receipt: [PICTURE] },
    signs: { delivery: signed, receiver: signed, reviewer: signed },
  }
  const typed: Record<string, Road<Bought>> = papers(store, 'WH-01', '入库')
  const arrived: Road<Bought> = ({ iid }, who) =>
    post('/pur/receipt/create', { iid, total: 100, good: 100, why: '—', ...place }, who)
  expect(await compare(store, { ...typed, 到货质检: arrived }, buy('warehouse'), 100)).toEqual([])
  const accepted: Road<Bought> = ({ po }, who) =>
    post(
      '/pur/po/receive',
      { po, date: '', whId: 'WH-01', bin: 'A-02', counts: [{ ok: 100, bad: 0 }], ...proof },
      who,
    )
  expect(await compare(store, { ...typed, 验收: accepted }, buy('hub'), 100)).toEqual([])
})

test('goods go from one warehouse to another once', async () => {
  const store = await openStore()
  const { post } = store
  const { id: toWh } = await post('/wms/warehouse/save', newStore('成品二仓', '成品'))
  let sent = 0
  const goods = () => ({ sku: `T-${++sent}`, name: `柜子${sent}` })
  const send: Road<Goods> = ({ sku }, who) =>
    post('/wms/move/send', { sku, fromWh: 'WH-02', toWh, qty: 100, toLoc: '', note: '' }, who)
  const sending = { ...papers(store, 'WH-02', '出库'), 调拨发出: send }
  // A transfer needs no order before it, so a further event uses the very same goods: 1000 on the
  // shelf cover both hundreds.
  expect(await compare(store, sending, async (like) => like ?? shelved(store, goods()), 100)).toEqual([])

  const underWay = async (like?: Goods & { no: string }) => {
    // Measured at the destination, so sending leaves `moved` alone and only the arrival counts.
    // WH-02 is filled once, and its 1000 are enough for both transfers.
    const shelf = like ?? (await shelved(store, goods(), toWh))
    if (!like) await shelved(store, shelf)
    const { no } = await post('/wms/move/send', {
      sku: shelf.sku,
      fromWh: 'WH-02',
      toWh,
      qty: 100,
      toLoc: '',
      note: '',
    })
    return { ...shelf, no: no as string }
  }
  const arrive: Road<Goods & { no: string }> = ({ no }, who) => post('/wms/move/receive', { no }, who)
  expect(await compare(store, { ...papers(store, toWh, '入库'), 调拨入库: arrive }, underWay, 100)).toEqual(
    [],
  )
})

test('what a storekeeper entered by hand becomes the pick of the work order, with its cost and its batches', async () => {
  const store = await openStore()
  const { inside, post, get, asked, company } = store
  const { sku, name, wo, order_no, moved } = await store.order('production')
  // One batch covers the 1000 sheets, so the 900 expected further down show that 100 were taken
  // from it once.
  await post('/inv/batch/in', { sku, batch_no: 'L1', qty: 1000 })
  const paper = { kind: '出库', sku, wh: 'WH-01', qty: 100, loc: '', rel: '领料出库', by: '' }
  await post('/wms/doc/book', paper)
  asked.answer = 'same'
  // The storekeeper's paper named no work order. Answering 'same' ties it to this one: the order
  // gets its material, while the stock stays at 100 moved.
  await post('/prod/wo/pick', { no: wo, sku, wh: 'WH-01', qty: 100, by: '' }, SECOND)
  expect(asked.questions).toEqual([
    expect.stringMatching(`^岚峪 已登记过 ${name} 100 张（领料出库，\\d\\d:\\d\\d）。是同一批吗？$`),
  ])
  expect(await get(`/prod/wo?no=${wo}`)).toMatchObject({ st: '生产中', matDone: true })
  const [cost] = await inside(
    ({ sql }) => sql<{ cents: number }>`
      select sum(debit - credit) as cents from fin_lines where company = ${company} and code = '5001' and memo = ${order_no}`,
  )
  const { list } = await get('/inv/batch')
  // 100 sheets at a price of 8 are 800, or 80,000 cents, charged to the order once.
  expect([await moved(), Number(cost!.cents), list[0].qty]).toEqual([100, 80_000, 900])
  await expect(post('/bom/pick', { no: wo })).rejects.toThrow('已领齐')

  // A paper by hand isn't written once more, and whoever speaks of other sheets settles it for the next.
  await expect(post('/wms/doc/book', paper)).rejects.toThrow('没有重复登记')
  asked.answer = 'other'
  await post('/wms/doc/book', paper)
  // They are also asked whether they mean to enter the very same once more.
  expect([await moved(), asked.questions.length]).toEqual([200, 4])
})

test('a count knows what had left before it, and who enters that only later is asked', async () => {
  const store = await openStore()
  const { post, asked } = store
  const { sku, moved } = await store.order('production')
  const paper = { kind: '出库', sku, wh: 'WH-01', qty: 100, loc: '', rel: '领料出库', by: '' }
  // Submits a count that is 100 short of the books. The first time 100 had moved, so 900 are
  // expected and 800 found.
  const count = async () => {
    const sys = 1000 - (await moved())
    return (await post('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku, sys, real: sys - 100 }] }))
      .count.no
  }
  await post('/wms/doc/book', paper)
  // The count was made after the paper was booked, so its shortage can't be the same sheets: it
  // adds 100 without a question.
  await post('/wms/count/approve', { no: await count() }, SECOND)
  expect([await moved(), asked.questions]).toEqual([200, []])

  // The sheets were gone when they were counted. Their paper came later.
  const no = await count()
  // The count found 700 of 800, and the paper is entered before its approval. Answered 'same', the
  // two take out 100 together: 200 become 300, not 400, after one question.
  asked.answer = 'same'
  await post('/wms/doc/book', { ...paper, by: '陈国梁' })
  await post('/wms/count/approve', { no }, SECOND)
  expect([await moved(), asked.questions.length]).toEqual([300, 1])
})

test('one shortage that two offices order in their own books is ordered once, or comes once', async () => {
  const store = await openStore()
  const { inside, post, get, asked } = store
  const { id: supId } = await post('/archive/add', {
    kind: 'supplier',
    name: '宝山',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  const { sku, name } = await store.order('production')
  const terms = { unit: '张', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
  const ofHub = { ...terms, supId, sku, name, qty: 300, price: 8 }
  const items = [{ sku, qty: 300, price: 8 }]
  const ofStore = { supplier_id: '', expect_date: '', wh: 'WH-01', items }
  await post('/pur/order/save', ofStore, SECOND)
  // The manager has ordered first. The admin's order in the hub's book is then refused, as 'same'
  // means that nothing is left to order.
  asked.answer = 'same'
  await expect(post('/pur/po/save', ofHub)).rejects.toThrow('没有重复登记')
  expect(asked.questions[0]).toMatch(`陈国梁 已下单 ${name} 300 张（采购单 PO-3302，`)

  // Orders that nobody was asked about meet when the goods come in.
  asked.answer = 'other'
  const { no: po } = await post('/pur/po/save', { ...ofHub, qty: 200 })
  const lines = [{ sku, mat: name, unit: '张', qty: 200, price: 8 }]
  const { id } = await inside((change) => raisePurchase(change as Acting, { lines }))
  const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
  const awaited = async () => (await get(`/pur/awaited?sku=${sku}`)).map(({ no }: { no: string }) => no)
  expect(await awaited()).toEqual(['PO-3302', 'PO-3303', po])
  Object.assign(asked, { answer: 'same', questions: [] })
  // Two orders of 200 await the same goods. Answered 'same', one receipt settles both of them, and
  // the earlier order of 300 still waits.
  await post('/pur/receipt/create', { iid, total: 200, good: 200, why: '—', wh: 'WH-01', loc: '' })
  expect([await awaited(), asked.questions.length]).toEqual([['PO-3302'], 1])
})

test('colleagues who each enter what they have made themselves aren’t asked about each other’s', async () => {
  const store = await openStore()
  const { post, asked } = store
  const { code } = await store.order('production')
  // The first product of a store is numbered 1, so this name matches the one that `order` has just
  // made.
  const shelf = await shelved(store, { sku: code, name: '货架1' })
  const made = (who: Who) => post('/asm/line', { fg: code, qty: 10, wh: 'WH-02' }, who)
  const typed = { sku: '', name: '机壳坯', unit: '件', qty: 50, wo: '', note: '' }
  const entered = (who: Who, by: string) => post('/lineside/output', { ...typed, by }, who)
  for (const who of [FIRST, SECOND]) await made(who)
  await entered(FIRST, '岚峪')
  const { stock } = await entered(SECOND, '陈国梁')
  expect([await shelf.moved(), stock, asked.questions]).toEqual([20, 100, []])
  // A leader who enters it for the worker once more is asked.
  await entered(FIRST, '陈国梁')
  // The worker named in `by` decides, not who is signed in: the admin has now entered 50 pieces
  // for the worker for whom the manager had entered 50 already.
  expect(asked.questions).toEqual([expect.stringMatching(/^陈国梁 已登记过 机壳坯 50 件/)])
})
