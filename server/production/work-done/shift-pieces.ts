/**
 * The same pieces are often entered twice: in reports, and as a sum at the end of a shift. Here they count once, on the day on
 * which the shift began: who has reported 30 and 40, and names 80 at the end, has made 80. So has a crew whose leader reports
 * 80 without a worker, and whose shifts name 50 and 30.
 */
import { exact, round, sum } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { stepUnit } from '../../../api/production/structure/routing-rules'
import { type Amount, measureOf, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { dayOf, type Entry } from '../../base/twins'
import { dayOfShift, hasWorkedOn } from '../floor/shifts'
import { workerId } from '../floor/workers'
import type { AtStep } from '../orders/at-step'
import type { Progress } from '../orders/recount'
import {
  addToDay,
  type DayEntry,
  type KnownDay,
  type KnownPieces,
  lastDaysAt,
  type Pieces,
  WHOLE_ORDER,
} from './daily-output'
import { type Entered, isLast, productOf, stepKey } from './target'
import type { WorkMoves } from './work-moves'

interface ShiftOutput {
  at: AtStep
  /** The step's name at the check-in, under which the shift's hours count too. */
  op: string
  /** The day on which it began. */
  day: string
  worker: string
  qty: number
  bad: number
  /** 0 where it only corrects one. */
  reports?: number
}

/**
 * Enters the pieces that a worker names at the end of a shift. Nobody is paid for them, and only those count that no
 * report of that day has named.
 */
export function bookShift(change: InCompany, { at, op, day, worker, qty, bad, reports }: ShiftOutput) {
  const finished = isLast(at) ? qty : 0
  const made = { newAtStep: qty, finished, bad, unit: stepUnit(at.routing, at.step), product: productOf(at) }
  return countInDay(change, day, made, { step: stepKey(at), op, machine: '', worker, reports }, 'atShiftEnd')
}

/**
 * How many of the pieces that a worker has named at the end of the day's shifts, and is about to name, no report pays, in that
 * unit.
 */
export async function unreportedOf(
  reading: InCompany,
  { unit, ...at }: Pick<DayEntry, 'day' | 'step' | 'unit' | 'worker'>,
  more = 0,
) {
  const [known] = await lastDaysAt(reading, { ...at, unit: measureOf(unit) })
  const atShiftEnd = known!.good.atShiftEnd + more * piecesIn(unit)
  return round(ownUnreported({ ...known!.good, atShiftEnd }) / piecesIn(unit), 6) || undefined
}

/** Whether the worker has named all of the day's pieces at the end of earlier shifts, so that the next may add none. */
export async function isAllNamed(reading: InCompany, { unit, ...at }: Parameters<typeof unreportedOf>[1]) {
  const [known] = await lastDaysAt(reading, { ...at, unit: measureOf(unit) })
  const { atShiftEnd, reported } = known!.good
  return atShiftEnd > 0 && atShiftEnd >= reported
}

/** The day to which reported pieces belong. Without a worker, nobody knows whose they were. */
export async function dayOfReport(
  reading: InCompany & { entry?: Entry },
  step: string,
  { by, filedBy, day: filed, unit, ...report }: Entered,
) {
  // Work that names its day stays there.
  const day = filed ?? dayOf(reading, by?.left ?? (await dayOfShift(reading, by?.id ?? workerId(filedBy))))
  if (!by?.id) return day
  // Where most of the pieces were named at the end of one of the worker's last shifts, and no report has told of them,
  // they are those. Several days may be entered at once, so the report goes to the one that it fits best.
  const pieces = (report.qty + report.bad) * piecesIn(unit)
  const [, ...before] = await lastDaysAt(reading, { day, step, unit: measureOf(unit), worker: by.id })
  const [best] = before
    .map(({ day, good, bad }) => {
      return { day, named: sum([good, bad], (of) => Math.min(ownUnreported(of), namedAlone(of))) }
    })
    .filter(({ named }) => named * 2 > pieces)
    .toSorted((a, b) => Math.abs(a.named - pieces) - Math.abs(b.named - pieces))
  // Only what workers report themselves since they checked in is surely new.
  const isNew = best && by.id === workerId(filedBy) && (await hasWorkedOn(reading, day, by.id))
  return best && !isNew ? best.day : day
}

/** What a report, or the end of a shift, counts in its own unit; below 0 where it is taken back. */
interface Counting extends Progress {
  bad: number
  unit: string
  /** How much of the product one of that unit is. */
  product: Amount
}

/**
 * Counts it in the sums of its day. Answers how many of its pieces weren't known there yet, and how many of these have left
 * production, in its own unit.
 */
export async function countInDay(
  change: InCompany,
  day: string,
  { newAtStep, finished, bad, unit: counted, product }: Counting,
  row: Pick<DayEntry, 'step' | 'op' | 'machine' | 'worker' | 'reports' | 'hours' | 'kwh'>,
  as: 'reported' | 'atShiftEnd' = 'reported',
) {
  const [each, unit] = [piecesIn(counted), measureOf(counted)]
  const { step, worker } = row
  const [known, ...before] = await lastDaysAt(change, { day, step, unit, worker })
  const entered = { good: exact(newAtStep * each), bad: exact(bad * each) }
  // A report that names no worker may contain pieces that were named there at the end of an earlier shift.
  const named = worker ? entered : await setAgainstShifts(change, before, { step, unit }, entered)
  const fresh = newlyKnown(known!, worker ? as : 'ofCrew', named)
  const good = exact(fresh.good / each)
  // Of what has left production, so much wasn't known here, and so much was never at the step: where nobody reported on the
  // last operation, the order ends with its plan.
  const sign = newAtStep < 0 || finished < 0 ? -1 : 1
  const left = sign * (Math.min(sign * good, sign * finished) + Math.max(0, sign * (finished - newAtStep)))
  const products = { qty: round(left * product.qty, 6), unit: product.unit }
  await addToDay(change, { ...row, day, unit, [as]: named, ...fresh, finished: products })
  return { good, finished: round(left, 6) }
}

/** Corrects what a report counts on its day, and answers by how much. What a shift has named there as well stays known. */
export async function correctInDay(
  change: InCompany,
  { date, step: op, unit }: ProcessLog,
  { step, machine, worker, product }: WorkMoves,
  { newAtStep, finished, bad = 0, reports = 0 }: Progress & { bad?: number; reports?: number },
) {
  const counted = { newAtStep, finished, bad, unit, product }
  return (await countInDay(change, date, counted, { step, op, machine, worker, reports })).good
}

/**
 * Sets a report against the days before, as far as pieces were named there at the end of a shift and no report has named them
 * yet. Answers what is left of it.
 */
async function setAgainstShifts(
  change: InCompany,
  before: readonly KnownDay[],
  at: Pick<DayEntry, 'step' | 'unit'>,
  entered: Pieces,
) {
  let rest = entered
  for (const { day, ...known } of before) {
    // What a report takes back, below 0, stays on its own day.
    const named = (of: keyof Pieces) => Math.max(0, Math.min(rest[of], namedAlone(known[of])))
    const reported = { good: named('good'), bad: named('bad') }
    if (!reported.good && !reported.bad) continue
    const nobodys = { op: WHOLE_ORDER, machine: '', worker: '', good: 0, bad: 0 }
    await addToDay(change, { ...at, ...nobodys, day, reported })
    rest = { good: exact(rest.good - reported.good), bad: exact(rest.bad - reported.bad) }
  }
  return rest
}

const ownUnreported = ({ reported, atShiftEnd }: KnownPieces) => Math.max(0, exact(atShiftEnd - reported))

/** What shifts have named and no report has, also none of a leader for the whole crew. */
const namedAlone = (known: KnownPieces) =>
  Math.max(0, exact(known.ofOthers + ownUnreported(known) - known.ofCrew))

/** How many pieces are known at a step: all that reports have told, and what only shifts have named. */
const knownInAll = (known: KnownPieces) => known.reported + known.ofCrew + namedAlone(known)

/** How many more are known there once a report, or a shift, has named so many. */
function newlyKnown(known: KnownDay, as: keyof KnownPieces, named: Pieces): Pieces {
  const more = (of: keyof Pieces) => {
    const now = { ...known[of], [as]: known[of][as] + named[of] }
    return exact(knownInAll(now) - knownInAll(known[of]))
  }
  return { good: more('good'), bad: more('bad') }
}
