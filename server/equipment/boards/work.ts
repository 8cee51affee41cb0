/** What production has made and the hours that it ran, in the form in which the OEE board adds them up. */
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import { stepOfCode } from '../../../api/production/floor/step-codes'
import { idealHours, stepUnit } from '../../../api/production/structure/routing-rules'
import { minuteOfDay } from '../../../api/production/materials/running/rules'
import { HOUR, instantOf } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { DOWNTIME } from '../../production/materials/running/running'
import { dayOf, reportedShifts, shiftsOver } from '../../production/floor/shifts'
import { countedHours, madeSince } from '../../production/work-done/daily-output'
import { ROUTINGS } from '../../production/structure/records'
import { since } from './period'

/** For each operation, on each day on which it has running hours. Where people work longer, their hours were planned. */
const plannedFor = (hours: number) => Math.max(8, hours)

/** Something that was done at an operation on a day: either pieces or hours. */
export interface Work {
  date: string
  op: string
  machine: string
  /** In which the output counts, and in how many reports it was told. */
  unit: string
  reports: number
  output: number
  good: number
  planned: number
  /** The hours for which people were there, and those in which it ran. */
  manned: number
  run: number
  /** Of the hours at steps with a cycle time: how many they were, and how many their output should have taken. */
  timed: number
  ideal: number
}

/** What isn't named is none. All fields are written out, as a copy of an empty one takes many times as long. */
export function workOf({
  date,
  op,
  machine = '',
  unit = '',
  reports = 0,
  output = 0,
  good = 0,
  planned = 0,
  manned = 0,
  run = 0,
  timed = 0,
  ideal = 0,
}: Partial<Work> & Pick<Work, 'date' | 'op'>): Work {
  return { date, op, machine, unit, reports, output, good, planned, manned, run, timed, ideal }
}

export async function reportedWork(reading: InCompany, from: string): Promise<Work[]> {
  const pieces = (await madeSince(reading, from)).map(
    ({ day: date, op, machine, unit, reports, good, bad }) =>
      workOf({ date, op, machine, unit, reports, output: good + bad, good }),
  )
  const shifts = await hoursOfShifts(reading, from)
  const mannedAt = new Map(shifts.map((shift) => [shift.date + shift.op, shift.manned]))
  const segments = (await countedHours(reading, from)).map(({ day: date, op, hours: run }) => {
    const manned = mannedAt.get(date + op)
    const planned = manned === undefined ? plannedFor(run) : plannedFor(manned + run) - plannedFor(manned)
    return workOf({ date, op, planned, manned: run, run })
  })
  return [...pieces, ...shifts, ...segments]
}

/** One for each operation and day with a closed shift. */
async function hoursOfShifts(reading: InCompany, from: string): Promise<Work[]> {
  const routings = new Map((await ROUTINGS.all(reading)).map((routing) => [routing.code, routing]))
  const shifts = (await reportedShifts(reading, from)).map((shift) => {
    const { code, step: op, in: begun, hours = 0, outQty: good = 0, bad = 0, unit } = shift
    // An older shift doesn't say how long its step should have taken then.
    const at = stepOfCode(code, (rt) => routings.get(rt))
    const now = at && hours ? idealHours(at.step, good + bad, unit || stepUnit(at.routing, at.step)) : 0
    const { ideal = now } = shift
    const start = instantOf(begun) / HOUR
    return { date: dayOf(shift), code, op, start, hours, ideal }
  })
  const stops = groupBy(await since(DOWNTIME, reading, from), (stop) => {
    // A line's step is labelled "2.裁切".
    const op = stop.step.replace(/^\d+\./, '')
    // A night shift counts on the day on which it began, with what stopped it after midnight.
    const at = instantOf(stop.date) / HOUR + minuteOfDay(stop.from) / 60
    const stopped = shifts.find(
      (shift) => shift.op === op && shift.start <= at && at < shift.start + shift.hours,
    )
    return (stopped?.date ?? stop.date) + op
  })

  return [...groupBy(shifts, ({ date, op }) => date + op)].map(([key, ofDay]) => {
    const { date, op } = ofDay[0]!
    const manned = mannedHours(ofDay)
    const run = Math.max(0, manned - sum(stops.get(key) ?? [], ({ min }) => min / 60))
    return workOf({
      date,
      op,
      manned,
      planned: plannedFor(manned),
      run,
      timed: run && (mannedHours(ofDay.filter(({ ideal }) => ideal)) * run) / manned,
      ideal: run && sum(ofDay, ({ ideal }) => ideal),
    })
  })
}

/** The hours for which steps were manned since that day. */
export async function mannedSince(reading: InCompany, from: string) {
  const shifts = (await shiftsOver(reading, from)).map(({ code, in: begun, hours = 0 }) => {
    return { code, start: instantOf(begun) / HOUR, hours }
  })
  return mannedHours(shifts)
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
