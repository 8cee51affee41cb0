/** How reported pieces move the work order, or the other record, that they belong to. */
import type { Stored } from '../../../api/records'
import { round, sum } from '../../../api/money'
import type { Known, ProcessLog } from '../../../api/production/structure/process-logs'
import { inOrderUnit, inStepUnit } from '../../../api/production/structure/routing-rules'
import { type Amount, asTyped, inUnit, isSameUnit, measureOf, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import type { Booker } from '../../warehouse/stock/stock'
import { isLoggedAt, piecesOf, sharesAt } from '../orders/at-step'
import { countReport } from '../orders/progress'
import { countInPlace, type Taken } from '../orders/recount'
import { WHOLE_ORDER } from './daily-output'
import { moveOthers } from './corrected-days'
import { PROCESS_LOGS } from '../structure/process-logs'
import { type Entered, isAtEnd, isLast, type Named, productOf, type Target } from './target'

type Order = Stored<'workOrders'>
type Place = Pick<Target, 'at' | 'op' | 'isGone' | 'name'>

/** Pieces that were reported, and how many of them a report without a worker had counted before. */
interface Reported extends Pick<Entered, 'qty' | 'bad' | 'unit' | 'corrects'> {
  day: string
  known?: Known
}

/** What the report has counted on its work order, in its own unit. */
interface Booked extends Taken, Pick<ProcessLog, 'apart' | 'counted' | 'known'> {
  /** How much of the product one of that unit stands for, where the unit itself says something else. */
  product?: Amount
}

/** Counts on what the work belongs to. */
export async function countOn(
  change: Booker,
  target: Target,
  report: Reported,
  record: Named['record'],
): Promise<Booked> {
  const { order, chained, at } = target
  const { qty, unit } = report
  if (order) return countOnOrder(change, order, target, report)
  if (record) {
    const { finished, op } = record
    return { newAtStep: qty, finished, counted: op ? { op, good: finished, bad: 0 } : undefined }
  }
  if (!at || !isLast(at)) return { newAtStep: qty, finished: 0 }
  // A piece that is made good after its inspection was counted when it was made.
  const logs = chained ? await PROCESS_LOGS.all(change, { of: chained.wo_no }) : []
  const finished = logs.map((log) => ({ ...log, qty: log.finished }))
  const plan = (chained && inStepUnit(at, chained.qty, chained.unit)) ?? Infinity
  const lacking = Math.max(0, round(plan - piecesOf(finished, unit, at), 6))
  return { newAtStep: qty, finished: Math.min(qty, lacking), product: productOf(at) }
}

/** Pieces of which only the order had heard before, by a report on the whole of it: at the step, they are new. */
export const onlyOnOrder = (known?: Known) => (known ? known.onOrder - known.atStep : 0)

/** Never counts above the order's plan. */
export async function countOnOrder(
  change: Booker,
  order: Order,
  place: Place,
  { day, unit, qty, bad, known, corrects }: Reported,
): Promise<Booked> {
  const { inOrder, inReport } = waysBetween(order, place, unit)
  const fresh = round(qty - (known?.onOrder ?? 0), 6)
  const [good, spoilt, whole] = [inOrder(fresh), inOrder(bad), inReport(order.qty)]
  if (good === undefined || spoilt === undefined || whole === undefined)
    return { newAtStep: qty, finished: 0, apart: true }

  const product = { qty: (piecesIn(order.unit) * order.qty) / whole, unit: measureOf(order.unit) }
  const op = place.op?.id ?? 0
  // What the order has heard of already doesn't move it. Where it has no operation for this step, only its last step does.
  const isCounted = (!known || fresh) && (op || isAtEnd(order, place))
  const late = (corrects ? corrects.counted?.late : order.inDone) || undefined
  const counted = isCounted ? { op, good, bad: spoilt, late } : undefined
  if (corrects && counted) {
    const { own, others } = await countInPlace(change, { ...corrects, qty, bad, counted, known })
    await moveOthers(change, others)
    return { ...own, newAtStep: own.newAtStep + onlyOnOrder(known), product, counted, known }
  }
  const finished = inReport(counted ? await countReport(change, order.no, counted, day) : 0)!
  const plan = inReport(sum(sharesAt(order, place), (each) => each.qty) || order.qty)!
  const room = Math.max(0, round(plan - (await heardOfAt(change, order, place, unit)), 6))
  const newAtStep = place.name ? Math.min(qty - (known?.atStep ?? 0), room) : finished
  return { newAtStep, finished, product, counted, known }
}

/** How many pieces the step has heard of. A report on the whole order counts for its last operation as well. */
async function heardOfAt(reading: InCompany, order: Order, place: Place, unit: string) {
  const { at, name } = place
  const isEnd = isAtEnd(order, place)
  const logs = (await PROCESS_LOGS.all(reading, { of: order.no })).filter(
    (log) => isLoggedAt(log, { id: at?.step.id, name }) || (isEnd && log.step === WHOLE_ORDER),
  )
  const fresh = logs.map((log) => ({ ...log, qty: log.qty - (log.known?.atStep ?? 0) }))
  return piecesOf(fresh, unit, at)
}

/**
 * Converts a report's pieces to the unit in which an operation of the order is planned, and the order's to the
 * report's.
 */
function waysBetween(order: Order, { at, op }: Place, unit: string) {
  // An operation with a larger plan than the order is planned in sheets, as the step counts them.
  const isOwnPlan = at && op && op.qty > order.qty && !isSameUnit(unit, order.unit)
  if (isOwnPlan) return { inOrder: asTyped, inReport: asTyped }
  return {
    inOrder: (pieces: number) =>
      at ? inOrderUnit(at, pieces, unit, order.unit) : inUnit(pieces, unit, order.unit),
    // An order for boxes is reported on in boxes, also where its routing counts the pieces in them.
    inReport: (pieces: number) =>
      (at && inStepUnit(at, pieces, order.unit)) ?? inUnit(pieces, order.unit, unit),
  }
}
