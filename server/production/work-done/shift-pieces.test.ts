/** On which day pieces count that a shift has named at its end, and somebody reports as well. */
import { afterEach, expect, test, vi } from 'vitest'
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import { dayText, instantOf } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'
import { PROCESS_LOGS } from '../structure/process-logs'
import { madeSince } from './daily-output'
import { correctInDay } from './shift-pieces'
import { workMovesOf } from './work-moves'

/**
 * All tests share one app, and each openOnMonday takes the next number from `companies`, beginning
 * with 9601, so no two tests pass openPlant the same one.
 */
const app = await shareTestApp()
let companies = 9600

/**
 * Taken while the module loads, before any test sets the clock, so they stay the same four days
 * however far setClock moves on.
 */
const [MONDAY, TUESDAY, WEDNESDAY, THURSDAY] = [dayText(1), dayText(2), dayText(3), dayText(4)]
/**
 * Only Date is faked. Real timers go on running, so awaited calls that depend on them still
 * finish.
 */
const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
afterEach(() => vi.useRealTimers())

/** A plant on Monday morning. Its worker begins shifts at the last step, and names some pieces at their end. */
async function openOnMonday() {
  // The clock must stand on Monday before the plant opens, so that what the setup stamps with the
  // current time lies before the first shift.
  setClock(`${MONDAY} 07:00`)
  const plant = await openPlant(app, ++companies)
  const { inside, post, onDuty, station } = plant
  async function begin(time: string) {
    setClock(time)
    await onDuty(2)
  }
  async function end(time: string, outQty: number) {
    setClock(time)
    await post('/floor/end-report', { ...station(2), outQty, bad: 0, inputs: [], energy: [] }, 'staff')
  }
  async function made() {
    // Only `finished` is summed, for all rows of a day. Tests compare the whole list, so a stray
    // day fails them just as a wrong sum does.
    const days = groupBy(await inside((change) => madeSince(change, MONDAY)), ({ day }) => day)
    return [...days].map(([day, rows]) => [day, sum(rows, ({ finished }) => finished)])
  }
  return { ...plant, begin, end, made }
}

/**
 * The night ends on Tuesday but began on Monday, so its pieces are expected on Monday.
 */
const [DAY, NIGHT] = [
  [`${MONDAY} 08:00`, `${MONDAY} 17:00`],
  [`${MONDAY} 20:00`, `${TUESDAY} 04:00`],
] as const
const ROADS = ['工序报工', '生产报工', '产线派工', '整单报工'] as const
const CASES = [
  {
    when: 'on the same evening',
    shift: DAY,
    at: `${MONDAY} 17:30`,
    roads: [...ROADS, '派工完工', '扫码报工'],
  },
  { when: 'past midnight', shift: DAY, at: `${TUESDAY} 00:30`, roads: [...ROADS, '派工完工'] },
  { when: 'after a night', shift: NIGHT, at: `${TUESDAY} 04:30`, roads: [...ROADS, '派工完工', '扫码报工'] },
  { when: 'next morning', shift: DAY, at: `${TUESDAY} 07:30`, roads: [...ROADS, '派工完工'] },
  { when: 'days later', shift: DAY, at: `${THURSDAY} 07:30`, roads: [...ROADS, '派工完工'] },
  // Whoever scans has begun the next shift, and reports what is made there. So does everybody else by then.
  {
    when: 'in the next shift',
    shift: DAY,
    next: true,
    at: `${TUESDAY} 09:00`,
    roads: [...ROADS, '扫码报工'],
  },
] as const
// Makes one test for each pair of case and road, 32 in all. The road and `when` stand first
// because they fill the two placeholders of the title.
test.each(CASES.flatMap(({ roads, ...each }) => roads.map((road) => [road, each.when, each] as const)))(
  'the 95 pieces of Monday’s shift that come by %s %s count once, unless the next has begun',
  async (road, _, { shift: [from, until], at, ...rest }) => {
    const { dispatch, pick, begin, end, ways, made } = await openOnMonday()
    const no = await dispatch('货架', 300, '裁切', '装配')
    await pick(no)
    await begin(from)
    await end(until, 95)
    // Has to come before the report: once Tuesday's shift has begun, the 95 are new pieces of
    // Tuesday, and both days show 95.
    if ('next' in rest) await begin(`${TUESDAY} 08:00`)
    setClock(at)
    await ways[road](95, no)
    // Where the report joins Monday's shift, knownIn gives 95 before and after it, so nothing is
    // added. The larger of the two figures counts, not their sum of 190.
    expect(await made()).toEqual([[MONDAY, 95], ...('next' in rest ? [[TUESDAY, 95]] : [])])
  },
)

// In the third case, 200 without a day go to Tuesday, where nothing is reported yet. The 30 after
// them would make 230 of the 200 named, so they count on Wednesday. In the last, all 300 go to
// Tuesday and raise its 200 to 300, while Monday keeps its 100.
test.each([
  // Without a day, they are of the last shift.
  { entered: [{ qty: 200 }], made: [100, 200, 0] },
  { entered: [{ qty: 200 }, { qty: 100, day: MONDAY }], made: [100, 200, 0] },
  { entered: [{ qty: 100, day: MONDAY }, { qty: 200 }, { qty: 30 }], made: [100, 200, 30] },
  // Who enters both days as one has named neither.
  { entered: [{ qty: 300 }], made: [100, 300, 0] },
])('two shifts have named 100 and 200, and the leader enters $entered: $made', async ({ entered, made }) => {
  const plant = await openOnMonday()
  for (const [day, qty] of [
    [MONDAY, 100],
    [TUESDAY, 200],
  ] as const) {
    await plant.begin(`${day} 08:00`)
    await plant.end(`${day} 17:00`, qty)
  }
  setClock(`${WEDNESDAY} 07:30`)
  // One after the other, since the day of each report depends on what the earlier ones have left
  // unreported.
  for (const each of entered)
    await plant.post('/proc/report', { rt: plant.rt, step: 2, wo: '', by: WORKER, ...each }, 'manager')
  // A day without output is missing from the list, and is compared as 0.
  const days = new Map((await plant.made()) as [string, number][])
  expect([MONDAY, TUESDAY, WEDNESDAY].map((day) => days.get(day) ?? 0)).toEqual(made)
})

test.each([
  ['taken back', 0, [[MONDAY, 50]]],
  ['corrected', 90, [[MONDAY, 90]]],
])('a report of 100 that an older version has counted on two days is %s', async (_, qty, right) => {
  const { inside, post, rt, begin, end, made } = await openOnMonday()
  await begin(`${MONDAY} 08:00`)
  await end(`${MONDAY} 17:00`, 50)
  await begin(`${TUESDAY} 08:00`)
  // Tuesday's shift has begun, so all 100 count on Tuesday at first.
  const { log } = await post('/proc/report', { rt, step: 2, wo: '', by: WORKER, qty: 100 }, 'manager')
  await inside(async (change) => {
    const moves = (await workMovesOf(change, log.no))!
    // Moves 50 of the 100 from Tuesday to Monday. Monday's shift has named 50 already, so Monday
    // stays at 50 and Tuesday falls to 50.
    await correctInDay(change, log, moves, { newAtStep: -50, finished: -50 })
    await correctInDay(change, { ...log, date: MONDAY }, moves, { newAtStep: 50, finished: 50 })
    const early = [{ day: MONDAY, good: 50, bad: 0 }]
    // The stored log has to tell of the 50 on Monday as well, since its own date names just one
    // day.
    await PROCESS_LOGS.put(change, Object.assign(log, { early }))
  })
  expect(await made()).toEqual([
    [MONDAY, 50],
    [TUESDAY, 50],
  ])
  // With 0, Tuesday's 50 go and Monday keeps what its shift named. With 90, the whole report is
  // expected on Monday, where it exceeds the 50 and counts as 90.
  await post('/proc/undo', { no: log.no, qty })
  expect(await made()).toEqual(right)
})

test.each([WORKER, undefined])(
  'taking back what the last shift has made leaves the others (%j)',
  async (by) => {
    const { rt, post, begin, end, made } = await openOnMonday()
    await begin(`${MONDAY} 08:00`)
    await end(`${MONDAY} 17:00`, 100)
    setClock(`${TUESDAY} 07:30`)
    const report = (qty: number) =>
      post('/proc/report', { rt, step: 2, wo: '', by: by ?? { id: '', name: '' }, qty }, 'manager')
    // Nothing of Monday is reported yet, so these 100 are taken for the 100 that the shift named.
    // With the next 90 it would be 190, more than 100, which puts those on Tuesday.
    const { log } = await report(100)
    // All of Monday's are reported by then, so these are new, though nobody has checked in.
    await report(90)
    const right = [
      [MONDAY, 100],
      [TUESDAY, 90],
    ]
    expect(await made()).toEqual(right)
    // Monday loses its report but not the 100 named at the shift's end, so the sums stay as they
    // were.
    await post('/proc/undo', { no: log.no, qty: 0 })
    expect(await made()).toEqual(right)
  },
)

test('a shift that says only next day what it made has made what its leader entered before that', async () => {
  const { rt, post, begin, end, station, made } = await openOnMonday()
  await begin(`${MONDAY} 08:00`)
  setClock(`${MONDAY} 17:00`)
  // The check-out names no pieces, so Monday's shift is over with nothing known of its output when
  // the leader reports.
  await post('/floor/check-out', station(2), 'staff')
  setClock(`${TUESDAY} 07:30`)
  await post('/proc/report', { rt, step: 2, wo: '', by: WORKER, qty: 95 }, 'manager')
  // The clock is on Tuesday, but the shift began on Monday. Its 95 meet the 95 already reported
  // there and add none.
  await end(`${TUESDAY} 07:40`, 95)
  expect(await made()).toEqual([[MONDAY, 95]])
})

test('a piece of the last shift that nobody has reported leaves the next report, and its pay, on its own day', async () => {
  const { rt, post, begin, end, made } = await openOnMonday()
  const report = (qty: number) => post('/proc/report', { rt, step: 2, wo: '', by: WORKER, qty }, 'manager')
  await begin(`${MONDAY} 08:00`)
  await report(49)
  await end(`${MONDAY} 17:00`, 50)
  setClock(`${THURSDAY} 17:00`)
  // One piece of Monday is still unreported, but 49 and 60 make 109, more than the 50 named. The
  // report isn't split: all 60 count, and are dated, on Thursday.
  expect((await report(60)).log.date).toBe(THURSDAY)
  expect(await made()).toEqual([
    [MONDAY, 50],
    [THURSDAY, 60],
  ])
})

// 1 is the closest case: 7 are reported and 7 named, so a single further piece already exceeds
// Monday's shift.
test.each([1, 31])(
  'what 整单报工 has told of the last shift leaves its worker’s next report of %i on its own day',
  async (qty) => {
    const { rt, post, dispatch, pick, begin, end, ways, made } = await openOnMonday()
    const no = await dispatch('货架', 7)
    await pick(no)
    await begin(`${MONDAY} 08:00`)
    await ways.整单报工(7, no)
    await end(`${MONDAY} 17:00`, 7)
    setClock(`${THURSDAY} 17:00`)
    await post('/proc/report', { rt, step: 2, wo: '', by: WORKER, qty }, 'manager')
    expect(await made()).toEqual([
      [MONDAY, 7],
      [THURSDAY, qty],
    ])
  },
)

test('what a worker reports in the morning for the shift before stays in their list of today once it is confirmed', async () => {
  const { get, dispatch, begin, end, ways } = await openOnMonday()
  const no = await dispatch('货架', 300, '裁切', '装配')
  await begin(`${MONDAY} 08:00`)
  await end(`${MONDAY} 17:00`, 95)
  setClock(`${TUESDAY} 07:30`)
  await ways.生产报工(95, no)
  const { list } = await get('/prodreport/list?mine=1', 'staff')
  // The array must have exactly one entry, but only these two fields of it are compared.
  expect(list).toMatchObject([{ good_qty: 95, status: '已确认' }])
})
