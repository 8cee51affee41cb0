/*
 * Checks wages from end to end: a test opens a plant on one shared app, reports work through the
 * app's routes, and compares what each person has earned. Some tests follow pieces or hours from a
 * work order or dispatch to the wage and the order's state, others run a month's payroll and read
 * whom it names. Plants take a new company number, which keeps their records apart, and a faked
 * clock is put back after each test. Where a test gives no rate, the sums rest on ¥0.5 a piece at
 * the first step, and on ¥2 at the second of the default steps.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { AutoPay } from '../../../api/hr/pay-rules'
import { round } from '../../../api/money'
import { DAY, dayText, daysOfMonth, instantOf, isWorkDay, thisMonth, timeText } from '../../../api/times'
import { clockIn } from '../../hr/attendance/days'
import { OVERTIME } from '../../hr/applications/request-records'
import { shareTestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'
import { ROUTINGS } from '../structure/records'

const app = await shareTestApp()
// Without this, a test that has faked the date would leave the next one in its month.
afterEach(() => void vi.useRealTimers())
/**
 * Raised before it is used, so the first plant is company 9301. Tests that loop open a new plant
 * in each round, as wages of an earlier round would otherwise add to the next.
 */
let companies = 9300
const COLLEAGUE = { id: 'u2', name: '陈国梁' }
const LEADER = { id: 'u1', name: '岚峪' }

/** A plant that tells what each of its people has earned. */
async function newPlant(steps?: object[]) {
  const plant = await openPlant(app, ++companies, '货架', steps)
  const { post, get, order } = plant
  // Turns the summary into wages by name. The tests compare it with `toEqual`, so a person who is
  // listed without being expected fails them, even with a wage of 0.
  const earned = async () =>
    Object.fromEntries(
      (await get('/proc/summary')).people.map(({ by, wage }: { by: string; wage: number }) => [by, wage]),
    )
  // Adds an operation to a work order and answers its id. The owner's number is cut out of the
  // user's id: u2 becomes 2. `more` can name the step where the name alone is not enough.
  const add = async (no: string, name: string, qty: number, { id, name: owner } = WORKER, more = {}) => {
    const whose = { owner, ownerId: Number(id.slice(1)) }
    const { ops } = await post('/prod/op/add', { no, name, machine: '', ...whose, qty, ...more })
    // The answer holds the operations of the whole order, so the one just added is taken to be the
    // one with the highest id.
    return ops.toSorted((a: { id: number }, b: { id: number }) => b.id - a.id)[0].id as number
  }
  // Without `by`, the pieces go to the operation's owner. A start that fails is passed over, so
  // that this can be called again for an operation that is already running; the report itself must
  // succeed.
  const report = async (no: string, id: number, qty: number, by?: typeof WORKER) => {
    await post('/prod/op/start', { no, id }).catch(() => undefined)
    return post('/prod/op/report', { no, id, qty, by })
  }
  return { ...plant, order, earned, add, report }
}

test('a colleague goes on with a step that was ended half-done, and is paid for all of it', async () => {
  const { dispatch, add, report, post, earned, order } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  const first = await add(no, '裁切', 100)
  await report(no, first, 60)
  // Ends the operation at 60 of 100. The colleague's own operation then takes the other 40.
  await post('/prod/op/done', { no, id: first })
  await report(no, await add(no, '裁切', 40, COLLEAGUE), 40)
  // 60 and 40 pieces at ¥0.5 each.
  expect(await earned()).toEqual({ 李小满: 30, 陈国梁: 20 })
  expect(await order(no)).toMatchObject({ done: 100, st: '已完工' })
})

test('pieces that were mended or made beyond the plan are paid, and the order counts its plan', async () => {
  const { dispatch, add, report, earned, order } = await newPlant()
  const no = await dispatch('货架', 100)
  const [cutting, assembly] = [await add(no, '裁切', 100), await add(no, '装配', 100)]
  await report(no, cutting, 90)
  // The second report brings cutting to 120, 20 beyond the plan, so that assembly can report 120
  // as well.
  await report(no, cutting, 30)
  await report(no, assembly, 120)
  // All 120 pieces are paid at both steps: 120 × 0.5 = 60 and 120 × 2 = 240.
  expect(await earned()).toEqual({ 李小满: 60 + 240 })
  // The order stays at its plan of 100, though each step has reported 120.
  expect((await order(no)).done).toBe(100)
})

test('pieces of a colleague among those of the owner are paid once, and twice only if they are others', async () => {
  // The same reports are sent twice, with the two possible answers to the question whether the
  // colleague's 40 are among the owner's 100. Only the owner's wage may depend on it.
  for (const [answer, wage] of [
    ['same', 30],
    ['other', 50],
  ] as const) {
    const { dispatch, add, post, rt, earned, order } = await newPlant([{}])
    const no = await dispatch('货架', 100)
    const id = await add(no, '裁切', 100)
    const { log } = await post('/proc/report', { rt, step: 1, qty: 40, wo: no, by: COLLEAGUE })
    // The colleague's report may already have set the operation to work, so a start that fails
    // doesn't matter here.
    await post('/prod/op/start', { no, id }).catch(() => undefined)
    // The answer travels with the report, under a key that holds the number of the colleague's
    // report.
    await post('/prod/op/report', { no, id, qty: 100, twins: { [`work ${log.no} 1`]: answer } })
    // If they are the same pieces, the owner is paid for 100 - 40 = 60, which is ¥30. If they are
    // others, for all 100, which is ¥50. The colleague keeps ¥20 for 40 either way.
    expect(await earned()).toEqual({ 陈国梁: 20, 李小满: wage })
    expect((await order(no)).done).toBe(100)
  }
})

test('pieces that the leader has reported among those of a colleague are paid once when their own worker reports them', async () => {
  // Here the earlier report covers the later one in full: 100 pieces by the colleague, then 40 for
  // the worker.
  for (const [answer, wage] of [
    ['same', 0],
    ['other', 20],
  ] as const) {
    const { dispatch, post, rt, earned } = await newPlant([{}])
    const wo = await dispatch('货架', 100)
    const { log } = await post('/proc/report', { rt, step: 1, qty: 100, wo, by: COLLEAGUE })
    const twins = { [`work ${log.no} 2`]: answer }
    await post('/proc/report', { rt, step: 1, qty: 40, wo, by: WORKER, twins }, 'manager')
    // With "same", none of the 40 is left to pay, and the worker is still listed, with 0. With
    // "other", 40 × 0.5 = 20. The colleague's ¥50 doesn't change.
    expect(await earned()).toEqual({ 陈国梁: 50, 李小满: wage })
  }
})

test('a step that ended short leaves its rest to nobody, however the next one is shared', async () => {
  const { dispatch, add, report, post, earned, order } = await newPlant()
  const no = await dispatch('货架', 100)
  const cutting = await add(no, '裁切', 100)
  const [most, rest] = [await add(no, '装配', 60), await add(no, '装配', 40, COLLEAGUE)]
  await report(no, cutting, 90)
  // Cutting ends 10 short of the plan, while assembly stays shared out as 60 and 40.
  await post('/prod/op/done', { no, id: cutting })
  await report(no, most, 60)
  await report(no, rest, 40)
  // Only 90 pieces were cut. After the first 60, the order can count 30 of the colleague's 40.
  expect((await order(no)).ops.map(({ done }: { done: number }) => done)).toEqual([90, 60, 30])
  // The colleague is still paid for all 40 that were reported, 40 × 2 = 80, not for the 30 that
  // the order counts.
  expect(await earned()).toEqual({ 李小满: 45 + 120, 陈国梁: 80 })
})

test('what nobody has reported of a dispatch is paid to those who lack it', async () => {
  const { post, rt, earned } = await newPlant([{ rate: 6 }])
  const members = [WORKER, COLLEAGUE, LEADER].map(({ id }) => id)
  // 90 pieces among three members make 30 for each.
  const work = { rt, step: 1, qty: 90, hours: 0, plan: '', members }
  const { no } = await post('/floor/dispatch/save', work)
  for (const by of [WORKER, COLLEAGUE]) await post('/proc/report', { rt, step: 1, qty: 30, by })
  // Two members have reported 60 in all. Ending the dispatch leaves 30 to be paid, which go to the
  // third, who has reported nothing. Shared among all three, they would give 240, 240 and 60.
  await post('/floor/dispatch/done', { no })
  expect(await earned()).toEqual({ 李小满: 180, 陈国梁: 180, 岚峪: 180 })
})

test('a step that occurs twice earns its own price each time', async () => {
  const steps = [
    { name: '打磨', rate: 1 },
    { name: '上漆', rate: 2 },
    { name: '打磨', rate: 3 },
  ]
  const { rt, dispatch, add, report, earned, order } = await newPlant(steps)
  const no = await dispatch('货架', 100)
  // The step's id goes along with its name, as the name can't tell the first 打磨 at ¥1 from the
  // second at ¥3.
  for (const [at, name] of ['打磨', '上漆', '打磨'].entries())
    await report(no, await add(no, name, 100, WORKER, { step: { rt, id: at + 1 } }), 100)
  // 100 × (1 + 2 + 3). If both 打磨 were paid alike, it would be 400 or 800.
  expect(await earned()).toEqual({ 李小满: 600 })
  expect((await order(no)).done).toBe(100)
})

test('an operation pays whoever has done the work, and its owner where nobody else is named', async () => {
  const { dispatch, add, report, earned } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  const id = await add(no, '裁切', 100)
  // Names nobody, so these 40 go to the owner. The next report on the same operation names the
  // colleague, who gets the other 60.
  await report(no, id, 40)
  await report(no, id, 60, COLLEAGUE)
  expect(await earned()).toEqual({ 李小满: 20, 陈国梁: 30 })
})

test('an operation on which somebody has reported is being worked on, unless that was a mistake', async () => {
  const { post, rt, dispatch, add, order } = await newPlant([{}, { name: '装配', rate: 2 }])
  const no = await dispatch('货架', 100)
  for (const name of ['裁切', '装配']) await add(no, name, 100)
  const states = async () => (await order(no)).ops.map(({ st }: { st: string }) => st)
  const { log } = await post('/proc/report', { rt, step: 1, qty: 40, wo: no, by: WORKER })
  await post('/proc/report', { rt, step: 2, qty: 20, wo: no, by: WORKER })
  expect(await states()).toEqual(['进行中', '进行中'])
  // The quantity of an undo is the figure that is right, not what is taken off: the report of 40
  // now says 30. Some work remains, so the step stays in progress.
  await post('/proc/undo', { no: log.no, qty: 30 })
  expect(await states()).toEqual(['进行中', '进行中'])
  // With 0, nothing is left of the report. The first step goes back to waiting, and the second
  // keeps its own state.
  await post('/proc/undo', { no: log.no, qty: 0 })
  expect(await states()).toEqual(['待开始', '进行中'])
  // What was begun by hand goes on.
  const [{ id }] = (await order(no)).ops
  await post('/prod/op/start', { no, id })
  // Reports within the plan of 100 and far beyond it. Taking either back must not stop an
  // operation that somebody has started by hand.
  for (const qty of [40, 400]) {
    const { log } = await post('/proc/report', { rt, step: 1, qty, wo: no, by: WORKER })
    await post('/proc/undo', { no: log.no, qty: 0 })
    expect(await states()).toEqual(['进行中', '进行中'])
  }
})

test('time pay without standard hours goes by those that were planned', async () => {
  // The planned 4 hours have to count on both roads: when the worker reports without naming hours,
  // and when the dispatch is ended without a report.
  for (const isReported of [true, false]) {
    const { post, rt, earned } = await newPlant([{ mode: '计时', rate: 30 }])
    const work = { rt, step: 1, qty: 100, hours: 4, plan: '', members: [WORKER.id] }
    const { no } = await post('/floor/dispatch/save', work)
    if (isReported) await post('/proc/report', { rt, step: 1, qty: 100, by: WORKER })
    else await post('/floor/dispatch/done', { no })
    // 4 hours at ¥30. The 100 pieces don't matter.
    expect(await earned()).toEqual({ 李小满: 120 })
  }
})

test('a step that the routing has lost is paid as it was, as long as a work order has it', async () => {
  const steps = [
    { rate: 3, outUnit: '张', outQty: 2 },
    { name: '装配', rate: 2 },
  ]
  const { dispatch, add, report, post, inside, earned, rt } = await newPlant(steps)
  const no = await dispatch('货架', 100)
  const id = await add(no, '裁切', 100)
  // The routing is read as it is stored, since saving it needs the steps as they were beside the
  // new ones.
  const { rev: _, code, ...routing } = (await inside((change) => ROUTINGS.get(change, rt)))!
  // Takes the first step out of the routing after the work order has got its operation, and before
  // anything is reported on it.
  await post('/route/save', { code, was: { steps: routing.steps }, now: { steps: routing.steps.slice(1) } })
  await report(no, id, 100)
  // Each piece gives 2 张 at ¥3, so 100 pieces earn 100 × 2 × 3. The rate and the conversion must
  // both outlast the step.
  expect(await earned()).toEqual({ 李小满: 600 })
})

test('hours that were typed are paid on every road, also once somebody has left', async () => {
  const { dispatch, add, post, get, rt, earned } = await newPlant([{ mode: '计时', rate: 30 }])
  await post('/hr/emp/enrol')
  const no = await dispatch('货架', 100)
  const id = await add(no, '裁切', 100)
  expect((await get('/prodreport/orders', 'staff')).orders[0].ops).toMatchObject([{ id, asksForHours: true }])
  // The worker's own report with 2 hours. It is saved as staff and has to be confirmed before it
  // can count.
  const own = {
    wo_no: no,
    op_id: id,
    op_seq: 1,
    op_name: '裁切',
    good_qty: 10,
    bad_qty: 0,
    remark: '',
    hours: 2,
  }
  await post('/prodreport/save', own, 'staff')
  await post('/prodreport/confirm', {
    id: (await get('/prodreport/list?pending=1')).list[0].id,
    action: 'pass',
  })
  await post('/prod/op/start', { no, id })
  // The second road: the hours are typed when reporting on the operation itself.
  await post('/prod/op/report', { no, id, qty: 10, hours: 1 })
  const people: { no: string; name: string }[] = await get('/hr/emps')
  const leaver = people.find(({ name }) => name === '李小满')!.no
  await post('/hr/emp/state', { no: leaver, st: '离职', account: true })
  // 2 + 1 hours at ¥30, read after the worker has left, so leaving must not drop them.
  expect(await earned()).toEqual({ 李小满: 90 })
  // The third road, and for somebody who has already left: 4 more hours add ¥120 to the 90.
  await post('/proc/report', { rt, step: 1, qty: 10, by: WORKER, hours: 4 })
  expect(await earned()).toEqual({ 李小满: 210 })
})

test('nobody loses worked days, or hours, without being named', async () => {
  const month = thisMonth()
  // Only `Date` is faked. Timers go on as usual, so that waiting for the app doesn't hang.
  const on = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${month}-${day} 09:00`) })
  // The clock is set before the plant is opened, so that its records begin within the tested
  // month.
  on('01')
  const { post, get, rt, earned } = await newPlant([{}, { name: '装配', mode: '计时', rate: 30 }])
  await post('/hr/emp/enrol')
  const people: { no: string; name: string; pos: string }[] = await get('/hr/emps')
  const employ = (name: string, was: object, now: object, from = month) =>
    post('/hr/emp/save', { no: people.find((each) => each.name === name)!.no, from, was, now })
  const posOf = (name: string) => people.find((each) => each.name === name)!.pos
  await employ('陈国梁', { pos: posOf('陈国梁') }, { pos: '机长', salary: 9900 })
  await employ('李小满', { pos: posOf('李小满') }, { pos: '计划员', salary: 6000, join: '2020-01-01' })
  on('12')
  // From the 12th this worker is paid by the piece, after a salary of 6,000 until the 11th. The
  // month therefore has two parts that both have to be paid.
  await employ('李小满', { pos: '计划员', salary: 6000 }, { pos: '操作工', salary: 0 }, `${month}-12`)
  await post('/proc/report', { rt, step: 1, qty: 1000, by: WORKER })
  await post('/proc/report', { rt, step: 1, qty: 60, by: COLLEAGUE })
  // Step 2 is paid by the hour, and this report names none, so it can't earn anything yet.
  const { log } = await post('/proc/report', { rt, step: 2, qty: 60, by: LEADER })
  on('28')
  const auto = () => post('/hr/pay/auto', { month, dept: '全部部门' })
  // 60 pieces at ¥0.5 are the ¥30 beside the first name. The leader is named with the step whose
  // hours are missing.
  expect(await auto()).toMatchObject({ unreported: ['陈国梁（仅 ¥30）'], untimed: ['岚峪（装配）'] })
  // Keeps the 60 pieces and adds the hours. 2 × 30 = 60 are then earned, and the payroll no longer
  // names the leader.
  await post('/proc/undo', { no: log.no, qty: 60, hours: 2 })
  expect([await auto(), await earned()]).toMatchObject([{ untimed: [] }, { 岚峪: 60 }])
  const basis: AutoPay[] = await get(`/hr/pay/basis?month=${month}`)
  // 6,000 for a month of 21.75 days, and ¥0.5 for each of 1,000 pieces.
  const days = daysOfMonth(month).filter((day) => isWorkDay(day) && day < `${month}-12`).length
  // The salary is shared out by working days and rounded to whole yuan. With 8 of them before the
  // 12th, 6000 × 8 / 21.75 gives 2,207, and with the 500 for pieces 2,707.
  expect(basis.map(({ amount }) => amount)).toContain(500 + round((6000 * days) / 21.75, 0))
})

test('whoever worked for nothing is named: without a salary, or only at a step that pays nobody', async () => {
  const month = thisMonth()
  const { post, get, rt, inside } = await newPlant([{ rate: 0, unpaid: true }])
  await post('/hr/emp/enrol')
  const people: { no: string; name: string; pos: string }[] = await get('/hr/emps')
  const auto = () => post('/hr/pay/auto', { month, dept: '全部部门' })
  const employ = async (name: string, now: string) => {
    const { no, pos } = people.find((each) => each.name === name)!
    await post('/hr/emp/save', { no, from: month, was: { pos }, now: { pos: now } })
    return no
  }
  const keeper = await employ('李小满', '仓管员')
  await employ('陈国梁', '操作工')
  // Nobody has worked yet, so a missing salary alone names nobody.
  expect(await auto()).toMatchObject({ unsalaried: [] })
  // The storekeeper has only come to work, and the colleague below has only reported at the unpaid
  // step. Either one is work that would earn nothing.
  await inside((change) => clockIn(change, keeper, dayText(), '08:00', '正常'))
  await post('/proc/report', { rt, step: 1, qty: 60, by: COLLEAGUE })
  const { unsalaried, idle } = await auto()
  // The names are sorted first, so that the test doesn't depend on the order in which the payroll
  // lists them.
  expect([unsalaried.toSorted(), idle]).toEqual([['李小满', '陈国梁'], []])
  // A salary settles it for the storekeeper, while the colleague stays named.
  await post('/hr/emp/save', { no: keeper, from: month, was: { salary: 0 }, now: { salary: 6000 } })
  expect(await auto()).toMatchObject({ unsalaried: ['陈国梁'] })
})

test('whoever has a salary on record is named once their pieces are worth more than half of it', async () => {
  const { post, get, rt } = await newPlant([{}])
  await post('/hr/emp/enrol')
  const { no, pos } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === '李小满')
  await post('/hr/emp/save', { no, was: { pos, salary: 0 }, now: { pos: '焊工', salary: 6100 } })
  const named = async () => (await post('/hr/pay/auto', { month: thisMonth(), dept: '全部部门' })).salaried
  // 10 pieces are worth ¥5, far below half of the salary, which is 3,050.
  await post('/proc/report', { rt, step: 1, qty: 10, by: WORKER })
  expect(await named()).toEqual([])
  await post('/proc/report', { rt, step: 1, qty: 10_000, by: WORKER })
  // Both reports count together: 10,010 × 0.5 = 5,005.
  expect(await named()).toEqual(['李小满（¥5,005）'])
})

test('approved overtime of a piece worker pays nothing by itself, so it is named', async () => {
  const { post, get, rt, inside } = await newPlant([{}])
  await post('/hr/emp/enrol')
  const { no: emp, dept } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === '李小满')
  await post('/proc/report', { rt, step: 1, qty: 1000, by: WORKER })
  const who = { emp, name: '李小满', dept }
  const overtime = { no: 'JB-1', ...who, date: dayText(), hours: 3, reason: '', at: timeText() }
  // Stores the same request in the given state and runs the payroll again, so that nothing but the
  // approval differs.
  const named = async (st: '待审批' | '已通过') => {
    await inside((change) => OVERTIME.put(change, { ...overtime, st }))
    return (await post('/hr/pay/auto', { month: thisMonth(), dept: '全部部门' })).overtime
  }
  // The calls are awaited one after the other: first the request that is still open, which names
  // nobody, then the approved one.
  expect([await named('待审批'), await named('已通过')]).toEqual([[], ['李小满（3 小时）']])
})

test('a piece worker is named for the days on which they came and reported nothing, however often they report', async () => {
  const month = thisMonth()
  const days = daysOfMonth(month).filter(isWorkDay).slice(0, 15)
  const on = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${day} 17:00`) })
  // Each round gives after how many working days the worker reports, the days without a report,
  // counted from 0, and who is to be named.
  for (const [every, missing, named] of [
    [1, [], []],
    [1, [4, 9], ['李小满（2 天）']],
    [5, [], []],
    [5, [9], ['李小满（5 天）']],
  ] as const) {
    on(days[0]!)
    const { post, inside, rt, get } = await newPlant([{}])
    await post('/hr/emp/enrol')
    const { no } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === '李小满')
    for (const [at, day] of days.entries()) {
      on(day)
      // The worker comes on all 15 days, also on those where the report is left out.
      await inside((change) => clockIn(change, no, day, '08:00', '正常'))
      // With a report on each fifth day, these are days 4, 9 and 14. If that of day 9 is left out,
      // days 5 to 9 stay without one, which makes the 5 days. The report of day 14 covers only
      // those after them.
      if (at % every === every - 1 && !missing.some((each) => each === at))
        await post('/proc/report', { rt, step: 1, qty: 100 * every, by: WORKER })
    }
    on(`${month}-28`)
    expect([every, (await post('/hr/pay/auto', { month, dept: '全部部门' })).unreported]).toEqual([
      every,
      named,
    ])
  }
})

test('whoever goes over from pieces to a salary is named for reports only before, and for staying away only after', async () => {
  const month = thisMonth()
  const days = daysOfMonth(month).filter(isWorkDay).slice(0, 16)
  const on = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${day} 17:00`) })
  // Day 4 falls in the time of piece pay and day 12 in that of the salary, so one round tests both
  // kinds of gap.
  for (const [missing, unreported, absent] of [
    [[], [], []],
    [[4, 12], ['李小满（1 天）'], ['李小满']],
  ] as const) {
    on(days[0]!)
    const { post, inside, rt, get } = await newPlant([{}])
    await post('/hr/emp/enrol')
    const { no, pos } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === '李小满')
    await post('/hr/emp/save', { no, from: month, was: { pos }, now: { pos: '操作工', join: '2020-01-01' } })
    for (const [at, day] of days.entries()) {
      on(day)
      // The first 8 working days, 0 to 7, are paid by the piece. On day 8 the salary begins,
      // before the worker clocks in.
      if (at === 8)
        await post('/hr/emp/save', {
          no,
          was: { pos: '操作工', salary: 0 },
          now: { pos: '计划员', salary: 6000 },
        })
      const isMissing = missing.some((each) => each === at)
      // On a missing day before the change, the worker still comes and only the report is lacking.
      // After it, the worker stays away.
      if (at < 8 || !isMissing) await inside((change) => clockIn(change, no, day, '08:00', '正常'))
      if (at < 8 && !isMissing) await post('/proc/report', { rt, step: 1, qty: 100, by: WORKER })
    }
    expect(await post('/hr/pay/auto', { month, dept: '全部部门' })).toMatchObject({ unreported, absent })
  }
})

test('whoever goes over from pieces to a salary gets both, each for its days, and neither again in the next month', async () => {
  const month = thisMonth()
  const on = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${month}-${day} 09:00`) })
  on('01')
  const steps = [
    { outUnit: '箱' },
    { name: '装配', rate: 2, outUnit: '个' },
    { name: '搬运', rate: 0, unpaid: true },
  ]
  const { post, get, rt } = await newPlant(steps)
  await post('/hr/emp/enrol')
  const { no, pos } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === '李小满')
  await post('/hr/emp/save', { no, from: month, was: { pos }, now: { pos: '操作工', join: '2020-01-01' } })
  // These three reports come before the change: 10 × 0.5 + 400 × 2 = 805. The third step pays
  // nobody, so its 400 must add neither money nor pieces to the detail.
  on('09')
  await post('/proc/report', { rt, step: 1, qty: 10, by: WORKER })
  await post('/proc/report', { rt, step: 2, qty: 400, by: WORKER })
  await post('/proc/report', { rt, step: 3, qty: 400, by: WORKER })
  on('12')
  await post('/hr/emp/save', { no, was: { pos: '操作工', salary: 0 }, now: { pos: '计划员', salary: 6000 } })
  // Reported on the day the salary begins. These 100 pieces would be worth ¥200, but the salary
  // already pays for that day.
  await post('/proc/report', { rt, step: 2, qty: 100, by: WORKER })
  on('28')
  const basisIn = async (month: string) =>
    (await get(`/hr/pay/basis?month=${month}`)).find((each: { no: string }) => each.no === no) as AutoPay
  // Counts the 12th itself, as the salary holds from that day on.
  const days = daysOfMonth(month).filter((day) => isWorkDay(day) && day >= `${month}-12`).length
  expect(await basisIn(month)).toMatchObject({
    amount: 805 + round((6000 * days) / 21.75, 0),
    detail: expect.stringMatching(/完成 (10 箱、400 个|400 个、10 箱)/),
  })
  // 31 days after the 28th is in the next month whatever the length of this one, between its 28th
  // and its 31st.
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${month}-28 09:00`) + 31 * DAY })
  // `thisMonth` now follows the moved clock. The whole salary is due, without the 805 for pieces
  // and without a share by days.
  expect(await basisIn(thisMonth())).toMatchObject({ wt: '计时', amount: 6000 })
})

test('who has done the work is put right after the delivery, and the order stays delivered', async () => {
  for (const way of ['corrected', 'entered anew']) {
    const { post, get, earned, order, rt } = await newPlant([{}])
    const items = [{ product_code: 'G-1', product_name: '货架', unit: '件', qty: 10, price: 50 }]
    const head = { customer_id: 0, customer_name: '店', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...head, items })
    const plan = { order: order_no, rt, qty: 10, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', plan)
    const { log } = await post('/proc/report', { rt, step: 1, qty: 10, wo: no, by: WORKER })
    // The goods are stored and delivered before the name is put right, so the correction meets an
    // order that has nothing left to make.
    await post('/prod/wo/receive', { no, qty: 10, wh: 'WH-02', loc: '', quality: '合格' })
    await post('/so/deliver', { order_id })
    if (way === 'corrected') await post('/proc/undo', { no: log.no, qty: 10, by: COLLEAGUE })
    else {
      // For a moment, the delivered order has no report left at all. The new one must bring back
      // the count without a second receipt.
      await post('/proc/undo', { no: log.no, qty: 0 })
      await post('/proc/report', { rt, step: 1, qty: 10, wo: no, by: COLLEAGUE })
    }
    expect([way, await order(no)]).toMatchObject([way, { done: 10, st: '已完工' }])
    // 10 pieces at ¥0.5, paid to the colleague alone. The worker who was named by mistake must not
    // even be listed.
    expect(await earned()).toEqual({ 陈国梁: 5 })
    // The order's margin has to follow as well: 10 × 50 = 500 was sold, and the work costs 5, not
    // 10 for both people.
    expect((await get('/prod/wo/margins')).rows).toMatchObject([{ revenue: 500, operations: 5 }])
  }
})
