/**
 * The one door for work done: whoever says that pieces were made calls `bookWork`, in its own transaction. It logs them
 * with their wage, and moves the work order, the dispatches, the picked material and the day's sums by them.
 */
import type { Stored } from '../../api/lists'
import { round, sum } from '../../api/money'
import { neededOf } from '../../api/production/floor/needs'
import { isRunning, lastOf, sharesOf } from '../../api/production/orders/rules'
import type { Consumed, Counted, Known, ProcessLog } from '../../api/production/structure/process-logs'
import {
  goodOutput,
  operationsAt,
  stepUnit,
  batchAt,
  inStepUnit,
  inOrderUnit,
} from '../../api/production/structure/routing-rules'
import type { StepInput } from '../../api/production/structure/routings'
import type { ChainWorkOrder } from '../../api/sales/orders/chain'
import { timeText } from '../../api/times'
import { type Amount, asTyped, inUnit, isSameUnit, measureOf, piecesIn } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import { refuse } from '../base/refusal'
import type { Entry } from '../base/twins'
import { askIfCorrected } from '../warehouse/corrected'
import type { Booker } from '../warehouse/stock'
import { takePicked, type Use, useAtLine } from './floor/picked'
import { countOnDispatches } from './floor/progress'
import { type AtStep, isLoggedAt, NOBODY, piecesOf } from './orders/at-step'
import { payOn } from './orders/chained'
import { tellNext } from './orders/next-operation'
import { countReport, payOnOrder } from './orders/progress'
import { countInPlace } from './orders/recount'
import { WHOLE_ORDER } from './output'
import { moveOthers } from './recounted-days'
import { countedElsewhere, countedUnpaid, newAtStep, reportedBefore } from './same-work'
import { countInDay, dayOfReport } from './shift-pieces'
import { keepLog, PROCESS_LOGS } from './structure/process-logs'
import { type Pay, payFor } from './wages'
import { keepWorkMoves } from './work-moves'
import { isLast, type Named, productOf, type Target, targetOf } from './work-target'

export interface Work extends Named {
  qty: number
  bad?: number
  /** In which it counts: without it, in the step's unit. */
  unit?: string
  /** Only so many of the pieces are paid, beside those that a report without a worker had counted. */
  room?: number
  /** The hours really worked. Without them, time pay goes by the step's standard hours. */
  hours?: number
  machine?: string
  /** What it takes off the line-side store. Without it, what was picked for its work order. */
  inputs?: StepInput[]
  /** The material that its worker has named. The caller draws what `BookedWork` tells of it. */
  named?: StepInput[]
  /** When it was reported and by whom, where that wasn't now and by the caller. */
  day?: string
  filedBy?: number
  /** The id of a worker's report that a manager has confirmed. */
  report?: number
  /** What it was promised when it was reported. Without it, it earns by today's prices. */
  pay?: Pay
  /** The mistyped report in whose place it is entered. */
  corrects?: Stored<'procLogs'>
}

/** What tells the correction of a report from other work. */
export const enteredWork = (work: { step: string; wo: string; worker?: string; qty: number }) => {
  const { step: goods, wo: record, ...own } = work
  return { as: 'work', goods, record, ...own }
}

export interface BookedWork {
  log: ProcessLog
  /** The number of the work order that has taken the pieces, or an empty text. */
  wo: string
  /** What it has used, and how much of that had been picked for its work order. */
  uses: Use[]
  /** What has left the line-side store. */
  consumed: Consumed[]
  /** What is left to be drawn of the material that its worker has named. */
  named: StepInput[]
  /** The number of the first dispatch on which it has counted. */
  dispatch?: string
  /** These pieces were reported before, as `log` tells, and nothing was booked again. */
  isSame?: true
}

type Order = Stored<'workOrders'>

export async function bookWork(change: Booker & { entry?: Entry }, given: Work): Promise<BookedWork> {
  const { by, dispatch, record, named = [], filedBy = change.session.user } = given
  const target = await targetOf(change, given)
  const { order, op, at, name, key, wo = '' } = target
  const { unit, bad, ...told } = countedAt(at, given, order)
  const isForAny = by && !dispatch && !given.op && !given.corrects
  const other = isForAny && (await countedElsewhere(change, target, { ...told, unit }))
  if (other) return bookWork(change, { ...given, wo: other })
  // Work that names its day stays there.
  if (!given.day)
    await askIfCorrected(change, [enteredWork({ step: key, wo, worker: by?.id, qty: told.qty })])
  const entered = { ...given, day: given.day ?? change.entry?.day }
  const pieces = (told.qty + bad) * piecesIn(unit)
  const filed = { filedBy, filed: entered.day, unit: measureOf(unit), pieces }
  const reportDay = await dayOfReport(change, { step: key, worker: by?.id, ...filed })
  const { day } = reportDay
  const goesOn = dispatch?.of === 'step' || entered.report !== undefined
  const same = await reportedBefore(change, target, {
    ...told,
    by,
    unit,
    filedBy,
    dispatch,
    goesOn,
    inputs: named,
  })
  const part = same ? Math.max(0, 1 - same.qty / told.qty) : 1
  // What only this worker has used is drawn, though the pieces count no more.
  const undrawn = same?.named ?? named
  if (!part && !undrawn.length) return { log: same!.log, wo, uses: [], consumed: [], named: [], isSame: true }
  const work = part < 1 ? partOf(entered, part) : entered
  const entering = countedAt(at, work, order).qty
  const known = by && (await countedUnpaid(change, target, { qty: entering, unit, corrects: work.corrects }))
  const room =
    entered.room === undefined ? Infinity : countedAt(at, { ...entered, qty: entered.room }, order).qty
  const qty = Math.min(entering, round(room + (known?.qty ?? 0), 6))
  if (entering && !qty) refuse('前道工序做好的都已报过，没有可报的数量')

  // Before the pieces are counted: once they finish the work order, nothing is left beside the line.
  const { uses, used } = await takePicked(
    change,
    wo,
    work.inputs ?? needsAt(at, { ...work, qty }),
    work.corrects?.at,
  )
  const atLine = work.inputs
    ? uses
    : uses.map(({ input, picked }) => ({ input: { ...input, qty: picked }, picked }))
  const { consumed, line } = await useAtLine(change, wo, { step: name, day }, atLine)

  const pay = by
    ? (work.pay ?? (await payFor(change, { at, op, name, unit, qty, hours: work.hours, day })))
    : UNPAID
  const hours = by ? hoursOf(pay, work.hours) : 0
  const counting = { day, unit, qty, bad, wage: pay.wage, hours, known, corrects: work.corrects }
  const taken = await countOn(change, target, counting, record)
  // Whoever corrects a report compares the order with what it was before that.
  if (order && !work.corrects) await tellNext(change, order)
  // A step may count in sheets what leaves production as books.
  const { product = { qty: piecesIn(unit), unit: measureOf(unit) } } = taken
  const row = { step: key, machine: work.machine ?? op?.machine ?? '', worker: by?.id ?? '' }
  const { good, finished } = await countInDay(
    change,
    reportDay,
    { ...taken, bad, unit, product },
    { ...row, op: name || WHOLE_ORDER, hours: record?.hours, kwh: record?.kwh },
  )

  const rt = at?.routing.code ?? order?.rt ?? (name || WHOLE_ORDER)
  const stepId = at?.step.id ?? 0
  const whose = { by: by?.name || NOBODY, worker: by?.id || undefined }
  const until = work.corrects?.at
  const on = by ? await countOnDispatches(change, { rt, stepId, qty, wo, until, ...whose }, dispatch?.of) : {}
  const [first] = Object.keys(on)
  const log = await keepLog(
    change,
    {
      rt,
      wo: dispatch?.no ?? record?.no ?? (wo || '—'),
      order: dispatch && (wo || undefined),
      stepId,
      seq: at?.step.seq ?? op?.seq ?? 1,
      step: name || WHOLE_ORDER,
      ...pay,
      qty,
      unit,
      out: at && goodOutput(at.step, qty),
      bad,
      good,
      finished,
      apart: taken.apart,
      known: taken.known,
      date: day,
      ...whose,
      filedBy,
      report: work.report,
      used: Object.keys(used).length ? used : undefined,
      dispatch: dispatch?.no ?? first,
      at: work.corrects?.at ?? timeText(),
      road: change.entry?.road ?? work.corrects?.road,
      counted: taken.counted,
      told: work.corrects?.told,
      within: same?.within ?? work.corrects?.within,
    },
    work.corrects?.no,
  )
  // What another record has counted is taken back there.
  if (!record)
    await keepWorkMoves(change, log.no, {
      ...row,
      op: op?.id ?? 0,
      isRunning: op && isRunning(op),
      pieces: taken.moved,
      finished: taken.finished,
      product,
      hours,
      dispatches: dispatch ? { ...on, [dispatch.no]: qty } : on,
      line,
      inputs: work.inputs,
      worked: work.hours || undefined,
    })
  return { log, wo, uses, consumed, named: undrawn, dispatch: first }
}

/** So much of the material. */
export const scaled = (inputs: readonly StepInput[], part: number) =>
  inputs.map((input) => ({ ...input, qty: round(input.qty * part, 6) })).filter(({ qty }) => qty)

/** The same work, but only so much of it. */
function partOf({ inputs, pay, ...work }: Work, part: number): Work {
  const qty = round(work.qty * part, 6)
  return {
    ...work,
    qty,
    hours: work.hours && round(work.hours * part),
    inputs: inputs && scaled(inputs, part),
    pay: pay && { ...pay, wage: pay.mode === '计件' ? round(qty * pay.rate) : round(pay.wage * part) },
  }
}

/** What tells the correction of this work from other work. */
export async function eventOf(reading: InCompany, work: Work) {
  const { order, at, key, wo = '' } = await targetOf(reading, work)
  return enteredWork({ step: key, wo, worker: work.by?.id, qty: countedAt(at, work, order).qty })
}

/** What this work earns by the prices of its day. */
export async function payOfDay(reading: InCompany, work: Work) {
  const { order, op, at, name } = await targetOf(reading, work)
  const { hours, day } = work
  return payFor(reading, { at, op, name, ...countedAt(at, work, order), hours, day })
}

/** The hours that were reported, or else those that time pay stands for. */
const hoursOf = ({ mode, rate, wage }: Pay, hours?: number) =>
  hours || (mode === '计时' && rate ? round(wage / rate) : 0)

const UNPAID = { mode: '计件' as const, rate: 0, wage: 0 }

/** The log adds up what was reported at a step, so it counts in the step's unit, whatever the work order counts in. */
function countedAt(at: AtStep | undefined, { qty, bad = 0, unit: typed }: Work, order?: Order) {
  const own = at && stepUnit(at.routing, at.step)
  const given = typed ?? own ?? order?.unit ?? '件'
  const [good, spoilt] =
    at && typed !== undefined ? [qty, bad].map((pieces) => inStepUnit(at, pieces, given)) : []
  if (own === undefined || good === undefined || spoilt === undefined) return { unit: given, qty, bad }
  return { unit: own, qty: good, bad: spoilt }
}

interface Reported {
  day: string
  unit: string
  qty: number
  bad: number
  wage: number
  hours: number
  /** How many of these pieces have moved the work order before, and by which report. */
  known?: { report: ProcessLog; qty: number }
  /** The mistyped report in whose place it counts. */
  corrects?: Stored<'procLogs'>
}

interface Taken {
  /** How many of the pieces the work order hadn't heard of, and how many it has finished, both in the report's unit. */
  moved: number
  finished: number
  /** How much of the product one of that unit stands for, where the unit itself says something else. */
  product?: Amount
  /** These pieces can't be converted to the unit of the work order, so they have moved nothing there. */
  apart?: true
  counted?: Counted
  known?: Known
}

/** Counts on what the work belongs to. */
async function countOn(
  change: Booker,
  target: Target,
  report: Reported,
  record: Work['record'],
): Promise<Taken> {
  const { order, chained, at, name } = target
  if (order) return countOnOrder(change, order, target, report)
  if (chained) await payOn(change, chained, name, report.wage, report.hours)
  if (record) {
    const { finished, op } = record
    return { moved: report.qty, finished, counted: op ? { op, good: finished, bad: 0 } : undefined }
  }
  if (!at || !isLast(at)) return { moved: report.qty, finished: 0 }
  const lacking = chained ? await unmadeOf(change, chained, at, report.unit) : Infinity
  return { moved: report.qty, finished: Math.min(report.qty, lacking), product: productOf(at) }
}

/** What the order still lacks. A piece that is made good after its inspection was counted when it was made. */
async function unmadeOf(
  reading: InCompany,
  { wo_no, qty, unit }: ChainWorkOrder,
  at: AtStep,
  counted: string,
) {
  const logs = await PROCESS_LOGS.all(reading, { of: wo_no })
  const made = piecesOf(
    logs.map((log) => ({ ...log, qty: log.finished })),
    counted,
    at,
  )
  return Math.max(0, round((inStepUnit(at, qty, unit) ?? Infinity) - made, 6))
}

/** Never counts above the order's plan. */
export async function countOnOrder(
  change: Booker,
  order: Order,
  { at, op, isGone, name }: Pick<Target, 'at' | 'op' | 'isGone' | 'name'>,
  { day, unit, qty, bad, wage, hours, known: heard, corrects }: Reported,
): Promise<Taken> {
  const { inOrder, inReport } = waysBetween(order, { at, op }, unit)
  const fresh = round(qty - (heard?.qty ?? 0), 6)
  const [good, spoilt, whole] = [inOrder(fresh), inOrder(bad), inReport(order.qty)]
  const isConverted = good !== undefined && spoilt !== undefined && whole !== undefined
  const logs = name ? await PROCESS_LOGS.all(change, { of: order.no }) : []
  const isAtEnd = op ? lastOf(order).includes(op) : !isGone && (!at || isLast(at))
  // Where the order has no operation for this step, only its last step moves the order.
  const isCounted = isConverted && (!heard || fresh) && (op || isAtEnd)
  const isAtStep = heard && (isAtEnd || heard.report.step !== WHOLE_ORDER)
  const known = heard && { onOrder: heard.qty, atStep: isAtStep ? heard.qty : 0 }
  const late = (corrects ? corrects.counted?.late : order.inDone) || undefined
  const counted = isCounted ? { op: op?.id ?? 0, good, bad: spoilt, late } : undefined
  const product = whole && { qty: (piecesIn(order.unit) * order.qty) / whole, unit: measureOf(order.unit) }
  if (corrects && counted && product) {
    await payOnOrder(change, order.no, { op: counted.op, wage, hours })
    const { own, others } = await countInPlace(change, { ...corrects, qty, bad, counted, known })
    await moveOthers(change, others)
    const unheard = (known?.onOrder ?? 0) - (known?.atStep ?? 0)
    return { ...own, moved: own.moved + unheard, product, counted, known }
  }
  const report = { wo_no: order.no, op_id: op?.id ?? 0, wd: day, wage, hours }
  const done = isCounted ? await countReport(change, { ...report, good_qty: good, bad_qty: spoilt }) : 0
  if (!isCounted) await payOnOrder(change, order.no, { op: op?.id ?? 0, wage, hours })
  if (!isConverted) return { moved: qty, finished: 0, apart: true }
  const finished = inReport(done ?? 0)!
  if (!name) return { moved: finished, finished, product, counted }
  // A report on the whole order counts for its last operation as well.
  const logged = logs.filter(
    (log) => isLoggedAt(log, { id: at?.step.id, name }) || (isAtEnd && log.step === WHOLE_ORDER),
  )
  const here = at ? operationsAt(order.ops, at.routing, at.step) : op ? sharesOf(order, op) : []
  const plan = inReport(sum(here, (each) => each.qty) || order.qty)!
  const moved = Math.min(qty - (known?.atStep ?? 0), round(plan - piecesOf(newAtStep(logged), unit, at), 6))
  return { moved: Math.max(0, moved), finished, product, counted, known }
}

/**
 * Converts a report's pieces to the unit in which an operation of the order is planned, and the order's to the
 * report's.
 */
function waysBetween(order: Order, { at, op }: Pick<Target, 'at' | 'op'>, unit: string) {
  // An operation with a larger plan than the order is planned in sheets, as the step counts them.
  const isOwnPlan = at && op && op.qty > order.qty && !isSameUnit(unit, order.unit)
  if (isOwnPlan) return { inOrder: asTyped, inReport: asTyped }
  return {
    inOrder: (pieces: number) =>
      at ? inOrderUnit(at, pieces, unit, order.unit) : inUnit(pieces, unit, order.unit),
    inReport: (pieces: number) =>
      at ? inStepUnit(at, pieces, order.unit) : inUnit(pieces, order.unit, unit),
  }
}

/** What a step's routing says that this much work has used. */
function needsAt(at: AtStep | undefined, work: Pick<Work, 'qty' | 'hours'>) {
  const needs = at?.step.ins.map((input) => ({ ...input, qty: neededOf(input, batchAt(at), work) ?? 0 }))
  return needs?.filter(({ qty }) => qty) ?? []
}
