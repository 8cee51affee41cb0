/**
 * The same random month in two companies: one knows at once what its goods cost, the other puts it right in the end, as prices were
 * mistyped or forgotten and invoices come late. Nothing may differ afterwards.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { round } from '../api/money'
import { dayText } from '../api/times'
import { ROUTINGS } from './production/structure/records'
import { PURCHASES } from './purchasing/orders/orders'
import { SHIPMENTS } from './sales/orders/records'
import { shareTestApp } from './testing/app'
import { openBooks } from './testing/hand-kept'
import { material } from './testing/materials'
import { WORKER } from './testing/plant'
import { openDeliveries } from './warehouse/costs/invoiced'
import { MATERIALS } from './warehouse/masters/materials'
import { bookStock, type Movement } from './warehouse/stock/stock'
import { stockAt } from './warehouse/stock/rows'

/**
 * Plays one random run of events twice and compares what the books say afterwards. `month` sets up
 * a company, draws its events from a seed, and lets `errs` decide whether a price or rate is typed
 * wrong at first. Corrections gather in `waiting` and run after the last event; then `figures`
 * reads stock, costs, wages and ledger, and the ledger again after settling. Both runs must draw
 * the same random numbers in the same order, so nothing that depends on `isRight` may call
 * `random`. The test flattens both results and lists the figures that differ.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/** What the second company learns only in the end. */
const LATE = {
  'the invoices come': ['invoices'],
  'the prices of purchases are put right': ['purchase'],
  'prices of invoiced goods are put right': ['purchase', 'booked'],
  'the prices are put right by which goods were brought along': ['material'],
  'these prices are told at all': ['unpriced'],
  'all of it is known': ['invoices', 'purchase', 'material'],
  'the prices in 采购付款 are put right, and paid': ['hub'],
  'the piece rates are put right': ['rates'],
  'the prices typed on the floor are put right': ['floor'],
} as const
/**
 * `booked` is no mistake but a switch: with it both companies book an invoice as soon as the goods
 * are bought, so a wrong price is put right after its invoice.
 */
type Late = readonly (
  'invoices' | 'booked' | 'purchase' | 'material' | 'unpriced' | 'hub' | 'rates' | 'floor'
)[]

/**
 * Spread before the other fields of a stock paper, so what a step names itself wins, as `returned`
 * does with WH-02.
 */
const paper = { wh: 'WH-01', loc: '', rel: '', by: '' }
const INPUT = { sku: '', kind: '原料', name: '螺丝', qty: 1, unit: '个', basis: 'batch' }
const OUTPUT = { outKind: 'semi', outName: '半成品', outSku: '', outQty: 1, outUnit: '个', yield: 100 }
const PLACE = { mode: '计件', stdH: 0, speed: 0, speedUnit: '个/小时', workMode: '人工', maxWorkers: 9 }
const PICTURE = 'data:image/png;base64,AAAA'
const signed = { name: '王', img: PICTURE }
const RECEIVED = {
  photos: { delivery: [PICTURE], receipt: [PICTURE] },
  signs: { delivery: signed, receiver: signed, reviewer: signed },
}

async function month(company: number, seed: number, late: Late, isRight: boolean) {
  // True in the erring company alone. Plain `late.includes` holds for both and is used where the
  // month itself takes another shape, as with piece rates or notes from the floor. Mixing up the
  // two would give the companies different events.
  const errs = (what: Late[number]) => !isRight && late.includes(what)
  vi.useRealTimers()
  const log: string[] = []
  // A multiplicative generator that overwrites the parameter `seed`. The product stays below 2^53
  // and is therefore exact. Seed 7919 becomes 382,258,049, so `random(3)` gives 2.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  const books = await openBooks(app, company)
  const { post, get, inside } = books
  const [period] = books.months
  const opening = '1002\t银行存款\t500000\t0\n4001\t实收资本\t0\t500000'
  await post('/fin/opening/import', { text: opening, replace: true })
  const suppliers = [await books.supplier('北林'), await books.supplier('南林')]
  const atHub: string[] = []
  for (const name of late.includes('hub') ? ['东林', '西林'] : []) {
    const texts = { contact: '', tel: '', addr: '', tag: '' }
    atHub.push((await post('/archive/add', { kind: 'supplier', name, ...texts })).id)
  }
  // Runs in the order of pushing. The correction of a price is pushed before the waiting invoice
  // or payment of the same purchase, which therefore meets the right price.
  const waiting: (() => Promise<unknown>)[] = []

  // Some of each has been there before.
  const goods: string[] = []
  for (const [name, price] of [
    ['木料', 20],
    ['钢板', 30],
  ] as const) {
    // Wood at 20 is typed as 0 where prices are missing, and as 200 where they are wrong.
    const typed = errs('unpriced') ? 0 : errs('material') ? 10 * price : price
    const { sku } = await post('/mat/save', material({ name, price: typed }))
    goods.push(sku)
    await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 50 })
    if (typed !== price)
      waiting.push(async () => {
        // The price is read when the correction runs, since it may have changed during the month;
        // if it is right by then, nothing is sent. `put` is declared further down, which works
        // because this runs long after.
        const was = (await inside((change) => MATERIALS.get(change, sku)))!.price
        if (was !== price) await put('/mat/edit', { sku, was: { price: was }, now: { price } }, name)
      })
  }
  /** Says that a price has always been another one. */
  const put = (path: string, body: object, what: string) =>
    post(path, { ...body, twins: { [`price ${what}`]: 'same' } })

  // Shared by both ways of buying, so no two invoices of a company get the same number. The first
  // is 20000001.
  let invoices = 0
  // Orders from 采购付款 by their number. `receive` takes the quantity from here, so an order must be
  // noted before it is received; `undo` and `sendBack` look here, too.
  const received = new Map<string, { sku: string; qty: number }>()
  const receive = (po: string) => {
    const counts = [{ ok: received.get(po)!.qty, bad: 0 }]
    return post('/pur/po/receive', { po, date: '', whId: 'WH-01', bin: 'A', counts, ...RECEIVED })
  }
  /** Ordered in 采购付款, received, and paid in the end. */
  async function buyAtHub(from: number, sku: string, qty: number, price: number) {
    // A quantity divisible by three is typed right, so right and wrong prices stand side by side:
    // at 22, 41 pieces are typed at 220 and 42 pieces at 22.
    const typed = errs('hub') && qty % 3 ? price * 10 : price
    const { name, unit } = (await inside((change) => stockAt(change, sku, 'WH-01')))!
    const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
    const line = { name, sku, unit, qty, price: typed }
    const { no } = await post('/pur/po/save', { ...terms, supId: atHub[from], ...line })
    received.set(no, { sku, qty })
    await receive(no)
    if (typed !== price)
      waiting.push(() => put('/pur/po/price', { no, name, was: { price: typed }, now: { price } }, name))
    const number = `${20_000_000 + ++invoices}`
    waiting.push(async () => {
      // Reckoned with the right price in both companies; a mistyped order has been corrected by
      // now.
      const amt = round(qty * price)
      const invoice = { type: '电子发票', code: '', no: number, date: dayText(), amt, img: [PICTURE] }
      const asked = { po: no, planDate: '', budgetItem: '', memo: '', invoice }
      const { no: payment, amt: cash } = await post('/pur/pay/request', asked)
      const how = { date: '', way: '银行转账', serial: '', proof: [PICTURE] }
      await post('/pur/pay/confirm', { no: payment, cash, ...how })
    })
  }

  async function buy(from: number, sku: string, qty: number, price: number) {
    // The remainder picks the mistake. At a price of 20, 21 pieces are typed at 20, 22 pieces at
    // 200 and 23 pieces at 22.
    const typed = errs('purchase') ? round(price * [1, 10, 1.1][qty % 3]!) : price
    await books.buy(suppliers[from]!, sku, qty, typed, 'WH-01')
    const { iid } = (await inside((change) => PURCHASES.all(change))).at(-1)!
    if (typed !== price)
      waiting.push(() => put('/pur/order/price', { iid, was: { price: typed }, now: { price } }, sku))
    // Wood is taxed less than steel.
    const amount = round((qty * price) / (sku === goods[0] ? 1.09 : 1.13))
    const number = `${20_000_000 + ++invoices}`
    // Looked up now, while this delivery is the last in the list; by the time a waiting invoice is
    // entered, others may have followed.
    const own = (await inside(openDeliveries)).at(-1)!.id
    // The accountant reads on the invoice for which goods it is, and may take it for a part of them.
    const choose = (keys: string[]) =>
      qty % 2 && keys.includes(`part ${own}`) ? `part ${own}` : `goods ${own}`
    const isBooked = late.includes('booked')
    const paper = [number, ['北林', '南林'][from]!, amount, round(qty * price - amount)] as const
    const invoice = () => books.invoice(...paper, isBooked ? choose : undefined)
    // With `booked` the invoice comes at once in both companies. Where invoices are what is late,
    // it comes at once in the right company and waits in the other. In the remaining cases it
    // waits in both.
    if (isBooked || (late.includes('invoices') && isRight)) await invoice()
    else waiting.push(invoice)
  }

  /** Each stool is cut and glued. */
  const routes: string[] = []
  for (const n of late.includes('rates') ? [1, 2, 3] : []) {
    const steps = ['裁切', '胶合'].map((name, at) => {
      // One step of each route is typed wrong. Route 1 gets 20 instead of 2 for its first step and
      // a right 3 for its second; route 2 gets a right 3, then 40 instead of 4.
      const rate = n + at + 1
      return {
        ...OUTPUT,
        ...PLACE,
        ins: [INPUT],
        name,
        rate: errs('rates') && (n + at) % 2 ? rate * 10 : rate,
      }
    })
    const { code } = await post('/route/save', { prod: `凳${n}`, base: 1, unit: '个', steps })
    routes.push(code)
    if (errs('rates'))
      waiting.push(async () => {
        const was = (await inside((change) => ROUTINGS.get(change, code)))!.steps
        // Copies the stored steps and replaces nothing but the rate, so the edit leaves their
        // other fields alone.
        const now = was.map((step, at) => ({ ...step, rate: n + at + 1 }))
        const wrong = was.filter(({ rate }, at) => rate !== now[at]!.rate).map(({ name }) => name)
        const edit = { code, was: { steps: was }, now: { steps: now } }
        await put('/route/save', edit, `凳${n} ${wrong.join(' ')}`)
      })
  }
  const orders: { no: string; rt: string; id: number; order_no: string; qty: number; sent: number }[] = []
  for (const n of [1, 2, 3]) {
    const customer_id = Number((await books.customer(`客${n}`)).slice(2))
    const items = [{ product_code: `G${n}`, product_name: `凳${n}`, unit: '个', qty: 4, price: 5000 }]
    const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
    const { id, order_no } = await post('/so/save', { ...head, items })
    const plan = { order: order_no, rt: '', qty: 4, unit: '个', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', plan)
    // `routes` was filled in the same order, so route n belongs to order n. Without piece rates it
    // is empty and `rt` is undefined.
    orders.push({ no, rt: routes[n - 1]!, id, order_no, qty: 4, sent: 0 })
  }
  const bill = { product_code: 'ZJ-1', product_name: '支架', mat_name: '', loss_pct: 0 }
  for (const [at, sku] of goods.entries()) await post('/cost/bom/save', { ...bill, sku, qty: at + 1 })
  const { id: other } = await post('/wms/warehouse/save', {
    name: '二号仓',
    type: '原料',
    mgr: '',
    loc: '',
    area: 0,
    stack: '',
    stacks: 0,
    cap: 0,
    bad: false,
  })

  const move = (as: Movement['as'], sku: string, qty: number, rel: string) =>
    inside((change) => bookStock(change, [{ sku, wh: 'WH-01', qty }], { as, rel }))

  /** Somebody on the floor has taken goods in, and said what they had cost. */
  async function noteOnFloor(sku: string, qty: number) {
    const price = 19 + random(4)
    const typed = errs('floor') ? price * 10 : price
    const { name: mat_name } = (await inside((change) => stockAt(change, sku, 'WH-01')))!
    await post('/ops/save', { kind: 'in', mat_name, sku, qty, price: typed, wh: 'WH-01' }, 'staff')
    // Takes the first pending note, which counts on no other being open: each is passed before the
    // next is saved.
    const [{ id }] = (await get('/ops/list?pending=1')).list
    await post('/ops/handle', { id, action: 'pass' })
    const paper = (await get(`/wms/docs?sku=${sku}`)).list[0].id
    if (typed !== price)
      waiting.push(() => post('/wms/doc/price', { id: paper, was: { price: typed }, now: { price } }))
  }

  // A step refuses by throwing, and the loop below logs it. What a step draws for itself is drawn
  // before its first request, so a refusal by the app can't shift the random sequence.
  const steps: Record<string, (own: (typeof orders)[0], sku: string, qty: number) => Promise<unknown>> = {
    async pick({ no }, sku, qty) {
      await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty, by: '' })
    },
    giveBack: ({ no }, sku, qty) =>
      post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: Math.ceil(qty / 3), order: no }),
    // Arguments are evaluated from left to right: the supplier, then a quantity from 5 to 64, then
    // a price from 19 to 22.
    buy: (_, sku, qty) =>
      (late.includes('hub') ? buyAtHub : buy)(random(2), sku, qty * 5 + random(20), 19 + random(4)),
    async deliver(own) {
      if (own.sent === own.qty) throw new Error('gone')
      const left = own.qty - own.sent
      // One to four pieces, but no more than are left. Without prices all of them go at once, so
      // no cost has to be shared between two deliveries.
      const qty = !late.includes('unpriced') ? Math.min(left, 1 + random(4)) : left
      await post('/prod/wo/report', { no: own.no, qty })
      await post('/prod/wo/receive', {
        no: own.no,
        qty: own.sent + qty,
        wh: 'WH-02',
        loc: '',
        quality: '合格',
      })
      await post('/so/deliver', { order_id: own.id })
      // Counted last: a refusal above throws first, and the pieces remain to be delivered.
      own.sent += qty
    },
    takeOut: (_, sku, qty) => post('/wms/doc/book', { ...paper, kind: '出库', sku, qty }),
    bringIn: (_, sku, qty) =>
      late.includes('floor')
        ? noteOnFloor(sku, qty)
        : post('/wms/doc/book', { ...paper, kind: '入库', sku, qty }),
    async count(_, sku, qty) {
      const { qty: sys } = (await inside((change) => stockAt(change, sku, 'WH-01')))!
      // With 50 in the books, an odd `qty` counts 51 and an even one 49. An empty store can't fall
      // below 0.
      const real = Math.max(0, sys + (qty % 2 ? 1 : -1))
      const { no } = (await post('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku, sys, real }] }))
        .count
      await post('/wms/count/approve', { no })
    },
    async returned({ order_no }) {
      // Without a shipment `sent` is undefined and reading its `sku` throws, which is logged like
      // any refusal.
      const [sent] = await inside((change) => SHIPMENTS.all(change, { of: order_no }))
      await post('/wms/doc/book', {
        ...paper,
        kind: '入库',
        sku: sent!.sku,
        wh: 'WH-02',
        qty: 1,
        order: sent!.no,
      })
    },
    async sendBack(_, sku) {
      const line = (await inside((change) => PURCHASES.all(change))).find((each) => each.sku === sku)
      // The first purchase of this material is taken, and failing that an order from 采购付款.
      const no = line?.no ?? [...received].find(([, own]) => own.sku === sku)?.[0]
      if (!no) throw new Error('nothing bought')
      await post('/wms/doc/book', { ...paper, kind: '出库', sku, qty: 2, rel: '退货', order: no })
    },
    // `qty` picks both figures: 1 means two pieces at step 2, and 2 means three pieces at step 1.
    work: ({ no, rt }, _sku, qty) =>
      post('/proc/report', { rt, step: 1 + (qty % 2), qty: 1 + (qty % 3), wo: no, by: WORKER }),
    scrap: (_, sku) => move('scrap', sku, -1, '报废'),
    repair: (_, sku) => move('repair', sku, -1, '维修领用'),
    assemble: (_, _sku, qty) => post('/asm/line', { fg: 'ZJ-1', qty: Math.ceil(qty / 3), wh: 'WH-02' }),
    sellAssembled: () =>
      inside((change) =>
        bookStock(change, [{ sku: 'ZJ-1', wh: 'WH-02', qty: -1 }], { as: 'sale', rel: '零售' }),
      ),
    async transfer(_, sku, qty) {
      const goods = { sku, fromWh: 'WH-01', toWh: other, toLoc: '', note: '', qty }
      await post('/wms/move/receive', { no: (await post('/wms/move/send', goods)).no })
    },
    async undo() {
      const { list } = await get('/wms/docs')
      const { id, rel } = list.find(({ undoable }: { undoable?: true }) => undoable)
      await post('/wms/doc/undo', { id })
      // What was bought is entered anew, and has one invoice.
      for (const no of received.keys()) if (rel.startsWith(`${no} 验收`)) await receive(no)
      // The other kind of purchase is received again in full, as its invoice is for the whole
      // quantity.
      const line = (await inside((change) => PURCHASES.all(change))).find((each) => rel.includes(each.no))
      if (line && rel.includes('入库')) {
        const { iid, qty: total } = line
        await post('/pur/receipt/create', { iid, total, good: total, why: '其他', wh: 'WH-01', loc: '' })
      }
    },
  }
  // Whoever sends goods back gets an invoice for that, too. And nobody can tell which share of no cost has been delivered.
  const untold = { sendBack: 'invoices', returned: 'unpriced' } as const
  // Depends on `late` but not on `isRight`, so an index drawn below names the same step in both
  // companies. A name that `untold` lacks gives undefined, which `late` doesn't include, and
  // stays.
  const wanted = Object.keys(steps).filter(
    (name) => (name !== 'work' || routes.length) && !late.includes(untold[name as keyof typeof untold]),
  )
  // Has both steps worked on for each order, so the wrong rate of each route enters the wages
  // whatever is drawn later.
  for (const own of routes.length ? orders : []) for (const qty of [1, 2]) await steps.work!(own, '', qty)
  if (late.includes('floor')) await noteOnFloor(goods[0]!, 30)
  // 40 isn't divisible by three, so both orders are mistyped at 220, and there is something to
  // correct whatever is drawn.
  for (const from of atHub.keys()) await buyAtHub(from, goods[from]!, 40, 22)
  for (const { no } of orders)
    for (const sku of goods) await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty: 4, by: '' })
  for (let step = 0; step < 18; step++) {
    const [order, name] = [orders[random(3)]!, wanted[random(wanted.length)]!]
    const [qty, sku] = [1 + random(9), goods[random(2)]!]
    const what = `${name} ${qty} ${sku} ${order.no}`
    // Refusals are kept, not raised. Of the message the first line counts, with its figures
    // replaced by #, so that two refusals which differ just in an amount are alike. The quantities
    // in `what` are compared exactly.
    await steps[name]!(order, sku, qty).then(
      () => log.push(what),
      (refusal: Error) => log.push(`(${what}: ${refusal.message.split('\n')[0]!.replace(/[\d.]+/g, '#')})`),
    )
  }
  for (const correct of waiting) await correct()
  // What waited for its seller, as it was dearer than the goods, is booked now.
  const left = (await get('/fin/invoice/to-book')).list.map(({ id }: { id: number }) => id)
  if (left.length) await post('/fin/invoice/to-voucher', { ids: left })

  async function figures() {
    const list = await inside(
      ({ sql }) => sql<{ sku: string; qty: number; cents: number }>`
        select sku, qty, cents from stock_values where company = ${company} and qty > 0 order by sku`,
    )
    // The rows are sorted by sku, so a position means the same goods in both companies as long as
    // both hold the same kinds.
    const worth = list.flatMap(({ qty, cents }) => [qty, cents / 100])
    const costs = []
    for (const { no } of orders) costs.push((await get(`/prod/wo/cost?no=${no}`)).cost)
    const { rows } = await get('/prod/wo/margins')
    const margins = rows.flatMap((row: { material: number; operations: number }) => [
      row.material,
      row.operations,
    ])
    const { wage } = (await get('/proc/summary')).all
    // Folds the bank and what suppliers are owed into one figure: 900 under 1002 with 100 under
    // 2202 gives 800, the same as 800 with nothing owed.
    const trial = async () => {
      const { list } = await get(`/fin/trial?period=${period}`)
      const ends = Object.fromEntries(list.map(({ code, end }: { code: string; end: number }) => [code, end]))
      // A supplier who was paid less, because goods that went back had seemed dearer, is owed the rest.
      return { ...ends, 1002: ends[1002] - (ends[2202] ?? 0), 2202: 0 }
    }
    const { gap, causes, rests } = await get('/fin/stock/gap')
    // Keyed by month and cause, so a cause found in one company alone is compared with 0 and
    // doesn't shift the others.
    const amounts = Object.fromEntries(causes.map((each: any) => [`${each.month} ${each.what}`, each.amount]))
    return {
      worth,
      costs,
      wage,
      margins,
      trial: await trial(),
      gap,
      amounts,
      rests: rests.map((each: any) => each.amount),
    }
  }
  const now = await figures()
  // A refusal to settle doesn't fail the test; the trial balance is read again either way and
  // compared.
  await post('/fin/stock/settle', { rest: '6602' }).catch(() => {})
  return { log, figures: { ...now, settled: (await figures()).trial } }
}

/**
 * Turns nested figures into paths: `{ trial: { 1002: 800 } }` becomes `trial.1002` with 800. Items
 * of arrays are named by their index, as in `worth.0`.
 */
const flat = (all: object): [string, number][] =>
  Object.entries(all).flatMap(([key, value]) =>
    typeof value === 'object'
      ? flat(value).map(([inner, figure]) => [`${key}.${inner}`, figure] as [string, number])
      : [[key, value]],
  )

/**
 * Counts on with each month, so no run finds the goods or entries of another in its books.
 */
let company = 9100
const seeds = Array.from({ length: Number(process.env.MONTHS ?? 2) }, (_, at) => at + 1)
const cases = Object.entries(LATE).flatMap(([what, late]) => seeds.map((seed) => ({ what, seed, late })))
test.each(cases)('month $seed, at whose end $what', async ({ seed, late }) => {
  const right = await month(company++, seed * 7919, late, true)
  const corrected = await month(company++, seed * 7919, late, false)
  // Figures are comparable only after the same events, so the logs are checked first.
  expect(corrected.log).toEqual(right.log)
  const [was, now] = [new Map(flat(right.figures)), new Map(flat(corrected.figures))]
  // Takes the keys of both sides; a figure that one side lacks counts as 0. Up to 0.05 passes as
  // rounding: 100.04 against 100.00 is alike, 100.06 is not.
  const off = [...new Set([...was.keys(), ...now.keys()])]
    .map((key) => [key, was.get(key) ?? 0, now.get(key) ?? 0] as const)
    .filter(([, one, other]) => Math.abs(one - other) > 0.05)
  expect(off, right.log.join('\n')).toEqual([])
})
