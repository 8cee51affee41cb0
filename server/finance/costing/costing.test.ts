/** Costing in a company without demonstration rows. The tests build on one another. */
import { expect, test, vi } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { FIRST_LINE, COST_TEMPLATES, stepsOf } from '../../../api/finance/costing/templates'
import { OVERHEAD } from '../../../api/finance/ledger/subjects'
import { dayText, instantOf } from '../../../api/times'
import { lineStepsFor } from './config'
import { findCaller } from '../../base/caller'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { material } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { WORKORDERS } from '../../production/orders/records'
import { PROCESS_LOGS } from '../../production/structure/process-logs'
import { CHAIN_WORK } from '../../sales/orders/records'
import { postWages } from '../ledger/wage-vouchers'
import { postVoucher } from '../ledger/vouchers'
import type { VoucherLine } from '../ledger/voucher-draft'
import { SEGMENT_RUNS, WORK_COSTS } from './records'

/**
 * The whole file shares one app and one company, so rows left by a test are there for the next.
 */
const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
/**
 * The session of the same token lets the tests write to the lists directly, in the company that
 * their requests reach.
 */
const session = (await findCaller(app.database.sql, `Bearer ${token}`))!
const period = dayText().slice(0, 7)

/**
 * Takes any path, also one with a query attached, and hands back the reply even when it was
 * refused. The cast is only there to satisfy the typed caller.
 */
const attempt = (key: string, body?: unknown, as = token) =>
  app.call(key as 'GET /cost/list', { token: as, body })
/**
 * Throws the refusal's message, so a step that should succeed fails the test at once instead of
 * passing on empty data.
 */
async function send<Key extends keyof Api>(key: Key, body?: unknown, query = '', as = token) {
  const reply = await attempt(key + query, body, as)
  if (!reply.ok) throw new Error(reply.msg)
  return reply.data as DataOf<Key>
}
const refusal = async (key: keyof Api, body: unknown) => (await attempt(key, body)).msg
const sheets = () => send('GET /cost/list', undefined, `?period=${period}`)
/**
 * Reads the line's current `rev` first, because the endpoint refuses any other. This is what lets
 * a test save the line repeatedly.
 */
const saveLine = async (steps: number) =>
  send('POST /cost/wizard/line', {
    rev: (await send('GET /cost/config')).line,
    line: FIRST_LINE,
    ops: stepsOf(COST_TEMPLATES.general.slice(0, steps), FIRST_LINE, 'pcs'),
  })

/** A work order of the chain for the product G1. */
async function newWork(qty: number) {
  // The quantity is also part of the customer's name, so tests that use different quantities get
  // different customers. The customer's id has two characters before its number, which `slice(2)`
  // removes for the order.
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id } = await send('POST /bizdata/customer/save', { ...blank, n: `客户${qty}`, credit: 1e6 })
  const { id: order_id } = await send('POST /so/save', {
    customer_id: Number(id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: 'G1', product_name: '画册', unit: '本', qty, price: 9 }],
  })
  await send('POST /so/to-wo', { order_id })
  // The order has a single item, and its first work order is the one returned.
  return (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos[0]!
}

test('settings that are not sent stay, and the price of power is the factory’s', async () => {
  // Nothing is stored yet, so the settings are those advised for the industry and depart from it
  // in nothing.
  expect(await send('GET /cost/config')).toMatchObject({ config: { wizard_done: false }, diff: [] })
  await send('POST /cost/config/apply-preset', { industry: 'general' })
  const { config } = await send('GET /cost/config')
  // Sends every setting both as it was and as it should be, so only the fields given in `now`
  // differ.
  const edit = (now: object) => send('POST /cost/config', { was: config, now: { ...config, ...now } })
  // `wizard_done` is sent along here but must stay false below: the endpoint keeps only the fields
  // it declares, and the wizard's own endpoint sets this one.
  await edit({ energy_price: 1, loss_start: 9, wizard_done: true })
  // Only one field is sent, and 0 has to be stored as a value, not taken for a missing one. The 9
  // of `loss_start` must survive this.
  const change = { was: { loss_single: 2 }, now: { loss_single: 0 } }
  expect(await send('POST /cost/config', change)).toEqual({ diff: ['loss_single'] })
  // The price is 1 by now, so an edit that started from 0.8 is refused and names the current
  // value.
  expect(await refusal('POST /cost/config', { was: { energy_price: 0.8 }, now: { energy_price: 2 } })).toBe(
    '「电价」刚被其他人改为「1」，请核对后再保存',
  )
  expect((await send('GET /cost/config')).config).toMatchObject({
    energy_price: 1,
    loss_start: 9,
    wizard_done: false,
  })
  // The costing settings do not store the price themselves. It is written to the factory's prices,
  // where this reads it back.
  expect((await send('GET /fac/tree')).energy_price).toBe(1)

  await saveLine(2)
  // A `rev` of 0 is right only while no line exists. After the first save it is out of date,
  // whereas `saveLine` asks for the current one and succeeds again.
  const stale = { rev: 0, line: FIRST_LINE, ops: [] }
  expect(await refusal('POST /cost/wizard/line', stale)).toContain('刚被其他人设置过')
  await saveLine(2)
  await send('POST /cost/wizard/done', {})
  expect((await send('GET /cost/config')).config).toMatchObject({ loss_single: 0, wizard_done: true })
})

test('a line’s speeds hold for the unit in which its work order counts', async () => {
  const measure = (was: string, now: string) =>
    send('POST /cost/config', { was: { meter_unit: was }, now: { meter_unit: now } })
  // No product is named, so no weight can be looked up and only the units decide the speeds.
  const speeds = async (...units: string[]) => {
    const stepsFor = await lineStepsFor({ sql: app.database.sql, session })
    return units.map((unit) => stepsFor(unit, '')[0]!.speed)
  }
  // The line makes 1,000 pieces an hour. For 万本, which is 10,000 pieces, that is 1,000 / 10,000 =
  // 0.1 an hour, while 本 and 箱 count as one piece each.
  expect(await speeds('本', '万本', '箱')).toEqual([1000, 0.1, 1000])
  await measure('pcs', 'ton')
  // Now the speed is 1,000 tons an hour, which is 1,000,000 in 千克. A 桶 has no known weight, so its
  // speed becomes 0, which stands for unknown.
  expect(await speeds('吨', '千克', '桶')).toEqual([1000, 1_000_000, 0])
  // Puts the unit back, since the tests that follow count on speeds by the piece.
  await measure('ton', 'pcs')
})

test('a trial prices the bill and the line’s hours, and its sheet is kept once', async () => {
  const { sku } = await send('POST /mat/save', material({ name: '铜版纸', unit: '令' }))
  // Stocks the shelf directly with 5,000, enough for the 520 that the next test issues.
  await app.database.change(({ sql }) => stockShelf({ sql, session }, [{ sku, wh: 'WH-01', qty: 5000 }]))
  const line = { product_code: 'G1', product_name: '画册', sku, mat_name: sku, qty: 0.5, loss_pct: 4 }
  const order = { product_code: 'G1', qty: 1000, oh_total: 54 }
  // The order is refused before the product has a bill, and the same order is priced further down
  // once it has one.
  expect(await refusal('POST /cost/calc', order)).toContain('没有 BOM')
  const first = await send('POST /cost/bom/save', line)
  // A material that is pasted by its name is the same one.
  expect(await send('POST /cost/bom/save', { ...line, sku: '铜版纸' })).toEqual(first)
  // A material that the warehouse does not know may still be on the bill. It is marked unknown
  // there, and the trial shows it as unpriced with an amount of 0.
  const { id } = await send('POST /cost/bom/save', { ...line, sku: 'X', mat_name: 'X' })
  expect((await send('GET /cost/bom')).list.map((each) => [each.sku, each.isUnknown])).toEqual([
    [sku, undefined],
    ['X', true],
  ])

  const { items, ops, ...trial } = await send('POST /cost/calc', order)
  // 1,000 pieces at 0.5 each with 4% loss need 1,000 × 0.5 × 1.04 = 520, and 5,200 yuan for them
  // is 10 a unit.
  expect(items).toEqual([
    { mat_name: '铜版纸', use_qty: 520, unit: '令', amount: 5200 },
    { mat_name: 'X', use_qty: 520, unit: '', amount: 0, unpriced: true },
  ])
  // The total is 5,200 of material, 146 of labour and 54 of overhead. Over 1,000 pieces that is
  // 5.4 each, and the overhead is 1 percent of the 5,400.
  expect(trial).toMatchObject({
    total_hours: 5,
    labor_cost: 146,
    total_cost: 5400,
    unit_cost: 5.4,
    oh_ratio: 1,
  })
  const sheet = { period, ...trial, detail: { items, ops } }
  await send('POST /cost/save', sheet)
  await send('POST /cost/save', sheet)
  // Here the total contradicts its parts. The next sheet does add up, as 1 + 146 + 54 = 201, but
  // its material contradicts the 5,200 in its detail, so both must be refused.
  expect(await refusal('POST /cost/save', { ...sheet, total_cost: 1 })).toContain('不符')
  expect(await refusal('POST /cost/save', { ...sheet, mat_cost: 1, total_cost: 201 })).toContain('不符')
  // Saving the same sheet twice left one, so the sums are those of a single trial.
  expect((await sheets()).sum).toEqual({ count: 1, total: 5400, mat: 5200, labor: 146, oh: 54 })

  await send('POST /cost/bom/del', { id })
  expect((await send('GET /cost/bom')).list).toMatchObject([{ sku }])
})

test('work orders cost what was issued, share the ledger’s overhead, and make one sheet', async () => {
  const [large, small] = [await newWork(1000), await newWork(500)]
  // Only the large order gets its material, so the small one must show a material cost of 0 below
  // although both follow the same bill.
  await send('POST /wo/issue', { wo_id: large.id })
  // Voucher amounts are in fen: 30,000 are 300 yuan of overhead. The orders for 1,000 and 500
  // pieces share them as 200 and 100.
  const lines: VoucherLine[] = [
    { code: '5101', debit: 30_000 },
    { code: '1002', credit: 30_000 },
  ]
  await app.database.change(({ sql }) =>
    postVoucher({ sql, session }, { source: 'manual', summary: '车间水电', lines }),
  )
  // A colleague who does the same waits for the recalculation that runs.
  const both = [1, 2].map(() => send('POST /cost/wo/calc', {}))
  expect(await Promise.all(both)).toEqual([{ count: 2 }, { count: 2 }])
  expect(await send('GET /cost/wo/progress')).toBeNull()
  // The large order's 5,200 + 146 + 35 + 200 make 5,581 yuan, or 5.581 for each of its 1,000
  // pieces.
  expect((await send('GET /cost/wo/list')).list).toMatchObject([
    { wo_no: small.wo_no, mat_cost: 0, labor_cost: 73, oh_cost: 100 },
    { wo_no: large.wo_no, mat_cost: 5200, labor_cost: 146, energy_cost: 35, oh_cost: 200, unit_cost: 5.581 },
  ])
  expect((await send('GET /prod/op/cost', undefined, `?wo_no=${large.wo_no}`)).total).toBe(5581)

  // By variety, all work on a product has one unit cost. The two orders cost 5,581 and 190.5, and
  // 5,771.5 over 1,500 pieces gives 3.8477 for both.
  await send('POST /cost/config', { was: { cost_method: 'batch' }, now: { cost_method: 'variety' } })
  await send('POST /wo/finish', { wo_id: large.id, good_qty: 1000, bad_qty: 0 })
  await send('POST /cost/wo/calc', {})
  expect((await send('GET /cost/wo/list')).list.map(({ unit_cost }) => unit_cost)).toEqual([3.8477, 3.8477])
  await send('POST /cost/wo/to-sheet', {})
  await send('POST /cost/wo/to-sheet', {})
  // Making the sheet twice still leaves one, which also took the place of the trial's sheet for
  // G1. Its 352.5 of overhead is the 300 of the voucher and 52.5 of electricity.
  expect((await sheets()).sum).toEqual({ count: 1, total: 5771.5, mat: 5200, labor: 219, oh: 352.5 })

  // Had an earlier month taken the finished work order, this one would leave it out.
  await app.database.change(async ({ sql }) => {
    // The large order is finished, so making the sheet marked it as settled in this month. The
    // small one is still under way.
    const cost = (await WORK_COSTS.get({ sql, session }, large.wo_no))!
    expect(cost.settled).toBe(period)
    await WORK_COSTS.put({ sql, session }, { ...cost, settled: '2020-01', summed: '2020-02' })
  })
  await send('POST /cost/wo/calc', {})
  await send('POST /cost/wo/to-sheet', {})
  // Only the small order is left: 73 of labour and 17.5 of electricity, half of the large order's
  // 35, make 90.5.
  expect((await sheets()).list).toMatchObject([{ qty: 500, total_cost: 90.5 }])
})

test('a work order that ended before anything was made costs nothing', async () => {
  const { id, wo_no } = await newWork(300)
  await send('POST /cost/wo/calc', {})
  const costed = async () => (await send('GET /cost/wo/detail', undefined, `?wo_no=${wo_no}`)).cost
  // Before it is closed the order is costed for all 300 pieces. Its labour is about 0.3 of the 146
  // that 1,000 pieces take, and `closeTo` leaves room for rounding.
  expect(await costed()).toMatchObject({ qty: 300, labor_cost: expect.closeTo(43.8, 0) })
  const order_id = (await CHAIN_WORK.get({ sql: app.database.sql, session }, id))!.order_id
  // Closing the order ends its work. A closed work order counts only what was made, here 0 pieces,
  // so its unit cost must come out as 0 and not as a division by zero.
  await send('POST /so/deliver', { order_id, close: true })
  await send('POST /cost/wo/calc', {})
  expect(await costed()).toMatchObject({ qty: 0, total_cost: 0 })
  expect((await send('GET /prod/op/cost', undefined, `?wo_no=${wo_no}`)).segs[0]).toMatchObject({ unit: 0 })
})

test('wages count once: as the labour of work orders, and beyond that as overhead', async () => {
  // A month of its own, so that no other work order shares its overhead and wages.
  const month = '2015-06'
  const slip = {
    base: 10_000,
    ot: 0,
    perf: 0,
    bonus: 0,
    ins: 0,
    fund: 0,
    tax: 0,
    deduct: 0,
    subject: OVERHEAD,
  }
  await app.database.change(async ({ sql }) => {
    const ops = [{ id: 1, seq: 1, name: '打磨', st: '已完成' }]
    const order = { no: 'WO-1', prod: '花瓶', qty: 1, done: 1, st: '已完工', ops, at: `${month}-10 08:00` }
    await WORKORDERS.put({ sql, session }, order as never)
    // An empty list of steps differs from none: without this record the job would take the
    // company's line as its steps and be given estimated hours.
    await SEGMENT_RUNS.put({ sql, session }, { wo_no: 'WO-1', steps: [], reports: [] })
    const lines: VoucherLine[] = [
      { code: '5101', debit: 30_000 },
      { code: '1002', credit: 30_000 },
    ]
    await postVoucher({ sql, session }, { source: 'manual', date: `${month}-05`, summary: '维修', lines })
  })
  // Holds the hours last stored, because each edit states what it changes from.
  let was = 0
  /** The labour and the overhead of the month's only work order, after so many hours at 45 yuan. */
  const costAfter = async (actH: number) => {
    await send('POST /prod/op/hours', { no: 'WO-1', id: 1, was: { actH: was }, now: { actH } })
    was = actH
    await send('POST /cost/wo/calc', {})
    const { cost } = await send('GET /cost/wo/detail', undefined, '?wo_no=WO-1')
    return [cost.labor_cost, cost.oh_cost]
  }
  // 100 hours at 45 yuan are 4,500 of labour, and the only overhead is the voucher's 300.
  expect(await costAfter(100)).toEqual([4500, 300])
  await app.database.change(({ sql }) => postWages({ sql, session }, month, [slip]))
  // Of the 10,000 in wages, 4,500 already count as labour. The other 5,500 join the 300, which
  // makes 5,800.
  expect(await costAfter(100)).toEqual([4500, 5800])
  // Labour of 13,500 exceeds the wages, so nothing of them is left for overhead, and the
  // difference must not lower the 300.
  expect(await costAfter(300)).toEqual([13_500, 300])
  // Without hours all the wages are overhead: 10,000 + 300.
  expect(await costAfter(0)).toEqual([0, 10_300])
  // Passing the slip as the last argument takes the posted wages back, so the costs return to what
  // they were before.
  await app.database.change(({ sql }) => postWages({ sql, session }, month, [], [slip]))
  expect(await costAfter(100)).toEqual([4500, 300])
})

test('labour that runs over a month’s end counts where its pieces were reported', async () => {
  const [june, july] = ['2016-06', '2016-07']
  const slip = {
    base: 10_000,
    ot: 0,
    perf: 0,
    bonus: 0,
    ins: 0,
    fund: 0,
    tax: 0,
    deduct: 0,
    subject: OVERHEAD,
  }
  await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    const made = { prod: '花瓶', qty: 100, done: 100, st: '已完工' }
    const ops = [{ id: 1, seq: 1, name: '打磨', st: '已完成', actH: 400 }]
    // Made in June, but with half of its pieces reported in July, so each month gets 200 of its
    // 400 hours.
    const long = { no: 'WO-2', at: `${june}-10 08:00`, ops, reported: { [june]: 50, [july]: 50 } }
    await WORKORDERS.put(change, { ...made, ...long } as never)
    // Has pieces but no operations, so it draws neither labour nor any of July's wages.
    await WORKORDERS.put(change, { ...made, no: 'WO-3', at: `${july}-10 08:00`, ops: [] } as never)
    for (const wo_no of ['WO-2', 'WO-3']) await SEGMENT_RUNS.put(change, { wo_no, steps: [], reports: [] })
    for (const month of [june, july]) await postWages(change, month, [slip])
  })
  await send('POST /cost/wo/calc', {})
  const costs = (await send('GET /cost/wo/list')).list.filter(({ wo_no }) => /WO-[23]/.test(wo_no))
  // 400 hours at 45 yuan, and what each month's wages of 10,000 exceed its half of them by. The other order has no hours.
  expect(costs.map(({ labor_cost, oh_cost }) => [labor_cost, oh_cost]).sort()).toEqual([
    [0, 0],
    [18_000, 2000],
  ])
})

test('a piece of an order in 万件 bears its share of the labour, and the order its share of the overhead', async () => {
  const month = '2016-09'
  await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    const made = { prod: '花瓶', st: '已完工', at: `${month}-10 08:00` }
    const ops = [{ id: 1, seq: 1, name: '打磨', st: '已完成', actH: 100 }]
    // 2 万件 are the same 20,000 pieces as the order below, and both have 100 hours. Had 2 been
    // taken as the quantity, a piece would seem to cost 2,250.
    await WORKORDERS.put(change, { ...made, no: 'WO-4', unit: '万件', qty: 2, done: 2, ops } as never)
    await WORKORDERS.put(change, { ...made, no: 'WO-5', unit: '件', qty: 20_000, done: 20_000, ops } as never)
    for (const wo_no of ['WO-4', 'WO-5']) await SEGMENT_RUNS.put(change, { wo_no, steps: [], reports: [] })
  })
  await send('POST /cost/wo/calc', {})
  const costs = (await send('GET /cost/wo/list')).list.filter(({ wo_no }) => /WO-[45]/.test(wo_no))
  // No overhead was posted for this month, so the unit cost is labour alone: 4,500 / 20,000 =
  // 0.225.
  expect(costs.map(({ qty, labor_cost, unit_cost }) => [qty, labor_cost, unit_cost])).toEqual([
    [20_000, 4500, 0.225],
    [20_000, 4500, 0.225],
  ])
})

test('a segment is reported once, and the next only after its inspection', async () => {
  const { wo_no } = await newWork(800)
  const flow = async () => (await send('GET /prod/op/list', undefined, `?wo_no=${wo_no}`)).segs
  const report = { wo_no, op_seq: 1, good_qty: 790, bad_qty: 10, run_hours: 2, man_count: 3 }
  // 20 hours were typed for 2.
  await send('POST /prod/seg/report', { ...report, run_hours: 20 })
  const logs = () => app.database.change(({ sql }) => PROCESS_LOGS.all({ sql, session }, { of: wo_no }))
  // Undoing the log, with a quantity of 0, takes the segment's report back too. Without that, the
  // corrected report would count as a second one.
  await send('POST /proc/undo', { no: (await logs())[0]!.no, qty: 0 })
  expect(await logs()).toEqual([])
  expect(await refusal('POST /prod/seg/report', { ...report, good_qty: 0, bad_qty: 0 })).toBe('请填写数量')
  // Both reports are sent at once and only one may be kept. The refused reply has no data, so
  // exactly one result remains.
  const replies = await Promise.all([1, 2].map(() => attempt('POST /prod/seg/report', report)))
  expect(replies.flatMap(({ data }) => data ?? [])).toEqual([{ meters: 0, kwh: 10, seg_cost: 166 }])
  // The first segment is reported but not inspected yet, so the second may not start.
  expect(await refusal('POST /prod/seg/report', { ...report, op_seq: 2 })).toContain('尚未质检放行')
  expect((await send('GET /energy/board')).by_op).toContainEqual(expect.objectContaining({ kwh: 10 }))
  expect((await send('GET /oee/board')).items).toContainEqual(
    expect.objectContaining({ run_h: 2, plan_h: 8, bad: [{ qty: 10, unit: '件' }] }),
  )

  const list = (await send('GET /qc/insp/list')).list.filter(({ source_no }) => source_no === wo_no)
  // The report itself opened this inspection, for the 790 good pieces and not for all 800.
  expect(list).toMatchObject([{ source_type: 'semi', source_no: wo_no, qty: 790, result: '待检' }])
  // 780 and 10 account for the 790 inspected. Only the 780 are released to the next segment.
  await send('POST /qc/insp/submit', {
    id: list[0]!.id,
    ok_qty: '780',
    ng_qty: '10',
    defect_type: '',
    note: '',
  })
  // A work order that is under way keeps its steps when the line changes.
  await saveLine(4)
  // The array must match in length as well, so this also proves that the order still has two
  // segments, not the four of the new line.
  expect(await flow()).toMatchObject([
    { qc_status: '部分合格', line_qty: 780 },
    { can_start: true, done: false },
  ])
  // A printed web's sheet opens with the pieces of an hour, so more than were released are asked about.
  expect(await send('POST /prod/seg/report', { ...report, op_seq: 2, good_qty: 15_976 })).toEqual({
    question: expect.stringMatching(/上一段只放行了 780 .，本段却报了 15,976 ./),
  })
  // A question stores nothing, so the segment is still open and can be reported again.
  expect((await flow())[1]!.done).toBe(false)
  // No good pieces, but 10 bad ones, is a valid report. The segment is then done and counts as
  // failed.
  await send('POST /prod/seg/report', { ...report, op_seq: 2, good_qty: 0 })
  expect((await flow())[1]!.qc_status).toBe('不合格')
})

test('production’s work orders cost their picks and their booked hours', async () => {
  // This order belongs to the company of `app.admin`, so each request here passes that token.
  const query = '?wo_no=WO-2202'
  await send('POST /cost/wo/calc', {}, '', app.admin)
  const { cost } = await send('GET /cost/wo/detail', undefined, query, app.admin)
  // Both pages must price the picks alike, or the same order would show two material costs.
  expect(cost.mat_cost).toBe((await send('GET /prod/wo/cost', undefined, '?no=WO-2202', app.admin)).cost)
  const { segs } = await send('GET /prod/op/cost', undefined, query, app.admin)
  // 烫金 has only its standard hours so far, and they are longer than those booked on 印刷.
  expect(segs[1]).toMatchObject({ hours: 16, hours_src: 'est' })
  // Without a token given, `attempt` asks as the other company, which must not see this order.
  expect((await attempt(`GET /cost/wo/detail${query}`)).ok).toBe(false)
})

test('two equal work orders cost the same, also where somebody summed the month up before it was over', async () => {
  // Only `Date` is faked. Real timers keep running, so requests and the database do not hang.
  const at = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${day} 10:00`) })
  const [december, january] = ['2018-12', '2019-01']
  // Pieces are reported in the month of `day` only if any were made. With 0 done the order has no
  // `reported` at all.
  const work = (no: string, done: number, day: string, st = '已完工') =>
    app.database.change(async ({ sql }) => {
      await SEGMENT_RUNS.put({ sql, session }, { wo_no: no, steps: [], reports: [] })
      const order = { no, prod: '烛台', unit: '件', qty: 100, done, st, ops: [], at: `${day} 08:00` }
      return WORKORDERS.put({ sql, session }, {
        ...order,
        ...(done && { reported: { [day.slice(0, 7)]: done } }),
      } as never)
    })
  const overhead = (date: string, yuan: number) => {
    const lines: VoucherLine[] = [
      { code: '5101', debit: yuan * 100 },
      { code: '1002', credit: yuan * 100 },
    ]
    return app.database.change(({ sql }) =>
      postVoucher({ sql, session }, { source: 'manual', date, summary: '车间', lines }),
    )
  }
  const sumUp = async () => {
    await send('POST /cost/wo/calc', {})
    await send('POST /cost/wo/to-sheet', {})
  }
  const costs = async () =>
    (await send('GET /cost/wo/list')).list
      .filter(({ wo_no }) => /WO-1[1-4]/.test(wo_no))
      .map(({ wo_no, oh_cost }) => [wo_no, oh_cost])
  const sheet = async (month: string) =>
    (await send('GET /cost/list', undefined, `?period=${month}`)).list.find(
      ({ product_code }) => product_code === '烛台',
    )
  at(`${december}-10`)
  await work('WO-11', 100, `${december}-05`)
  await work('WO-14', 0, `${december}-06`, '生产中')
  await overhead(`${december}-05`, 300)
  await sumUp()
  // The 100 pieces of the finished WO-11 and the 100 of WO-14, still under way, are both on this
  // early sheet.
  expect(await sheet(december)).toMatchObject({ qty: 200 })
  await work('WO-12', 100, `${december}-20`)
  // Nothing was ever made for this one.
  await work('WO-13', 0, `${december}-20`)
  // Together with the 300 from before, December now has 1,000 yuan of overhead, part of which came
  // after the first summing up.
  await overhead(`${december}-31`, 700)

  at(`${january}-03`)
  await sumUp()
  // WO-11 was summed up early, yet shares the 1,000 equally with WO-12, which made as many pieces.
  // The orders without any pieces get nothing.
  expect((await costs()).sort()).toEqual([
    ['WO-11', 500],
    ['WO-12', 500],
    ['WO-13', 0],
    ['WO-14', 0],
  ])
  // The sheet is made anew in January: WO-12 has joined it and WO-14 has left, so the quantity is
  // 200 again.
  expect(await sheet(december)).toMatchObject({ qty: 200, oh_cost: 1000 })
  // What is still being made has moved to the next sheet.
  expect(await sheet(january)).toMatchObject({ qty: 100, oh_cost: 0 })

  // By February, December is final. Neither the new price of power nor another 5,000 yuan dated in
  // December may alter its sheet.
  at('2019-02-03')
  await send('POST /cost/config', { was: { energy_price: 0.85 }, now: { energy_price: 9 } })
  await overhead(`${december}-31`, 5000)
  await sumUp()
  expect(await sheet(december)).toMatchObject({ qty: 200, oh_cost: 1000 })
  vi.useRealTimers()
})
