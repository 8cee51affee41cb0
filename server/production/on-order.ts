/** How reported pieces move the work order, or the other record, that they belong to. */
import type { Stored } from '../../api/lists'
import { round, sum } from '../../api/money'
import { lastOf, sharesOf } from '../../api/production/orders/rules'
import type { Counted, Known, ProcessLog } from '../../api/production/structure/process-logs'
import { inOrderUnit, inStepUnit, operationsAt } from '../../api/production/structure/routing-rules'
import type { ChainWorkOrder } from '../../api/sales/orders/chain'
import { type Amount, asTyped, inUnit, isSameUnit, measureOf, piecesIn } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import type { Booker } from '../warehouse/stock'
import { type AtStep, isLoggedAt, piecesOf } from './orders/at-step'
import { countReport } from './orders/progress'
import { countInPlace } from './orders/recount'
import { WHOLE_ORDER } from './output'
import { moveOthers } from './recounted-days'
import { PROCESS_LOGS } from './structure/process-logs'
import { isLast, type Named, productOf, type Target } from './work-target'

type Order = Stored<'workOrders'>

interface Reported {
  day: string
  unit: string
  qty: number
  bad: number
  /** How many of these pieces have moved the work order before, and by which report. */
  known?: { report: ProcessLog; qty: number }
  /** The mistyped report in whose place it counts. */
  corrects?: Stored<'procLogs'>
}

interface Taken {
  /** How many of the pieces the work order hadn't heard of, and how many it has finished, both in the report's unit. */
  newAtStep: number
  finished: number
  /** How much of the product one of that unit stands for, where the unit itself says something else. */
  product?: Amount
  /** These pieces can't be converted to the unit of the work order, so they have moved nothing there. */
  apart?: true
  counted?: Counted
  known?: Known
}

/** Counts on what the work belongs to. */
export async function countOn(
  change: Booker,
  target: Target,
  report: Reported,
  record: Named['record'],
): Promise<Taken> {
  const { order, chained, at } = target
  if (order) return countOnOrder(change, order, target, report)
  if (record) {
    const { finished, op } = record
    return { newAtStep: report.qty, finished, counted: op ? { op, good: finished, bad: 0 } : undefined }
  }
  if (!at || !isLast(at)) return { newAtStep: report.qty, finished: 0 }
  const lacking = chained ? await unmadeOf(change, chained, at, report.unit) : Infinity
  return { newAtStep: report.qty, finished: Math.min(report.qty, lacking), product: productOf(at) }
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
  { day, unit, qty, bad, known: heard, corrects }: Reported,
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
    const { own, others } = await countInPlace(change, { ...corrects, qty, bad, counted, known })
    await moveOthers(change, others)
    const onlyOnOrder = (known?.onOrder ?? 0) - (known?.atStep ?? 0)
    return { ...own, newAtStep: own.newAtStep + onlyOnOrder, product, counted, known }
  }
  const report = { wo_no: order.no, op_id: op?.id ?? 0, wd: day }
  const done = isCounted ? await countReport(change, { ...report, good_qty: good, bad_qty: spoilt }) : 0
  if (!isConverted) return { newAtStep: qty, finished: 0, apart: true }
  const finished = inReport(done ?? 0)!
  if (!name) return { newAtStep: finished, finished, product, counted }
  // A report on the whole order counts for its last operation as well.
  const logged = logs.filter(
    (log) => isLoggedAt(log, { id: at?.step.id, name }) || (isAtEnd && log.step === WHOLE_ORDER),
  )
  const here = at ? operationsAt(order.ops, at.routing, at.step) : op ? sharesOf(order, op) : []
  const plan = inReport(sum(here, (each) => each.qty) || order.qty)!
  const newAtStep = Math.min(
    qty - (known?.atStep ?? 0),
    round(plan - piecesOf(withoutKnown(logged), unit, at), 6),
  )
  return { newAtStep: Math.max(0, newAtStep), finished, product, counted, known }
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

/** The reports without the pieces that one without a worker had counted at their step before. */
const withoutKnown = (logs: readonly ProcessLog[]) =>
  logs.map((log) => ({ ...log, qty: log.qty - (log.known?.atStep ?? 0) })).filter(({ qty }) => qty)
