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
import { type Subject, tellSubject } from '../../base/corrections'
import { dayOf, type Entry } from '../../base/same-event'
import { dayOfShift, lastDayOver } from '../floor/shifts'
import { workerId } from '../floor/workers'
import type { AtStep } from '../orders/at-step'
import type { Progress } from '../orders/recount'
import {
  addToDay,
  type DayEntry,
  type Named,
  namedAt,
  NO_PIECES,
  type Pieces,
  WHOLE_ORDER,
} from './daily-output'
import { type Entered, isLast, productOf, stepKey, type Target } from './target'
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
export async function unreportedOf(reading: InCompany, at: AtStepOnDay, more = 0) {
  const { reported, atShiftEnd } = await namedBy(reading, at)
  const each = piecesIn(at.unit)
  return round(Math.max(0, atShiftEnd + more * each - reported) / each, 6) || undefined
}

/** Whether the worker has named all of the day's pieces at the end of earlier shifts, so that the next may add none. */
export async function isAllNamed(reading: InCompany, at: AtStepOnDay) {
  const { reported, atShiftEnd } = await namedBy(reading, at)
  return atShiftEnd > 0 && atShiftEnd >= reported
}

type AtStepOnDay = Pick<DayEntry, 'day' | 'step' | 'unit' | 'worker'>

async function namedBy(reading: InCompany, { unit, worker, ...at }: AtStepOnDay) {
  const { reported, atShiftEnd } = ownOf(await namedAt(reading, { ...at, unit: measureOf(unit) }), worker)
  return { reported: reported.good, atShiftEnd: atShiftEnd.good }
}

/** What a report has in common with the one that is entered in its place: its worker, or at most as many pieces of the step. */
export function subjectOfWork(work: { worker?: string; order?: string; step: string; qty: number }): Subject {
  const { worker, order = '—', step, qty } = work
  return { names: [`work of ${worker || order}`], parts: { [`${step} for ${order}`]: qty } }
}

/**
 * The one day on which a report counts: the one that it names, or else that of its worker's shift. Until the next shift begins at the
 * step, it is of the last one, if nobody has reported on that yet, or it has named as many more pieces.
 */
export async function dayOfReport(
  reading: InCompany & { entry?: Entry },
  { key: step, name, wo }: Target,
  entered: Entered,
) {
  const { by, filedBy, day, qty, unit, record, dispatch } = entered
  if (day) return day
  const order = record?.no ?? wo ?? dispatch?.no
  tellSubject(reading, subjectOfWork({ worker: by?.id, order, step: name || WHOLE_ORDER, qty }))
  const today = by?.left ?? (await dayOfShift(reading, by?.id ?? workerId(filedBy)))
  const worker = by?.id ?? ''
  const last = await lastDayOver(reading, step, worker)
  if (!last || last >= today) return dayOf(reading, today)
  const named = await namedAt(reading, { day: last, step, unit: measureOf(unit) })
  // Whoever names no worker speaks of everybody's pieces, and so has who named none before.
  const theirs = named.filter((row) => !worker || !row.worker || row.worker === worker)
  const reported = sum(theirs, (row) => row.reported.good)
  const atShiftEnd = sum(theirs, (row) => row.atShiftEnd.good)
  const isOver = reported && exact(reported + qty * piecesIn(unit)) > atShiftEnd
  return dayOf(reading, isOver ? today : last)
}

/** What a report, or the end of a shift, counts in its own unit; below 0 where it is taken back. */
interface Counting extends Progress {
  bad: number
  unit: string
  /** How much of the product one of that unit is. */
  product: Amount
}

/** Counts it in the sums of its day. Answers how many pieces have left production by it that weren't known there yet, in its own unit. */
export async function countInDay(
  change: InCompany,
  day: string,
  { newAtStep, finished, bad, unit: counted, product }: Counting,
  row: Pick<DayEntry, 'step' | 'op' | 'machine' | 'worker' | 'reports' | 'hours' | 'kwh'>,
  as: 'reported' | 'atShiftEnd' = 'reported',
) {
  const [each, unit] = [piecesIn(counted), measureOf(counted)]
  const named = { good: exact(newAtStep * each), bad: exact(bad * each) }
  const known = await namedAt(change, { day, step: row.step, unit })
  const own = ownOf(known, row.worker)
  const all = { good: exact(own[as].good + named.good), bad: exact(own[as].bad + named.bad) }
  const now = [...known.filter((other) => other !== own), { ...own, [as]: all }]
  const newOf = (of: keyof Pieces) => exact(knownIn(now, of) - knownIn(known, of))
  const fresh = { good: newOf('good'), bad: newOf('bad') }
  const good = exact(fresh.good / each)
  // Of what has left production, so much wasn't known here, and so much was never at the step: where nobody reported on the
  // last operation, the order ends with its plan.
  const sign = newAtStep < 0 || finished < 0 ? -1 : 1
  const left = sign * (Math.min(sign * good, sign * finished) + Math.max(0, sign * (finished - newAtStep)))
  const products = { qty: round(left * product.qty, 6), unit: product.unit }
  await addToDay(change, { ...row, day, unit, [as]: named, ...fresh, finished: products })
  return round(left, 6)
}

/** Corrects what a report counts on its day. What a shift has named there as well stays known. */
export function correctInDay(
  change: InCompany,
  { date, step: op, unit }: Pick<ProcessLog, 'date' | 'step' | 'unit'>,
  { step, machine, worker, product }: WorkMoves,
  { newAtStep, finished, bad = 0, reports = 0 }: Progress & { bad?: number; reports?: number },
) {
  const counted = { newAtStep, finished, bad, unit, product }
  return countInDay(change, date, counted, { step, op, machine, worker, reports })
}

const ownOf = (named: readonly Named[], worker: string): Named =>
  named.find((row) => row.worker === worker) ?? { worker, reported: NO_PIECES, atShiftEnd: NO_PIECES }

/**
 * How many pieces are known at a step: those that workers have reported, and those that only their shifts have named. A report without
 * a worker may speak of the latter, and adds what goes beyond them.
 */
function knownIn(named: readonly Named[], of: keyof Pieces) {
  const workers = named.filter(({ worker }) => worker)
  const onlyNamed = sum(workers, (own) => Math.max(0, own.atShiftEnd[of] - own.reported[of]))
  return sum(workers, (own) => own.reported[of]) + Math.max(onlyNamed, ownOf(named, '').reported[of])
}
