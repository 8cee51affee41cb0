/*
 * Drives the shop floor through its HTTP routes and checks the replies, then reads stock, process
 * logs and bookings to see what each action left behind. Most tests build their own one-step
 * routing and stock under a name of their own, check a worker in, report, and compare pieces, pay
 * or kilos. The app and its database live as long as the run, so rows, prices and counters of one
 * test are there for the next. Totals such as the ledger and the pick counts therefore depend on
 * the order of the tests. Requests sent together with Promise.all check that a race has one winner
 * or that both sums are kept.
 */
import { describe, expect, test } from 'vitest'
import { TOP_ROWS } from '../../../api/lists'
import type { WorkOrderState } from '../../../api/production/states'
import type { Routing, RoutingForm } from '../../../api/production/structure/routings'
import { dayText, timeText } from '../../../api/times'
import type { Acting } from '../../base/lists'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { bookedFor } from '../../testing/books'
import { MATERIALS } from '../../warehouse/masters/materials'
import { storePriced } from '../../warehouse/costs/prices'
import { stockNamed } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'
import { ASSEMBLIES } from '../materials/records'
import { WORKORDERS } from '../orders/records'
import { PROCESS_LOGS } from '../structure/process-logs'
import { LINE_DISPATCHES, ROUTINGS } from '../structure/records'
import { ON_DUTY, STEP_DISPATCHES } from './records'
import { keepShift, openShifts } from './shifts'

const app = await shareTestApp()
/**
 * The user of app.staff is u3 (李小满) and that of app.manager is u2 (陈国梁). Where a record or route
 * wants the bare number, as in ownerId or uid, the same people are 3 and 2.
 */
const [OWNER, MANAGER, WORKER] = ['u1', 'u2', 'u3']

/**
 * Runs work on the tables directly, in one database change and under a made-up session of COMPANY.
 * It serves to set up or read what no route is asked for here. The cast is needed because the
 * session holds just these three fields.
 */
const inside = <T>(work: (change: Acting) => Promise<T>) =>
  app.database.change(({ sql }) =>
    work({ sql, session: { company: COMPANY, user: 1, name: '岚峪' } } as Acting),
  )

const post = (path: string, body: unknown, token = app.staff) =>
  app.call(`POST ${path}` as string, { token, body })
/**
 * Reads the board as the manager and gives the group of one kind, or undefined once nothing of
 * that kind waits.
 */
const onBoard = async (kind: string) =>
  (await app.call('GET /todo/board', { token: app.manager })).data!.groups.find(({ type }) => type === kind)
/**
 * Hands back the data alone, so a test that expects a refusal has to use post or app.call, which
 * keep ok, msg and status.
 */
const get = async (path: string, token = app.staff) =>
  (await app.call(`GET ${path}` as string, { token })).data

type Step = RoutingForm['steps'][number]

/** A routing of one step, and what its forms send along. */
async function newStep(step: Partial<Step> = {}) {
  const output = {
    outKind: 'semi',
    outName: '半成品·壳',
    outSku: '',
    outQty: 1000,
    outUnit: '个',
    yield: 100,
  }
  // Piece pay of 0.02 makes 600 pieces worth 12, and a single full-time place lets one check-in
  // fill the step. Tests that need other terms override these fields.
  const work = {
    mode: '计件',
    rate: 0.02,
    stdH: 0,
    speed: 0,
    speedUnit: '个/小时',
    workMode: '人工',
    maxWorkers: 1,
  }
  // The given step is spread last, so it wins over every default, including the whole list of
  // inputs.
  const steps = [{ name: '注塑', ...output, ...work, ins: [input('料')], ...step }]
  const { code: rt } = (await post('/route/save', { prod: '外壳', base: 1000, unit: '个', steps }, app.admin))
    .data
  // The inputs are read back as the routing stored them, because a report whose inputs differ from
  // the stored ones is turned down as outdated.
  const { ins } = (await inside((change) => ROUTINGS.get(change, rt)))!.steps[0]!
  /** The inputs with what was entered for them. */
  const taking = (...quantities: number[]) => ins.map((each, at) => ({ ...each, qty: quantities[at] ?? 0 }))
  return { rt, code: `RTS-${rt}-1`, worker: WORKER, inputs: taking(), taking }
}

/**
 * Sends the steps as they were read along with the new ones, so the routing must be read just
 * before the call. A step that keeps its id is the same step at a new place; one without an id is
 * new.
 */
const rearrange = ({ code, steps: was }: Routing, steps: unknown[]) =>
  post('/route/save', { code, was: { steps: was }, now: { steps } }, app.manager)

/**
 * Numbers the devices, so that two check-ins don't meet the rule of one full-time place per device
 * and worker unless a test passes dev itself.
 */
let devices = 0
/**
 * Checks in full-time with all five environment checks passed. What more holds replaces these
 * values, and the reply is returned whole, so a refused check-in goes unnoticed unless the test
 * looks at it.
 */
const checkIn = (code: string, worker: string, more = {}) =>
  post('/floor/check-in', {
    code,
    worker,
    mode: '专职',
    env: Array(5).fill(true),
    dev: `DEV-${++devices}`,
    ...more,
  })

const input = (name: string, kind: '原料' | '半成品' = '原料') =>
  ({ sku: '', kind, name, qty: 26, unit: 'kg', basis: 'batch' }) as const
/**
 * Puts a new row on the shelf under the code T- plus the name. Inputs from input() carry no code,
 * so they find this row by its name.
 */
const stock = (name: string, qty: number, wh = 'WH-01') =>
  inside((change) => stockShelf(change, [{ sku: `T-${name}`, wh, qty, fresh: { name, unit: 'kg' } }]))
/**
 * Gives one quantity per stock row of that name. A row that is used up stays in the list as 0,
 * which is why tests expect [0] and not an empty list.
 */
const held = async (name: string) =>
  (await inside((change) => stockNamed(change, { name }))).map(({ qty }) => qty)
const logsOf = async (rt: string) =>
  (await inside((change) => PROCESS_LOGS.all(change))).filter((log) => log.rt === rt)

describe('duty', () => {
  test('of two workers who race for the last place, one wins; the other can still watch the machine', async () => {
    const { code } = await newStep()
    // Both requests are under way before either is answered, so the limit of one place has to hold
    // inside the database change and not just in a check before it. Which of the two wins is open,
    // hence the names are worked out from the replies.
    const replies = await Promise.all([checkIn(code, WORKER), checkIn(code, MANAGER)])
    expect(replies.filter(({ ok }) => ok)).toHaveLength(1)
    const [winner, name, loser] = replies[0].ok ? [WORKER, '李小满', MANAGER] : [MANAGER, '陈国梁', WORKER]
    expect(replies.find(({ ok }) => !ok)!.msg).toBe(
      `本工序专职已满（1/1）：${name}，可改选「兼管」同时看这台`,
    )
    // Another spelling of the code is no way around the limit.
    expect((await checkIn(code.replace(/1$/, '01'), loser)).ok).toBe(false)
    // The second mode doesn't let someone in twice: the winner is already on duty here. The loser
    // gets in with it, and taken stays 1 because watching uses up no full-time place.
    expect((await checkIn(code, winner, { mode: '兼管' })).msg).toBe(`${name} 已在本工序在岗`)
    expect((await checkIn(code, loser, { mode: '兼管' })).data).toMatchObject({ taken: 1, limit: 1 })

    await post('/floor/check-out', { code, worker: winner })
    expect((await post('/floor/check-out', { code, worker: winner })).msg).toBe(`${name} 当前不在岗`)
    expect((await checkIn(code, OWNER)).ok).toBe(true)
    // Three shifts are open though two people are on duty: the winner has checked out but not yet
    // reported, and a shift stays open until its end report.
    expect((await get(`/floor/shifts/open?code=${code}`)).list).toHaveLength(3)
  })

  test('one device keeps its own worker, and nobody else, from a second full-time place', async () => {
    const [first, second, dev] = [await newStep(), await newStep(), { dev: 'DEV-SHARED' }]
    // The same worker on the same device is refused a second full-time place, but may watch the
    // second step. Another worker on that device is let in full-time, so the rule binds device and
    // worker together.
    await checkIn(first.code, WORKER, dev)
    expect((await checkIn(second.code, WORKER, dev)).msg).toBe(
      '本机已在「注塑」在岗（李小满），专职需先下班；要看多台请选「兼管」',
    )
    expect((await checkIn(second.code, WORKER, { ...dev, mode: '兼管' })).ok).toBe(true)
    expect((await checkIn(second.code, MANAGER, dev)).ok).toBe(true)
  })

  // An empty list of checks is refused like a failed one: nothing ticked doesn't count as passed.
  test.each([
    [{ env: [true, true, false, true, true] }, '环境检查未全部通过，不能开工'],
    [{ env: [] }, '环境检查未全部通过，不能开工'],
    [{ worker: 'u999' }, '请选择报工人'],
    [{ code: 'RTS-RT-CL28-9' }, '工序不存在'],
  ])('a check-in with %j is refused', async (wrong, msg) => {
    expect((await checkIn('RTS-RT-CL28-1', WORKER, wrong)).msg).toBe(msg)
  })

  test('a shift of 25 hours is closed once, with its corrected energy, and the boards add it up', async () => {
    const step = await newStep({
      name: '烘烤',
      motor: { kw: 22, n: 2 },
      fan: { flow: 2400 },
      ins: [input('树脂')],
    })
    await checkIn(step.code, WORKER)
    await inside(async (change) => {
      // Moves the start back 25 hours instead of waiting. The span is longer than a day on purpose
      // of the check: hours that wrapped at midnight would come out as 1.
      const [shift] = await openShifts(change, step.code)
      await keepShift(change, { ...shift!, in: timeText(Date.now() - 25 * 3_600_000) })
    })
    const report = { ...step, inputs: step.taking(20), outQty: 900, bad: 4, energy: [900] }
    expect((await post('/floor/end-report', { ...report, outQty: 0 })).msg).toBe('请填写产出数量')
    // The form sends its inputs as it saw them. With kg turned into 吨 they no longer match the
    // routing, and the report is refused before a quantity is read in the wrong unit.
    const inTons = report.inputs.map((each) => ({ ...each, unit: '吨' }))
    expect((await post('/floor/end-report', { ...report, inputs: inTons })).msg).toContain('刚被修改过')
    // Who would leave pieces unpaid is asked while they can still report them.
    const asked = await post('/floor/end-report', { ...report, confirmed: false })
    expect(asked.data.question).toMatch(/^其中 900.*还没有报工/)
    const { data } = await post('/floor/end-report', report)
    // The 900 kWh entered take the place of what the motors' power and the hours would give, and
    // cost 738, which is 0.82 each.
    expect(data).toMatchObject({ consume: [{ name: '树脂', qty: 20 }], energy: { cost: 738 } })
    expect(data.hours).toBeCloseTo(25, 1)
    // The shift is closed by now, so a repeated report finds none and its reply has no start time.
    // The ledger below still counts one.
    expect((await post('/floor/end-report', report)).data.in).toBeUndefined()

    // Holds because no earlier test closes a shift: the ones above leave theirs open. A new test
    // placed before this one that sends an end report would change these sums.
    expect(await get('/floor/ledger')).toMatchObject({ closed: 1, outQty: [{ qty: 900 }], energyCost: 738 })
    // Air is the fan's flow times the hours, about 25 × 2400 = 60,000. The hours come from the
    // reply, since the clock ran on a little while the test did.
    expect(await get('/floor/energy')).toMatchObject({
      bySteps: [{ name: '烘烤', shifts: 1, kwh: 900, air: data.hours * 2400, cost: 738 }],
      byWorkers: [{ name: '李小满', hours: data.hours }],
    })
    expect((await get('/floor/shifts?energy=1')).list).toMatchObject([{ st: '已下工', outQty: 900, bad: 4 }])
    // The step has one full-time place, so this check-in works just because the report has freed
    // it.
    expect((await checkIn(step.code, MANAGER)).ok).toBe(true)
  })
})

test('duty ends at a step that its routing loses', async () => {
  const routing = (await inside((change) => ROUTINGS.get(change, 'RT-FZ35')))!
  // Cutting the routing to its first two steps removes step 3. Its shift has to go from the open
  // shifts and from the duty table alike, while the one at step 2 stays in both.
  const [kept, lost] = ['RTS-RT-FZ35-2', 'RTS-RT-FZ35-3']
  for (const code of [kept, lost]) await checkIn(code, WORKER)
  await rearrange(routing, routing.steps.slice(0, 2))
  for (const open of [(await get('/floor/shifts/open')).list, await inside((change) => ON_DUTY.all(change))])
    expect(open.filter(({ code }: { code: string }) => code.includes('FZ35'))).toMatchObject([{ code: kept }])
})

test('the hours and the electricity of a shift end with its check-out, whenever the report comes', async () => {
  const step = await newStep({ name: '回火', motor: { kw: 10, n: 1 } })
  const now = Date.now()
  // Checks in and out at once, then rewrites both times to the given hours ago, and reports last.
  // The first open shift of the step is the right one only because the shift before it has been
  // reported by then.
  async function reportLate(worker: string, ...hoursAgo: [number, number]) {
    await checkIn(step.code, worker)
    await post('/floor/check-out', { ...step, worker })
    await inside(async (change) => {
      const [shift] = await openShifts(change, step.code)
      const [begun, out] = hoursAgo.map((hours) => timeText(now - hours * 3_600_000))
      await keepShift(change, { ...shift!, in: begun!, out })
    })
    return (await post('/floor/end-report', { ...step, worker, outQty: 1, bad: 0, energy: [] })).data
  }
  // From 80 to 72 hours ago makes 8 hours, and 68 kWh are 8.5 for each hour of a 10 kW motor. An
  // empty energy list leaves the calculated figure as it is.
  expect(await reportLate(WORKER, 80, 72)).toMatchObject({ hours: 8, energy: { rows: [{ qty: 68 }] } })
  // The machine ran once while both stood at it.
  expect(await reportLate(MANAGER, 76, 70)).toMatchObject({ hours: 6, energy: { rows: [{ qty: 17 }] } })

  const summed = async () => {
    const { bySteps, byWorkers } = await get('/floor/energy')
    const isHere = ({ name }: { name: string }) => name === '回火'
    return [bySteps.find(isHere).hours, byWorkers.find(({ name }: any) => name === '陈国梁').hours]
  }
  // The step ran from 80 to 70 hours ago, 10 hours and not 8 + 6 = 14; the worker's own hours stay
  // 6.
  expect(await summed()).toEqual([10, 6])
})

describe('material', () => {
  const issue = (no: string, token = app.manager) => post('/floor/pick/issue', { no }, token)

  test('two storekeepers issue one request for 26 of 40 kg, and 14 remain', async () => {
    await stock('色母', 40)
    const step = await newStep({ ins: [input('色母'), input('不要的')] })
    expect((await post('/floor/pick/request', { ...step, inputs: step.taking(0, 0) })).msg).toBe(
      '请填写领用数量',
    )
    // The line with 0 is accepted beside a filled one; a request is refused just when no line has
    // a quantity.
    const { no } = (await post('/floor/pick/request', { ...step, inputs: step.taking(26, 0) })).data
    expect(no).toMatch(/^PL-\d{6}-003$/)
    // Staff may ask for material but not hand it out, and to another company the number doesn't
    // exist, which tells it nothing about the request.
    expect((await issue(no, app.staff)).status).toBe(403)
    expect((await issue(no, await app.signIn('admin', OTHER_COMPANY))).msg).toBe('领料单不存在')

    expect((await onBoard('pick'))?.items).toContainEqual(expect.objectContaining({ no }))
    // Taken twice, 26 would not fit into 40, so a single success and a rest of 14 show that the
    // request itself is used up once. The voucher number is empty because 色母 has no price to book.
    const replies = await Promise.all([issue(no), issue(no, app.admin)])
    expect(replies.filter(({ ok }) => ok)).toMatchObject([{ data: { vno: '' } }])
    expect(await held('色母')).toEqual([14])
    // One waiting and two issued make the three requests that the number ending in 003 stands for,
    // so a request added before this test would shift both checks.
    expect(await get('/floor/picks/counts')).toEqual({ waiting: 1, issued: 2, materials: 4, workers: 1 })
  })

  test('an issue of priced material is booked into production', async () => {
    await stock('色粉', 40)
    await inside(async (change) => {
      const [any] = await MATERIALS.all(change)
      // The price stays in the database and is used again by the field record test on 色粉, which
      // books 2 kg at the same 14.6.
      await storePriced(change, { ...any!, sku: 'T-色粉', name: '色粉', unit: 'kg', price: 14.6 })
    })
    const step = await newStep({ ins: [input('色粉')] })
    const { no } = (await post('/floor/pick/request', { ...step, inputs: step.taking(26) })).data
    expect((await issue(no)).data.vno).toMatch(/^记-/)
    // 26 kg at 14.6 are 379.6, added to account 5001 and taken from 1403, so the two sides cancel
    // out.
    expect(await bookedFor(app, app.admin, `${no} 领料`)).toEqual(['5001 379.6, 1403 -379.6'])
  })

  test('a request is issued whole or refused, and lines on one row count together', async () => {
    await stock('胶水', 40)
    await stock('螺丝', 26, 'WH-02')
    const step = await newStep({ ins: ['螺丝', '胶水', '胶水', '没有的'].map((name) => input(name)) })
    const request = async (inputs: number[]) =>
      (await post('/floor/pick/request', { ...step, inputs: step.taking(...inputs) })).data.no
    // Each line of 胶水 fits into 40 by itself, but together they ask for 52. The 螺丝 would be there,
    // yet stays at 26, because one short line stops the whole issue.
    expect((await issue(await request([26, 26, 26, 1]))).msg).toBe('库存不足：胶水、没有的')
    expect([await held('螺丝'), await held('胶水')]).toEqual([[26], [40]])
    // Now 26 + 14 use up the 40 exactly, and the line of 0 for goods that don't exist no longer
    // stands in the way.
    expect((await issue(await request([26, 26, 14, 0]))).ok).toBe(true)
    expect([await held('螺丝'), await held('胶水')]).toEqual([[0], [0]])
  })

  test('expired material hides no good one that lies in another store', async () => {
    await stock('胶带', 40)
    // The batch marks the 40 kg in the first store as expired since yesterday and adds nothing to
    // them. The 30 asked for must then come from WH-06, so the rows end as 40 and 0.
    const batch = { sku: 'T-胶带', qty: 40, batch_no: '去年的', exp_date: dayText(-1) }
    expect((await post('/inv/batch/in', batch, app.manager)).ok).toBe(true)
    await stock('胶带', 30, 'WH-06')
    const step = await newStep({ ins: [input('胶带')] })
    const { no } = (await post('/floor/pick/request', { ...step, inputs: step.taking(30) })).data
    expect((await issue(no)).ok).toBe(true)
    expect(await held('胶带')).toEqual([40, 0])
  })

  test('what is there is handed out, and the rest waits as a request of its own', async () => {
    await stock('纸板', 60)
    await stock('封箱带', 5)
    const step = await newStep({ ins: [input('纸板'), input('封箱带')] })
    const { no } = (await post('/floor/pick/request', { ...step, inputs: step.taking(100, 5) })).data
    // Given amounts go by position, like those of taking. Sending them allows a part to be handed
    // out, whereas an issue without them is all or nothing.
    const give = (...given: number[]) => post('/floor/pick/issue', { no, given }, app.manager)
    expect((await give(60, 6)).msg).toBe('封箱带 只申领了 5kg')
    expect((await give(0, 0)).msg).toBe('请填写发料数量')
    // Of the 100 asked for, 60 are given and 40 move to a new request under its own number. The
    // 封箱带 was served in full and doesn't appear there, and the old request now shows the 60 it
    // really gave.
    const { later } = (await give(60, 5)).data
    expect([await held('纸板'), await held('封箱带')]).toEqual([[0], [0]])
    const { waiting, issued } = await get('/floor/picks/store', app.manager)
    expect(waiting[0]).toMatchObject({ no: later, items: [{ name: '纸板', qty: 40 }] })
    expect(issued).toContainEqual(
      expect.objectContaining({ no, items: [expect.objectContaining({ qty: 60 }), expect.anything()] }),
    )
    expect((await issue(later)).msg).toBe('库存不足：纸板')
  })

  // Two 吨 are 2000 kg, so 500 of 2500 remain. A 桶 has no fixed weight in kg, so the request itself
  // is refused and the stock stays whole.
  test.each([
    ['吨', 500, undefined],
    ['桶', 2500, '「树脂桶」的库存按「kg」计量，无法按「桶」登记'],
  ])('2 %s from 2,500 kg leave %d kg', async (unit, left, msg) => {
    const name = `树脂${unit}`
    // A routing is checked with what the stock knows by then.
    const step = await newStep({ ins: [{ ...input(name), unit }] })
    await stock(name, 2500)
    const asked = await post('/floor/pick/request', { ...step, inputs: step.taking(2) })
    expect(asked.msg).toBe(msg)
    if (asked.ok) await issue(asked.data.no)
    expect(await held(name)).toEqual([left])
  })

  test('an input that has a code is issued under whatever name the routing gives it', async () => {
    await stock('铜版纸 90g', 40)
    const step = await newStep({ ins: [{ ...input('冷轧钢板 90g'), sku: 'T-铜版纸 90g' }] })
    await issue((await post('/floor/pick/request', { ...step, inputs: step.taking(26) })).data.no)
    expect(await held('铜版纸 90g')).toEqual([14])
  })

  test('a quick report pays by the step, and tells what the stock really gave', async () => {
    await stock('半成品·底', 100)
    await stock('半成品·底', 10, 'WH-05')
    const step = await newStep({
      mode: '计时',
      rate: 0,
      ins: [input('半成品·底', '半成品'), input('没有的'), input('上道印张', '半成品')],
    })
    // Rate and wage are sent along to show that they are ignored. The step pays by time with a
    // rate of 0, and 3 hours come to 96, so 32 an hour is used in its place.
    const report = { ...step, qty: 500, hours: 3, inputs: step.taking(26, 2, 500), rate: 99, wage: 999 }
    expect((await post('/floor/quick-report', report)).msg).toBe('李小满 未在本工序上工，请先点「上工打卡」')
    await checkIn(step.code, WORKER, { mode: '兼管' })
    const { log, picks } = (await post('/floor/quick-report', report)).data
    expect(log).toMatchObject({ wage: 96, by: '李小满' })
    // The pick takes the 10 in WH-05 and doesn't go on to the 100 in WH-01. The raw material that
    // isn't in stock keeps its asked 2, while the semi-finished one comes back with asked 0
    // although 500 were entered.
    expect(picks).toMatchObject([
      { qty: 10, asked: 26, wh: 'WH-05' },
      { qty: 0, asked: 2 },
      { qty: 0, asked: 0 },
    ])
    expect(await held('半成品·底')).toEqual([100, 0])
    const [issued] = await inside((change) => ASSEMBLIES.all(change, { newest: 1 }))
    expect(issued).toMatchObject({ no: `PK-${log.no}`, st: '工序领用', semi: { qty: 10 } })
  })
})

describe('step dispatches', () => {
  // The terms shared by the dispatches below. A routing step spread over them adds rt, and
  // quantity, members or step are replaced where a test needs it.
  const order = { step: 1, qty: 1000, hours: 3.5, plan: '', members: [WORKER, MANAGER] }
  const dispatch = (body: object, token = app.manager) =>
    post('/floor/dispatch/save', { ...order, ...body }, token)

  test('reports of 600 and 300 sent at once both count, and the completion pays only the rest', async () => {
    const step = await newStep()
    expect((await dispatch(step, app.staff)).status).toBe(403)
    const { no } = (await dispatch(step)).data
    await checkIn(step.code, WORKER)
    await checkIn(step.code, MANAGER, { mode: '兼管' })
    // If each report read the done count and wrote back its own sum, one would be lost and the
    // task would show 600 or 300. It has to be 900.
    await Promise.all([
      post('/floor/quick-report', { ...step, qty: 600, hours: 0 }),
      post('/floor/quick-report', { ...step, qty: 300, hours: 0, worker: MANAGER }, app.manager),
    ])
    expect(await get('/floor/tasks')).toContainEqual(
      expect.objectContaining({ no, done: 900, code: step.code }),
    )

    // A dispatch can't be completed while a member is on duty at its step, so both check out
    // first. Then two completions race, and a second success would pay the last 100 pieces twice.
    expect((await post('/floor/dispatch/done', { no }, app.manager)).msg).toContain('李小满 还在本工序在岗')
    for (const worker of order.members) await post('/floor/check-out', { code: step.code, worker })
    const done = await Promise.all(
      [app.admin, app.manager].map((token) => post('/floor/dispatch/done', { no }, token)),
    )
    expect(done.filter(({ ok }) => ok)).toHaveLength(1)
    // Of 1000 pieces 900 are already paid, so completion logs the other 100 at 0.02, which is 2.
    // The list is sorted because the two reports may have arrived in either order.
    expect((await logsOf(step.rt)).map(({ by, qty, wage }) => `${by} ${qty} ${wage}`).sort()).toEqual([
      '李小满 600 12',
      '陈国梁 100 2',
      '陈国梁 300 6',
    ])
  })

  // Pieces named at the end of a shift are set against those reported, over all shifts of the
  // worker at the step. After 100 named and 120 reported, 20 are left to name, so 0 is refused.
  // Once the 20 are named both sums are 120, and the next shift may end with 0.
  test('whoever has named their pieces before they reported them ends the next shift without output', async () => {
    const step = await newStep()
    const end = (outQty: number) => post('/floor/end-report', { ...step, outQty, bad: 0, energy: [] })
    await checkIn(step.code, WORKER)
    await end(100)
    await checkIn(step.code, WORKER)
    await post('/floor/quick-report', { ...step, qty: 120, hours: 0 })
    expect((await end(0)).msg).toBe('请填写产出数量')
    await end(20)
    await checkIn(step.code, WORKER)
    expect((await end(0)).ok).toBe(true)
    expect((await get(`/floor/shifts/open?code=${step.code}`)).list).toEqual([])
  })

  test('a worker who has reported all pieces is reminded only to check out', async () => {
    const step = await newStep()
    // This first dispatch is filled and closed before the second one is made. Its number is kept
    // so that own() would show it if it came back to the board.
    const earlier = (await dispatch({ ...step, qty: 10, members: [WORKER] })).data.no
    await checkIn(step.code, WORKER)
    await post('/floor/quick-report', { ...step, qty: 10, hours: 0 })
    await post('/floor/check-out', { code: step.code, worker: WORKER })
    const { no } = (await dispatch({ ...step, qty: 100, members: [WORKER] })).data
    const own = async () => {
      const { groups } = await get('/todo/board', app.staff)
      return groups
        .flatMap(({ type, items }: any) => (type === 'task' ? items : []))
        .filter((each: any) => [earlier, no].includes(each.no))
    }
    expect(await own()).toMatchObject([{ left: 100 }])
    await checkIn(step.code, WORKER)
    await post('/floor/quick-report', { ...step, qty: 100, hours: 0 })
    // With nothing left the task stays on the board at 0, since the worker is still on duty. The
    // check-out, not the last report, sets the dispatch to 已完成.
    expect(await own()).toMatchObject([{ left: 0 }])
    const state = async () => (await inside((change) => STEP_DISPATCHES.get(change, no)))!.st
    expect(await state()).toBe('进行中')
    await post('/floor/check-out', { code: step.code, worker: WORKER })
    expect(await own()).toEqual([])
    expect(await state()).toBe('已完成')
  })

  test('pieces are paid once, whichever way they are reported and wherever their step has moved', async () => {
    const { rt } = await newStep()
    const { no } = (await dispatch({ rt, members: [WORKER] })).data
    const routing = (await inside((change) => ROUTINGS.get(change, rt)))!
    // A new step goes in front, and the old one moves to second place with its id. The dispatch
    // was made when it was still first, so its count must follow the id and not the place.
    const steps = [{ ...routing.steps[0], id: undefined, name: '烘料' }, routing.steps[0]]
    await rearrange(routing, steps)
    // Here steps counts from 0, so 1 means the second step, the one that has moved. The same place
    // is seq 2 in the line report below and step 1 in the process report.
    const toLine = { lineId: 'L-01', rt, qty: 1000, steps: [1], shift: '白班', by: '', note: '' }
    const worker = { id: WORKER, name: '李小满' }
    const ofLine = (await post('/line/dispatch', { ...toLine, members: [worker] }, app.manager)).data.no

    // The code still ends in 1 although the step now stands second: it names the step by its id,
    // so codes in use survive a rearrangement.
    const station = { code: `RTS-${rt}-1`, worker: WORKER }
    await checkIn(station.code, WORKER)
    await post('/floor/quick-report', { ...station, inputs: [], qty: 400, hours: 0 })
    await post('/floor/check-out', station)
    for (const [path, report] of [
      ['/proc/report', { rt, step: 1, qty: 300, wo: '', by: { id: '', name: '李小满' } }],
      ['/line/dispatch/report', { no: ofLine, seq: 2, qty: 200, by: worker }],
    ] as const) {
      // Each report is tried by staff first and refused. Had one of those been written, its
      // quantity would stand twice in the logs.
      expect((await post(path, report)).status).toBe(403)
      await post(path, report, app.manager)
    }
    await post('/floor/dispatch/done', { no }, app.manager)

    // 400 + 300 + 200 reported by three routes leave 100 for the completion. The line's dispatch
    // reaches 1000 as well, because it counts the same step.
    expect((await logsOf(rt)).map(({ qty }) => qty)).toEqual([400, 300, 200, 100])
    expect(await inside((change) => LINE_DISPATCHES.get(change, ofLine))).toMatchObject({
      st: '已完工',
      steps: [{ done: 1000 }],
    })
  })

  test('time pay is planned and paid for each worker, and a withdrawn number is not given again', async () => {
    const step = await newStep({ mode: '计时', rate: 32 })
    const before = await get('/floor/dispatch/totals')
    const { no } = (await dispatch(step)).data
    // 3.5 hours at 32 are 112 for each of the two members, 224 in all. Time pay isn't shared out
    // the way pieces are, so a third member would add another 112.
    expect(await inside((change) => STEP_DISPATCHES.get(change, no))).toMatchObject({
      wage: 224,
      by: '陈国梁',
    })
    await post('/floor/dispatch/done', { no }, app.manager)
    expect((await logsOf(step.rt)).map(({ wage }) => wage)).toEqual([112, 112])
    // Once completed, the dispatch has put pay into the logs, so it can't be withdrawn any more.
    // The open one after it can.
    expect((await post('/floor/dispatch/withdraw', { no }, app.manager)).msg).toMatch('计入工资')
    const second = (await dispatch(step)).data.no
    await post('/floor/dispatch/withdraw', { no: second }, app.manager)
    expect((await dispatch(step)).data.no > second).toBe(true)
    // Three dispatches were made and one withdrawn, which leaves 2 more, one of them open. Their
    // planned wages are 2 × 224 = 448.
    expect(await get('/floor/dispatch/totals')).toMatchObject({
      count: before.count + 2,
      open: before.open + 1,
      wage: before.wage + 448,
    })
    // The oldest orders are still open, and so come with the newest one.
    const { rows } = await get('/lists/window?list=stepDispatches&newest=1')
    expect(rows).toHaveLength(before.open + 1)
  })

  // Rows with two mistakes fix the order of the checks: a missing step is named before a quantity
  // of 0, and that before an empty list of members.
  test.each([
    [{ rt: '无' }, '工艺不存在'],
    [{ step: 9, qty: 0 }, '请选择工序'],
    [{ qty: 0, members: [] }, '请填写派工数量'],
    [{ members: [] }, '请至少选一个人'],
  ])('%j is refused', async (wrong, msg) =>
    expect((await dispatch({ rt: 'RT-CL28', ...wrong })).msg).toBe(msg),
  )
})

test('the work orders to report on are the newest and the unfinished, and say whether there are others', async () => {
  const pattern = (await inside((change) => WORKORDERS.get(change, 'WO-2201')))!
  // Writes to the other company, whose list starts out empty, so the counts are exact. Putting the
  // same number again replaces the order and keeps its place in the sequence.
  const put = (i: number, st: WorkOrderState = '已完工') =>
    app.database.change(({ sql }) =>
      WORKORDERS.put(
        { sql, session: { company: OTHER_COMPANY } },
        { ...pattern, no: `WO-${i}`, ops: [], st },
      ),
    )
  const top = async () => {
    const { orders, more } = await get('/prodreport/orders', await app.signIn('admin', OTHER_COMPANY))
    return [orders.length, more]
  }
  for (let i = 0; i < TOP_ROWS; i++) await put(i)
  expect(await top()).toEqual([TOP_ROWS, false])
  await put(TOP_ROWS)
  expect(await top()).toEqual([TOP_ROWS, true])
  // What isn't finished is never left out.
  await put(0, '生产中')
  // The newest TOP_ROWS orders no longer include WO-0, but it is unfinished now and comes on top
  // of them. Nothing is held back then, so more is false again.
  expect(await top()).toEqual([TOP_ROWS + 1, false])
  const window = await get('/lists/window?list=workOrders&newest=1', await app.signIn('admin', OTHER_COMPANY))
  expect(window.rows.map(({ no }: { no: string }) => no)).toEqual([`WO-${TOP_ROWS}`, 'WO-0'])
})

test('reports count on their work order when they are confirmed, each once', async () => {
  const printing = async () => (await inside((change) => WORKORDERS.get(change, 'WO-2201')))!.ops[0]!
  // The count is compared with what it was before, since the operation comes with pieces already
  // done.
  const { name: op_name, done: before } = await printing()
  const report = (good_qty: number, more = {}) =>
    post('/prodreport/save', {
      wo_no: 'WO-2201',
      op_seq: 1,
      op_name,
      good_qty,
      bad_qty: 0,
      remark: '',
      ...more,
    })
  expect((await report(0)).msg).toBe('请填写完成数量')
  // WO-0 exists, but in the other company, where the test above has put it. To this one it is
  // unknown.
  expect((await report(1, { wo_no: 'WO-0' })).msg).toBe('工单不存在')
  await Promise.all([report(600), report(300)])
  // Bad pieces alone make a valid report, though a report without either kind is refused. It waits
  // for confirmation like the others but adds nothing to the done count.
  await report(0, { bad_qty: 7 })
  await report(50)
  expect((await printing()).done).toBe(before)
  // Staff see an empty list of pending reports, their own included, because the list serves those
  // who may confirm.
  expect((await get('/prodreport/list?pending=1')).list).toEqual([])

  const waiting: { id: number; good_qty: number }[] = (await get('/prodreport/list?pending=1', app.manager))
    .list
  expect(await onBoard('report')).toMatchObject({ count: 4 })
  const decide = ({ id, good_qty }: (typeof waiting)[number], token: string) =>
    post('/prodreport/confirm', { id, action: good_qty === 50 ? 'reject' : 'pass' }, token)
  expect((await decide(waiting[0]!, app.staff)).status).toBe(403)
  // Four reports decided by two people make eight requests, and half must fail. Passing one twice
  // would push the done count beyond 600 + 300, and the rejected 50 must not count at all.
  const replies = await Promise.all(
    waiting.flatMap((each) => [decide(each, app.manager), decide(each, app.admin)]),
  )
  expect(replies.filter(({ ok }) => ok)).toHaveLength(4)
  expect(await onBoard('report')).toBeUndefined()
  expect((await printing()).done).toBe(before + 900)
  // What was reported at a step stands there too, and can be taken back.
  const own: { id: number; status: string; log?: object }[] = (await get('/prodreport/list?mine=1')).list
  // The newest comes first, so the rejected 50 leads. Entries without an id are process logs shown
  // in the same list; they have no status to compare and are dropped here.
  expect(own.flatMap(({ id, status }) => (id ? status : []))).toEqual([
    '已驳回',
    '已确认',
    '已确认',
    '已确认',
  ])
  expect(own.some(({ id, log }) => !id && log)).toBe(true)
  const ofManager: { user_name: string }[] = (await get('/prodreport/list?mine=1', app.manager)).list
  expect(new Set(ofManager.map(({ user_name }) => user_name))).toEqual(new Set(['陈国梁']))
})

test('what a worker has reported is no longer asked of them, also before it is confirmed', async () => {
  const { ops, ...order } = (await inside((change) => WORKORDERS.get(change, 'WO-2201')))!
  // The operation belongs to user 3 and starts at 0 of 100, so what is left depends on the two
  // reports below and nothing else.
  const own = { ...ops[0]!, qty: 100, done: 0, ownerId: 3, st: '待开始' as const }
  await inside((change) => WORKORDERS.put(change, { ...order, no: 'WO-8', ops: [own] }))
  const left = async () => {
    const { groups } = await get('/todo/board')
    const tasks = groups.find(({ type }: { type: string }) => type === 'task')?.items ?? []
    return tasks.find(({ no }: { no: string }) => no === 'WO-8')?.left
  }
  const report = (good_qty: number, bad_qty = 0) => {
    const at = { wo_no: 'WO-8', op_id: own.id, op_seq: own.seq, op_name: own.name }
    return post('/prodreport/save', { ...at, good_qty, bad_qty, remark: '' })
  }
  await report(60)
  expect(await left()).toBe(40)
  // 38 good and 2 bad use up the 40 that were left, so bad pieces count as reported too, and the
  // task leaves the board.
  await report(38, 2)
  expect(await left()).toBeUndefined()
  const { list } = await get('/prodreport/list?pending=1', app.manager)
  // The pending list runs from old to new, so its last entry is the report of 38 and 2. Rejecting
  // it brings those 40 back, while the 60 still wait and still count.
  await post('/prodreport/confirm', { id: list.at(-1).id, action: 'reject' }, app.manager)
  expect(await left()).toBe(40)
})

// The last column is the number of operations the role gets to see: with mes.view both of the
// order, without it just the worker's own. Seeing the other one still gives no right to report on
// it.
test.each([
  ['质检员', ['qc.edit', 'mes.view'], 2],
  ['仓管员', ['wms.edit'], 1],
])('a %s reports on the operation that was given to them, and on no other', async (name, perms, seen) => {
  const { ops, ...order } = (await inside((change) => WORKORDERS.get(change, 'WO-2201')))!
  const [theirs, other] = [3, 2].map((ownerId, at) => ({ ...ops[at]!, ownerId, st: '进行中' as const }))
  await inside((change) => WORKORDERS.put(change, { ...order, no: 'WO-9', ops: [theirs!, other!] }))
  await post('/perm/role/save', { name, note: '', perms }, app.admin)
  const { roles } = await get('/perm/members', app.admin)
  const { id: roleId } = roles.find((role: { name: string }) => role.name === name)
  await post('/perm/assign', { uid: 3, roleId }, app.admin)
  const { orders } = await get('/prodreport/orders')
  expect(orders.find(({ no }: { no: string }) => no === 'WO-9').ops).toHaveLength(seen)
  const report = ({ id, seq, name }: typeof theirs & {}) =>
    post('/prodreport/save', {
      wo_no: 'WO-9',
      op_id: id,
      op_seq: seq,
      op_name: name,
      good_qty: 1,
      bad_qty: 0,
      remark: '',
    })
  expect(await report(theirs!)).toMatchObject({ ok: true })
  expect(await report(other!)).toMatchObject({ status: 403 })
  expect((await get('/prodreport/list?mine=1')).list[0]).toMatchObject({ wo_no: 'WO-9', status: '待确认' })
  // Takes the role away again, as the tests below act as the same user and would otherwise run
  // with its few rights.
  await post('/perm/assign', { uid: 3, roleId: 0 }, app.admin)
})

describe('field records', () => {
  // Saves a record as staff and gives back the newest of their own, or the message if it was
  // refused, so one expectation can cover either result.
  async function note(record: object) {
    const saved = await post('/ops/save', { mat_name: '垫片', unit: 'kg', wh: 'WH-01', ...record })
    return saved.ok ? (await get('/ops/list?mine=1')).list[0] : saved.msg
  }
  const handle = ({ id }: { id: number }, action = 'pass', token = app.manager) =>
    post('/ops/handle', { id, action }, token)

  test('a handled record books its stock once; one that can’t be served goes on waiting', async () => {
    const arrival = await note({ kind: 'in', qty: 40, price: 2.5 })
    // Whoever reported the arrival doesn't see its worth; the admin does, as 40 × 2.5 = 100.
    expect(arrival).not.toHaveProperty('amount')
    expect((await get('/ops/list?pending=1', app.admin)).list).toMatchObject([
      { amount: 100, user_name: '李小满' },
    ])
    expect((await handle(arrival, 'pass', app.staff)).status).toBe(403)
    // Booked by both, the arrival would bring 80. The result is 40, whoever of the two came first.
    await Promise.all([handle(arrival), handle(arrival, 'pass', app.admin)])
    expect(await held('垫片')).toEqual([40])

    await handle(await note({ kind: 'pick', qty: 26 }))
    const tooMuch = await note({ kind: 'out', qty: 26 })
    // After 40 in and 26 picked, 14 are left. The refused handling changes nothing: the record
    // stays on the board and can still be rejected below.
    expect((await handle(tooMuch)).msg).toBe('库存不足：垫片 仅 14 kg')
    expect(await onBoard('record')).toMatchObject({ items: [{ name: '垫片', qty: 26 }] })
    // A wrong unit and unknown goods are refused when the record is saved, whereas too small a
    // stock shows up when it is handled.
    expect(await note({ kind: 'out', qty: 1, unit: '盒' })).toContain(
      '「垫片」的库存按「kg」计量，无法按「盒」登记',
    )
    expect(await note({ kind: 'pick', mat_name: '没有的', qty: 1 })).toBe('库存里没有「没有的」')
    expect((await handle(tooMuch, 'reject')).ok).toBe(true)
    expect(await held('垫片')).toEqual([14])
  })

  test('what is handed out on request goes into production in the books too', async () => {
    await stock('色粉', 5)
    await handle(await note({ kind: 'pick', sku: 'T-色粉', mat_name: '色粉', unit: '', qty: 2 }))
    // 2 kg at the 14.6 stored by the earlier test on priced material are 29.2. Without that test
    // there would be no price to book.
    expect(await bookedFor(app, app.admin, '现场领料 色粉')).toEqual(['5001 29.2, 1403 -29.2'])
  })

  test('a record names the goods of its code, whatever the device calls them', async () => {
    await stock('钛板', 5)
    const request = await note({ kind: 'out', sku: 'T-钛板', mat_name: '螺丝', qty: 1 })
    expect(request).toMatchObject({ mat_name: '钛板', sku: 'T-钛板' })
    await handle(request, 'reject')
  })

  // Blanks count as empty for notes and names alike. A log moves no stock, so it is 已记录 at once
  // and waits for nobody.
  test.each([
    [{ kind: 'log', note: ' ' }, '请填写今天做了什么'],
    [{ kind: 'log', note: '换模', hours: 1.5 }, expect.objectContaining({ status: '已记录', hours: 1.5 })],
    [{ kind: 'pick', mat_name: ' ', qty: 1 }, '请填写物料名称'],
    [{ kind: 'pick', qty: 0 }, '请填写数量'],
    [{ kind: 'in', qty: 1, wh: 'WH-99' }, '仓库不存在'],
  ])('%j', async (record, result) => expect(await note(record)).toEqual(result))
})
