/** Everything that production has reported, in one form. The boards of energy, OEE and quality all count from it. */
import { exact, sum } from '../../../api/money'
import type { Shift } from '../../../api/production/floor/shifts'
import { instantOf } from '../../../api/times'
import { groupBy } from '../../base/groups'
import type { InCompany } from '../../base/lists'
import { DOWNTIME } from '../../production/materials/running'
import { type DailyOutput, outputSince, WHOLE_ORDER } from '../../production/output'
import { ROUTINGS } from '../../production/structure/records'
import { since } from './period'

/** For each operation, on each day on which it has running hours. */
const PLANNED_HOURS = 8
const HOUR = 3_600_000

/** Something that was done at an operation on a day. Work that names no hours counts for output and quality only. */
export interface Work {
  date: string
  op: string
  machine: string
  demo: boolean
  output: number
  good: number
  planned: number
  run: number
  /** Of the hours at steps with a cycle time: how many they were, and how many their output should have taken. */
  timed: number
  ideal: number
}

export const NO_WORK = { machine: '', output: 0, good: 0, planned: 0, run: 0, timed: 0, ideal: 0 }

export async function reportedWork(reading: InCompany, from: string): Promise<Work[]> {
  const shifts = await workOfShifts(reading, from)
  const ofShifts = new Map(shifts.map((work) => [work.date + work.op, work]))
  const others = (await outputSince(reading, from)).map((made) =>
    workBeside(ofShifts.get(made.day + made.op), made),
  )
  return [...shifts, ...(await workOfReports(reading, from)), ...others.filter(({ output }) => output)]
}

/** What a day's other reports add to its shifts at that operation. Paid pieces that the shifts name too count once. */
function workBeside(shifts: Work | undefined, made: DailyOutput): Work {
  const { day: date, op, machine, demo, bad, hours: run } = made
  const good = made.forPay ? Math.max(0, exact(made.good - (shifts?.output ?? 0))) : made.good
  const planned = run && !shifts ? PLANNED_HOURS : 0
  return { ...NO_WORK, date, op, machine, demo, output: good + bad, good, planned, run }
}

/** One for each operation and day with a closed shift that made something. */
async function workOfShifts(reading: InCompany, from: string): Promise<Work[]> {
  const rows = await reading.sql<{ data: string }>`
    select data from shifts where company = ${reading.session.company} and day >= ${from} and is_open = 0 and out_qty > 0`
  const routings = new Map((await ROUTINGS.all(reading)).map(({ code, steps }) => [code, steps]))
  const shifts = rows.map(({ data }) => {
    const {
      code,
      rt,
      step: op,
      in: begun,
      hours = 0,
      outQty: good = 0,
      bad = 0,
      demo,
    }: Shift = JSON.parse(data)
    const step = routings.get(rt)?.find(({ name }) => name === op)
    const perHour = step?.speed || (step?.stdH ? 10_000 / step.stdH : 0)
    const ideal = perHour && hours ? (good + bad) / perHour : 0
    const start = instantOf(begun) / HOUR
    return { date: begun.slice(0, 10), code, op, demo: Boolean(demo), start, hours, good, bad, ideal }
  })
  // A line's step is labelled "2.裁切".
  const stops = groupBy(
    await since(DOWNTIME, reading, from),
    ({ date, step }) => date + step.replace(/^\d+\./, ''),
  )

  return [...groupBy(shifts, ({ date, op }) => date + op)].map(([key, ofDay]) => {
    const { date, op, demo } = ofDay[0]!
    const manned = mannedHours(ofDay)
    const run = Math.max(0, manned - sum(stops.get(key) ?? [], ({ min }) => min / 60))
    return {
      ...NO_WORK,
      date,
      op,
      demo,
      output: sum(ofDay, ({ good, bad }) => good + bad),
      good: sum(ofDay, ({ good }) => good),
      planned: PLANNED_HOURS,
      run,
      timed: run && (mannedHours(ofDay.filter(({ ideal }) => ideal)) * run) / manned,
      ideal: run && sum(ofDay, ({ ideal }) => ideal),
    }
  })
}

/** A step runs for an hour whether one worker stands at it or three, so shifts that overlap there count once. */
function mannedHours(shifts: { code: string; start: number; hours: number }[]) {
  const countedUntil = new Map<string, number>()
  let manned = 0
  for (const { code, start, hours } of shifts.toSorted((a, b) => a.start - b.start)) {
    const from = Math.max(start, countedUntil.get(code) ?? 0)
    const until = Math.max(from, start + hours)
    manned += until - from
    countedUntil.set(code, until)
  }
  return manned
}

/** Workers' reports on work orders, once they are confirmed. */
async function workOfReports({ sql, session }: InCompany, from: string): Promise<Work[]> {
  const rows = await sql<Pick<Work, 'date' | 'op' | 'machine' | 'output' | 'good'> & { demo: number }>`
    select wd as date, op_name as op, machine, max(demo) as demo, sum(good_qty + bad_qty) as output, sum(good_qty) as good
    from prod_reports where company = ${session.company} and wd >= ${from} and status = '已确认'
    group by wd, op_name, machine order by wd, op_name, machine`
  return rows.map((row) => ({ ...NO_WORK, ...row, op: row.op || WHOLE_ORDER, demo: row.demo > 0 }))
}
