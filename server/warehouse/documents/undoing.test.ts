/** What was typed ten times too large is taken back, and everything is as if nobody had ever entered it. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText, lastDayOf } from '../../../api/times'
import { DOCUMENT_KINDS, PAPER_KINDS } from '../../../api/warehouse/states'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

/**
 * The app and company 791's books are shared by the whole file, so what one test enters stays for
 * the next. That is why the tests compare figures before and after rather than with fixed totals.
 */
const app = await shareTestApp()
// Later tests move the date with `on`, so the real clock is put back at the end.
afterAll(() => void vi.useRealTimers())

const company = 791
const books = await openBooks(app, company)
const { inside, post, get } = books
const PICTURE = 'data:image/png;base64,AAAA'

const party = await books.customer('江北泵业')
const vendor = await books.supplier('申联')
const { sku: steel } = await post('/mat/save', material({ name: '圆钢', unit: 'kg', price: 10 }))
await books.buy(vendor, steel, 19_500, 9, 'WH-01')
// Some of it is used already, and its invoice hasn't come.
await post('/wms/doc/book', { kind: '出库', sku: steel, qty: 500, wh: 'WH-01', loc: '', rel: '', by: '' })
// Of the 19,500 kg bought, 500 have just gone out, so this batch takes in exactly the 19,000 that
// are left.
await post('/inv/batch/in', { sku: steel, qty: 19_000, batch_no: 'L1' })
// A stand is put together from blanks, which lie at the line, and steel.
const { sku: blank } = await post(
  '/mat/save',
  material({ name: '半成品·毛坯', cat: '半成品', unit: '件', price: 3 }),
)
await books.buy(vendor, blank, 900, 3, 'WH-05')
for (const [sku, qty] of [
  [blank, 2],
  [steel, 1],
] as const)
  await post('/cost/bom/save', {
    product_code: 'ZJ-1',
    product_name: '支座',
    sku,
    mat_name: '',
    qty,
    loss_pct: 0,
  })
// By the parts list above, 10 stands call for 20 blanks and 10 kg of steel. The product thus
// exists before any road takes its first snapshot.
await post('/asm/line', { fg: 'ZJ-1', qty: 10, wh: 'WH-02' })
const bill = { product_code: 'CD-1', product_name: '传动轴', sku: steel, mat_name: '', qty: 5, loss_pct: 0 }
// At 5 kg a shaft without loss, an order for 100 needs 500 kg, which is what `made` picks by hand
// for production.
await post('/cost/bom/save', bill)

/** An order for 100 of the product, made by the chain or dispatched to production. */
async function order(way: 'chain' | 'production') {
  // 100 pieces at 200 make a bill of 20,000, the amount that the shipment road and the test of
  // lowered bills count on.
  const items = [{ product_code: 'CD-1', product_name: '传动轴', unit: '件', qty: 100, price: 200 }]
  // The party's code has two characters before the customer's number, which the order wants alone.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items, confirmed: true })
  if (way === 'production') {
    const plan = { order: order_no, rt: '', qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
    // Production's endpoints name a work order by its number, so the 0 merely fills the shape
    // shared with the chain's orders. It must not be sent to `/wo/issue` or `/wo/finish`.
    return { order_id, order_no, wo: (await post('/prod/wo/save', plan)).no as string, wo_id: 0 }
  }
  await post('/so/to-wo', { order_id })
  const [work] = (await get(`/so/detail?id=${order_id}`)).wos
  return { order_id, order_no, wo: work.wo_no as string, wo_id: work.id as number }
}
type Order = Awaited<ReturnType<typeof order>>

/**
 * Brings an order to the point where its goods can enter the store. The chain issues material by
 * the work order's id; production picks the 500 kg and reports 100 pieces. Receiving or finishing
 * is left to the caller, since that is the step some roads take back.
 */
async function made(way: 'chain' | 'production') {
  const own = await order(way)
  if (way === 'chain') {
    await post('/wo/issue', { wo_id: own.wo_id })
    return own
  }
  await post('/prod/wo/pick', { no: own.wo, sku: steel, wh: 'WH-01', qty: 500, by: '' })
  await post('/prod/wo/report', { no: own.wo, qty: 100 })
  return own
}
async function finished() {
  const own = await made('chain')
  await post('/wo/finish', { wo_id: own.wo_id, good_qty: 100, bad_qty: 0 })
  return own
}
async function delivered() {
  const own = await finished()
  await post('/so/deliver', { order_id: own.order_id })
  return own
}

async function purchase(): Promise<{ iid: number }> {
  // The price of 12 differs from the 9 at which the steel in stock was bought, so an arrival
  // shifts what a kilo is worth, and the snapshot shows in cents whether taking it back restores
  // that.
  const items = [{ sku: steel, qty: 100, price: 12 }]
  const { id } = await post('/pur/order/save', { supplier_id: vendor, expect_date: '', wh: 'WH-01', items })
  return (await get(`/lists/window?list=purchases&of=${id}`)).rows[0]
}
/**
 * Several tests begin the 验收 road in the same company, so the counter gives each run a supplier
 * with a name of its own.
 */
let bought = 0
async function hubOrder() {
  const texts = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { kind: 'supplier', name: `宝山${++bought}`, ...texts })
  const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), name: '圆钢', sku: steel }
  return post('/pur/po/save', { ...terms, supId, unit: 'kg', qty: 100, price: 12 })
}

const input = { sku: steel, kind: '原料', name: '圆钢', qty: 5, unit: 'kg' }
const pay = { mode: '计件', rate: 0.5, stdH: 0, speed: 0, speedUnit: '件/小时' }
const output = { outKind: 'semi', outName: '坯', outSku: '', outQty: 1, outUnit: '件', yield: 100 }
const step = {
  name: '下料',
  ...output,
  ...pay,
  workMode: '人工',
  maxWorkers: 9,
  ins: [{ ...input, basis: 'hour' }],
}
const { code: rt } = await post('/route/save', { prod: '支架', base: 1, unit: '件', steps: [step] })
/** A worker has scanned the step's code and asked for material, for a work order or for none. */
const request = (wo: string) => {
  // Asks for 100 in place of the template's 5, which is the step's own need.
  const inputs = [{ ...input, qty: 100 }]
  return post('/floor/pick/request', { code: `RTS-${rt}-1`, worker: 'u3', inputs, wo }, 'staff')
}

const paper = { wh: 'WH-01', loc: '', rel: '', by: '' }
const signed = { name: '王', img: PICTURE }
const proof = {
  photos: { delivery: [PICTURE], receipt: [PICTURE] },
  signs: { delivery: signed, receiver: signed, reviewer: signed },
}

/**
 * Looks up the paper now but answers a function that takes it back later. The id stays fixed, so a
 * second call meets the same paper and must be refused; searching again would find another one. It
 * relies on the list beginning with the newest.
 */
const undoNewest = async () => {
  const { id } = (await get('/wms/docs')).list.find(({ undoable }: { undoable?: true }) => undoable)
  return () => post('/wms/doc/undo', { id })
}

/** The papers by hand that move goods. */
const byHand = PAPER_KINDS.filter((kind) => DOCUMENT_KINDS[kind].in || DOCUMENT_KINDS[kind].out)

/**
 * What `begin` answers is handed to `enter`, and what `enter` answers to `undo`. `begin` makes
 * whatever must exist beforehand; the snapshot is taken after it, so only the work of `enter` has
 * to vanish.
 */
type Road = [
  begin: () => Promise<any>,
  enter: (begun: any) => Promise<any>,
  /** Where another screen than that of the store's documents takes it back. */
  undo?: (entered: any) => () => Promise<unknown>,
]
/**
 * The names serve as test titles and as keys by which later tests pick a road. The first two
 * groups are built from the document kinds, so a kind by hand that moves goods is covered as soon
 * as it is added there.
 */
const roads: Record<string, Road> = {
  ...Object.fromEntries(
    byHand.map((kind): [string, Road] => [
      `${kind}单`,
      [async () => {}, () => post('/wms/doc/book', { ...paper, kind, sku: steel, qty: 100 })],
    ]),
  ),
  ...Object.fromEntries(
    byHand
      .filter((kind) => DOCUMENT_KINDS[kind].out)
      .map((kind): [string, Road] => [
        `${kind}单（为订单做的货）`,
        [finished, () => post('/wms/doc/book', { ...paper, kind, wh: 'WH-02', sku: 'CD-1', qty: 100 })],
      ]),
  ),
  '出库单（给工单）': [
    () => order('production'),
    ({ wo }: Order) => post('/wms/doc/book', { ...paper, kind: '出库', sku: steel, qty: 100, order: wo }),
  ],
  领料: [
    () => order('production'),
    ({ wo: no }: Order) => post('/prod/wo/pick', { no, sku: steel, wh: 'WH-01', qty: 100, by: '' }),
  ],
  工单领料: [
    // Once its materials were issued, a work order knows their names.
    async () => {
      // `made` has issued the materials already, and the undo takes them back before the snapshot.
      // Otherwise the names that stay in the work order would count as a difference.
      const own = await made('chain')
      await (
        await undoNewest()
      )()
      return own
    },
    ({ wo_id }: Order) => post('/wo/issue', { wo_id }),
  ],
  发料: [() => request(''), ({ no }) => post('/floor/pick/issue', { no })],
  '发料（给工单）': [
    async () => request((await order('production')).wo),
    ({ no }) => post('/floor/pick/issue', { no }),
  ],
  到货质检: [
    purchase,
    ({ iid }) =>
      post('/pur/receipt/create', { iid, total: 100, good: 90, why: '外观破损', wh: 'WH-01', loc: '' }),
  ],
  验收: [
    hubOrder,
    ({ no: po }) =>
      post('/pur/po/receive', {
        po,
        date: '',
        whId: 'WH-01',
        bin: 'A',
        counts: [{ ok: 90, bad: 5 }],
        ...proof,
      }),
  ],
  成品入库: [
    () => made('production'),
    ({ wo: no }: Order) => post('/prod/wo/receive', { no, qty: 100, wh: 'WH-02', loc: '', quality: '合格' }),
  ],
  完工: [() => made('chain'), ({ wo_id }: Order) => post('/wo/finish', { wo_id, good_qty: 90, bad_qty: 5 })],
  半成品产出: [
    async () => {},
    () => post('/lineside/output', { sku: blank, name: '', unit: '', qty: 400, wo: '', note: '', by: '' }),
    ({ output }) =>
      () =>
        post('/lineside/output/undo', { no: output.no }),
  ],
  成品组装: [async () => {}, () => post('/asm/line', { fg: 'ZJ-1', qty: 40, wh: 'WH-02' })],
  成品组装入库: [
    async () => {},
    () => post('/asm/simple', { semi: blank, used: 80, fg: 'ZJ-1', made: 40, wh: 'WH-02' }),
    ({ id }) =>
      () =>
        post('/asm/undo', { id }),
  ],
  发货单: [
    finished,
    ({ order_no }: Order) =>
      post('/sales/shipment/save', {
        party,
        order: order_no,
        sku: 'CD-1',
        whId: 'WH-02',
        loc: '',
        qtyN: 100,
        qty: '100 件',
        amount: 20_000,
        carrier: '',
        st: '已发货',
        confirmed: true,
      }),
  ],
  客户退货: [
    delivered,
    async ({ order_no, qty = 100 }: Order & { qty?: number }) => {
      // Shafts were sent for other orders too, so the paper is looked up by this order's number.
      // Without a `qty` all 100 come back; the test of lowered bills passes its own.
      const sent = await get('/wms/sent?sku=CD-1')
      const { no } = sent.find((each: { order: string }) => each.order === order_no)
      return post('/wms/doc/book', { ...paper, kind: '入库', wh: 'WH-02', sku: 'CD-1', qty, order: no })
    },
  ],
}

/** What the company has, owes and is owed, and how far its records are. */
const state = () =>
  inside(async ({ sql }) => {
    // Papers taken back stay as rows with zero quantity, and a voucher may be offset by another.
    // The queries therefore skip zeros and compare sums, so an entry and its reversal count as
    // nothing, while a cent or a kilo left over shows.
    const rows = {
      stock:
        await sql`select sku, wh, qty from stock where company = ${company} and qty <> 0 order by sku, wh`,
      worth:
        await sql`select sku, qty, cents from stock_values where company = ${company} and qty > 0 order by sku`,
      unbooked: await sql`select cause, sum(cents) as cents from stock_unbooked where company = ${company}
        group by cause having sum(cents) <> 0 order by cause`,
      uninvoiced:
        await sql`select sku, vid, sum(owed) as cents from stock_docs where company = ${company} and owed <> 0
        group by sku, vid order by sku, vid`,
      batches:
        await sql`select sku, batch_no, sum(qty) as qty from batches where company = ${company} and qty > 0
        group by sku, batch_no order by sku, batch_no`,
      origins:
        await sql`select sku, origin, sum(qty) as qty from goods_origins where company = ${company} and qty > 0
        group by sku, origin order by sku, origin`,
      books:
        await sql`select code, party, sum(debit - credit) as cents from fin_lines where company = ${company}
        group by code, party having sum(debit - credit) <> 0 order by code, party`,
      owed: await sql`select order_no, amount from receivables where company = ${company} order by order_no, amount`,
      inspections:
        await sql`select source_no, qty, result from inspection_orders where company = ${company} order by id`,
      output:
        await sql`select op, sum(good) as good, sum(bad) as bad, sum(finished) as finished from work_days
        where company = ${company} group by op having sum(good + bad + finished) > 0 order by op`,
      lists: await sql`select list, key, data from list_rows where company = ${company} and data is not null
        and list in ('purchases', 'purchaseReturns', 'arrivalInspections', 'goodsReceipts', 'inboundNotes', 'workOrders',
          'picks', 'pickLogs', 'chainOrders', 'chainWorkOrders', 'shipments', 'orders', 'customers', 'semiLogs', 'assemblies') order by list, key`,
    }
    // A work order that was begun stays so, and an order's timeline tells when it was touched.
    const lists = rows.lists.map(({ list, key, data }) => {
      // These fields are overwritten in each row, so this comparison can't notice a difference in
      // them, status included. The other fields must come back exactly.
      const row = { ...JSON.parse(data as string), rev: 0, st: '', tl: [], reports: [], last: '' }
      return [list, key, JSON.stringify(row)]
    })
    // The round trip leaves plain data: dates become text and undefined fields drop out, so
    // `toEqual` compares bare values.
    return JSON.parse(JSON.stringify({ ...rows, lists }))
  })

test.each(Object.entries(roads))('%s', async (_, [begin, enter, undoOf = undoNewest]) => {
  const begun = await begin()
  const before = await state()
  const entered = await enter(begun)
  // Without this check a road that changes nothing would pass, since there would be nothing to
  // take back.
  expect(await state()).not.toEqual(before)
  const undo = await undoOf(entered)
  await undo()
  expect(await state()).toEqual(before)
  // The same paper again: a second undo would move the goods twice. The pattern accepts both 已撤回
  // and 已经撤回.
  await expect(undo()).rejects.toThrow(/已经?撤回/)
  // The right one is entered then, and nobody is asked whether it is the same.
  await enter(begun)
})

// The second entry is the refusal expected for twice the quantity; a road without one skips that
// check. For 验收, 100 were ordered and 90 found good, so 10 are still to come and 180 is too many.
// For 客户退货, 200 can't come back of the 100 received.
test.each([
  ['入库单'],
  ['到货质检'],
  ['验收', '待收 10'],
  ['成品入库'],
  ['完工'],
  ['客户退货', '只收到 100'],
])('%s, put right to fewer, and back again, but not to more than there may be', async (road, most = '') => {
  const [begin, enter] = roads[road]!
  await enter(await begin())
  const { id, qty } = (await get('/wms/docs')).list.find((each: any) => each.undoable)
  const before = await state()
  // With a `qty` the endpoint sets the paper to that figure; it isn't a difference. The paper
  // keeps its id, so the same id serves to go from 100 to 99 and back.
  await post('/wms/doc/undo', { id, qty: qty - 1 })
  expect(await state()).not.toEqual(before)
  await post('/wms/doc/undo', { id, qty })
  expect(await state()).toEqual(before)
  if (most) await expect(post('/wms/doc/undo', { id, qty: 2 * qty })).rejects.toThrow(most)
})

test('a bill that was lowered for goods that never came back rises again, also a month later', async () => {
  const [, month] = books.months
  const { order_no } = await delivered()
  // Fetched anew each time, because the bill changes between the steps and is even deleted in one,
  // and `lower` must send its present amount as `was`.
  const owed = async () =>
    (await get('/ar/list')).list.find((each: { order_no: string }) => each.order_no === order_no)
  const lower = async (amount: number, difference = 'returned') => {
    const bill = await owed()
    return post('/ar/save', { id: bill.id, was: { amount: bill.amount }, now: { amount, difference } })
  }
  const back = async (qty: number) => {
    await roads['客户退货']![1]({ order_no, qty })
    return (await get('/wms/docs')).list[0].id as number
  }
  const settled = async (period: string) => {
    const { list } = await get(`/fin/trial?period=${period}`)
    // An account that the trial balance doesn't list for the period counts as zero.
    const end = (code: string) => list.find((each: { code: string }) => each.code === code)?.end ?? 0
    return [end('1122'), end('6001')]
  }
  const before = await settled(month)

  // 90 in place of 9: finance has lowered the bill, and the customer has paid the rest.
  const mistyped = await back(90)
  // 90 pieces at 200 are 18,000, so 2,000 of the 20,000 remain, which the customer then pays.
  await lower(2000)
  await post('/ar/receive', { id: (await owed()).id, amount: '2000', way: '银行转账', at: '' })
  on(`${month}-05`)
  await post('/wms/doc/undo', { id: mistyped })
  expect(await owed()).toMatchObject({ amount: 20_000, received: 2000 })
  // The bill is whole again, so the first account differs from the start by just the 2,000 paid,
  // and the second not at all.
  expect(await settled(month)).toEqual([before[0]! - 2000, before[1]])
  expect(await get('/sales/uninvoiced')).toContainEqual(
    expect.objectContaining({ order: order_no, amount: 20_000 }),
  )
  const { list: notices } = await get('/notice/list', 'manager')
  expect(notices.filter(({ is_read }: { is_read: boolean }) => !is_read)[0].content).toContain(order_no)

  // All of it, and the bill was deleted.
  const all = await back(100)
  await post('/ar/del', { id: (await owed()).id })
  expect(await owed()).toBeUndefined()
  await post('/wms/doc/undo', { id: all })
  // The deleted bill is there again with its full amount, though no bill was left to raise.
  expect(await owed()).toMatchObject({ amount: 20_000 })
  expect(await settled(month)).toEqual([before[0]! - 2000, before[1]])

  // What was taken off for another reason stays.
  const some = await back(10)
  // Lowered by 500 for a reason other than the return, so undoing the return leaves it at 19,500.
  await lower(19_500, 'today')
  await post('/wms/doc/undo', { id: some })
  expect(await owed()).toMatchObject({ amount: 19_500 })
  const others = await back(10)
  // This time 10 pieces at 200, or 2,000, come off as returned. The undo adds back just those,
  // from 17,500 to 19,500, and the earlier 500 stay off.
  await lower(17_500)
  await post('/wms/doc/undo', { id: others })
  expect(await owed()).toMatchObject({ amount: 19_500 })
})

test('a paper by hand that has given way to the order’s own isn’t taken back a second time', async () => {
  const { wo } = await order('production')
  const out = { ...paper, kind: '出库', sku: steel, qty: 33 }
  await post('/wms/doc/book', out)
  const [{ id }] = (await get('/wms/docs')).list
  const pick = { no: wo, sku: steel, wh: 'WH-01', qty: 33, by: '' }
  // The pick matches the paper by hand in material, store and quantity, so it is refused with a
  // question, whose text is kept. Had it gone through, `asked` would hold the answer instead and
  // the next check would fail.
  const asked = await post('/prod/wo/pick', { ...pick, twins: {} }).catch(({ message }: Error) => message)
  expect(asked).toContain('是同一批吗')
  const [moved] = await inside(
    ({ sql }) => sql`select booking from stock_docs where company = ${company} order by booking desc limit 1`,
  )
  // The answer names the earlier booking by its number and calls it the same, so the pick takes
  // the place of the paper by hand.
  await post('/prod/wo/pick', { ...pick, twins: { [`stock ${moved!.booking}`]: 'same' } })
  await expect(post('/wms/doc/undo', { id })).rejects.toThrow('不能撤回')
})

/** What each month's books hold, and what they lack for the accountant to book. */
const months = () =>
  inside(async ({ sql }) => ({
    books:
      await sql`select period, code, sum(debit - credit) as cents from fin_lines where company = ${company}
      group by period, code having sum(debit - credit) <> 0 order by period, code`,
    unbooked:
      await sql`select month, cause, sum(cents) as cents from stock_unbooked where company = ${company}
      group by month, cause having sum(cents) <> 0 order by month, cause`,
  }))

/**
 * Adds a case in which the shafts have already been delivered when more steel is picked for their
 * work order, so the undo has to correct the cost of goods that are gone.
 */
const late: typeof roads = {
  ...roads,
  '领料（订单已发货）': [
    async () => {
      const own = await made('production')
      await post('/prod/wo/receive', { no: own.wo, qty: 100, wh: 'WH-02', loc: '', quality: '合格' })
      await post('/so/deliver', { order_id: own.order_id })
      return own
    },
    roads.领料![1],
  ],
}
test.each(Object.entries(late))(
  '%s, taken back in the next month',
  async (_, [begin, enter, undoOf = undoNewest]) => {
    // The case before left the clock in the second month, so each one sets it back first.
    on(lastDayOf(books.months[0]))
    const begun = await begin()
    const before = await months()
    const undo = await undoOf(await enter(begun))
    on(`${books.months[1]}-03`)
    await undo()
    // The figures are grouped by month. An undo booked in the second month would leave the mistake
    // standing in the first and its opposite in the second, and fail here even though the two add
    // up to zero.
    expect(await months()).toEqual(before)
  },
)
