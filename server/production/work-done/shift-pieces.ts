/**
 * The same pieces are often entered twice: in reports, and as a sum at the end of a shift. Here they count once, on the day on
 * which the shift began: who has reported 30 and 40, and names 80 at the end, has made 80. So has a crew whose leader reports
 * 80 without a worker, and whose shifts name 50 and 30.
 */
import { exact, round, sum } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { stepUnit } from '../../../api/production/structure/routing-rules'
import { instantOf } from '../../../api/times'
import { type Amount, measureOf, piecesIn } from '../../../api/warehouse/units'
import { firstIdAt } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { dayOf, type Entry } from '../../base/twins'
import { dayOfShift, hasWorkedOn } from '../floor/shifts'
import { workerId } from '../floor/workers'
import type { AtStep } from '../orders/at-step'
import type { Progress } from '../orders/recount'
import { PROCESS_LOGS } from '../structure/process-logs'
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
import { reportsSince, type WorkMoves, workMovesOf } from './work-moves'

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

/** The day of a report: that on which its worker's shift began, unless it names another one. */
export const dayOfReport = async (
  reading: InCompany & { entry?: Entry },
  { by, filedBy, day }: Pick<Entered, 'by' | 'filedBy' | 'day'>,
) => day ?? dayOf(reading, by?.left ?? (await dayOfShift(reading, by?.id ?? workerId(filedBy))))

/** What a report, or the end of a shift, counts in its own unit; below 0 where it is taken back. */
interface Counting extends Progress {
  bad: number
  unit: string
  /** How much of the product one of that unit is. */
  product: Amount
}

type Row = Pick<DayEntry, 'step' | 'op' | 'machine' | 'worker' | 'reports' | 'hours' | 'kwh'>
type Early = NonNullable<ProcessLog['early']>

/**
 * Counts it in the sums of its day, but for what is `early`. Answers how many of its pieces weren't known there yet, and how many of
 * these have left production, in its own unit.
 */
export async function countInDay(
  change: InCompany,
  day: string,
  { newAtStep, finished, bad, unit: counted, product }: Counting,
  row: Row,
  as: 'reported' | 'atShiftEnd' = 'reported',
  early: Early = [],
) {
  const [each, unit] = [piecesIn(counted), measureOf(counted)]
  const { step, worker } = row
  const [known] = await lastDaysAt(change, { day, step, unit, worker })
  const named = {
    good: exact(newAtStep * each - sum(early, ({ good }) => good)),
    bad: exact(bad * each - sum(early, (other) => other.bad)),
  }
  const own = { step, machine: '', worker, op: worker ? row.op : WHOLE_ORDER, reports: 0 }
  for (const { day, good, bad } of early) {
    const pieces = exact(good / each)
    const part = { newAtStep: pieces, finished: finished && pieces, bad: exact(bad / each) }
    await countInDay(change, day, { ...part, unit: counted, product }, own)
  }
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
  { date, step: op, unit, early = [] }: ProcessLog,
  { step, machine, worker, product }: WorkMoves,
  { newAtStep, finished, bad = 0, reports = 0 }: Progress & { bad?: number; reports?: number },
) {
  const counted = { newAtStep, finished, bad, unit, product }
  const back = reports < 0 ? early.map(({ day, good, bad }) => ({ day, good: -good, bad: -bad })) : []
  const row = { step, op, machine, worker, reports }
  return (await countInDay(change, date, counted, row, 'reported', back)).good
}

/**
 * The pieces of a report that were named at the end of earlier shifts, and that no report has told of yet. They count on the days of those.
 * Only what workers report themselves since they checked in is surely new.
 */
export async function earlyOf(
  reading: InCompany,
  { day, by, filedBy }: Pick<Entered, 'by' | 'filedBy'> & { day: string },
  { newAtStep, bad, unit: counted }: Pick<Counting, 'newAtStep' | 'bad' | 'unit'>,
  { step, worker }: Row,
): Promise<Early> {
  if (by?.id === workerId(filedBy) && (await hasWorkedOn(reading, day, by.id))) return []
  const [each, unit] = [piecesIn(counted), measureOf(counted)]
  const [, ...before] = await lastDaysAt(reading, { day, step, unit, worker })
  const left = { good: newAtStep * each, bad: bad * each }
  return before.flatMap(({ day, ...known }) => {
    const named = (of: keyof Pieces) => {
      const own = worker ? ownUnreported(known[of]) : Infinity
      const part = Math.max(0, Math.min(left[of], own, namedAlone(known[of])))
      left[of] = exact(left[of] - part)
      return part
    }
    const early = { day, good: named('good'), bad: named('bad') }
    return early.good || early.bad ? early : []
  })
}

/**
 * Whoever names a day knows what was made on it. Later reports that were taken for these pieces, as a shift had named them, are
 * others, and count on their own days.
 */
export async function tellApartFrom(
  change: InCompany,
  day: string,
  { step, worker }: Pick<Row, 'step' | 'worker'>,
) {
  const later = await reportsSince(change, { step, worker, id: firstIdAt(instantOf(day)) })
  for (const { no, early, unit } of later.toReversed()) {
    const taken = early?.find((each) => each.day === day)
    if (!taken) continue
    const [known] = await lastDaysAt(change, { day, step, unit: measureOf(unit), worker })
    const { reported, atShiftEnd } = known!.good
    const good = Math.min(taken.good, Math.max(0, exact(reported - atShiftEnd)))
    const [log, moves] = [await PROCESS_LOGS.get(change, no), await workMovesOf(change, no)]
    if (!good || !log || !moves) continue
    const qty = exact(good / piecesIn(unit))
    const pieces = { newAtStep: qty, finished: moves.finished && qty }
    await correctInDay(change, { ...log, date: day }, moves, { newAtStep: -qty, finished: -pieces.finished })
    const more = await correctInDay(change, log, moves, pieces)
    const rest = early!.map((each) => (each === taken ? { ...each, good: exact(each.good - good) } : each))
    const counted = { good: exact(log.good + more), finished: exact(log.finished + (moves.finished && more)) }
    await PROCESS_LOGS.put(change, { ...log, ...counted, early: rest })
    await tellApartFrom(change, log.date, { step, worker })
  }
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
