/** How reported pieces move the work order, or the other record, that they belong to. */
import { round, sum } from '../../../api/money'
import type { KnownPieces, ProcessLog } from '../../../api/production/structure/process-logs'
import { inOrderUnit, inStepUnit } from '../../../api/production/structure/routing-rules'
import type { Stored } from '../../../api/records'
import { type Amount, asTyped, inUnit, isSameUnit, measureOf, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import type { Booker } from '../../warehouse/stock/stock'
import { isLoggedAt, piecesOf, sharesAt } from '../orders/at-step'
import { countReport } from '../orders/progress'
import { countInPlace, type Recounted, type Progress } from '../orders/recount'
import { PROCESS_LOGS } from '../structure/process-logs'
import { WHOLE_ORDER } from './daily-output'
import { correctInDay } from './shift-pieces'
import { type Entered, isAtEnd, isLast, type Named, productOf, type Target } from './target'
import { workMovesOf } from './work-moves'

type Order = Stored<'workOrders'>
type Place = Pick<Target, 'at' | 'op' | 'isGone' | 'name'>

/** Pieces that were reported, and how many of them a report without a worker had counted before. */
interface Reported extends Pick<Entered, 'qty' | 'bad' | 'unit' | 'corrects'> {
  day: string
  known?: KnownPieces
}

/** What the report has counted on its work order, in its own unit. */
interface Booked extends Progress, Pick<ProcessLog, 'apart' | 'counted' | 'known'> {
  /** How much of the product one of that unit stands for, where the unit itself says something else. */
  product?: Amount
}

/** Counts on what the work belongs to. */
export async function countPieces(
  change: Booker,
  target: Target,
  report: Reported & Pick<Named, 'record'>,
): Promise<Booked> {
  const { order, chained, at } = target
  const { qty, unit, record } = report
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
export const onlyOnOrder = (known?: KnownPieces) => (known ? known.onOrder - known.atStep : 0)

/** Never counts above the order's plan. */
export async function countOnOrder(
  change: Booker,
  order: Order,
  place: Place,
  { day, unit, qty, bad, known, corrects }: Reported,
): Promise<Booked> {
  const { toOrder, toReport } = converters(order, place, unit)
  // What the order had counted before doesn't move it again.
  const moving = round(qty - (known?.onOrder ?? 0), 6)
  const [good, spoilt, ordered] = [toOrder(moving), toOrder(bad), toReport(order.qty)]
  if (good === undefined || spoilt === undefined || ordered === undefined)
    return { newAtStep: qty, finished: 0, apart: true }

  const product = { qty: (piecesIn(order.unit) * order.qty) / ordered, unit: measureOf(order.unit) }
  const op = place.op?.id ?? 0
  // Where the order has no operation for this step, only its last step moves it.
  const isCounted = (!known || moving) && (op || isAtEnd(order, place))
  const late = (corrects ? corrects.counted?.late : order.inDone) || undefined
  const counted = isCounted ? { op, good, bad: spoilt, late } : undefined
  if (corrects && counted) {
    const { own, others } = await countInPlace(change, { ...corrects, qty, bad, counted, known })
    await correctOthers(change, others)
    return { ...own, newAtStep: own.newAtStep + onlyOnOrder(known), product, counted, known }
  }
  const finished = toReport(counted ? await countReport(change, order.no, counted, day) : 0)!
  const plan = toReport(sum(sharesAt(order, place), (each) => each.qty) || order.qty)!
  const lacking = Math.max(0, round(plan - (await heardOfAt(change, order, place, unit)), 6))
  const newAtStep = place.name ? Math.min(qty - (known?.atStep ?? 0), lacking) : finished
  return { newAtStep, finished, product, counted, known }
}

/**
 * After a correction, colleagues' reports may count more on the work order, or less. The sums of their days and their own figures
 * follow.
 */
export async function correctOthers(change: InCompany, others: readonly Recounted[]) {
  for (const { log, ...more } of others) {
    const moves = await workMovesOf(change, log.no)
    if (!moves) continue
    await correctInDay(change, log, moves, more)
    await PROCESS_LOGS.put(change, { ...log, finished: round(log.finished + more.finished, 6) })
  }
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

/** How many pieces a report's own operation was planned with, or else its whole order or dispatch, in that unit. */
export const plannedIn = (order: Amount, place: Pick<Place, 'at' | 'op'>, unit: string) =>
  converters(order, place, unit).toReport(place.op?.qty ?? order.qty)

/** They convert a report's pieces to the unit in which the order's operation is planned, and the order's to the report's. */
function converters(order: Amount, { at, op }: Pick<Place, 'at' | 'op'>, unit: string) {
  // An operation with a larger plan than the order is planned in sheets, as the step counts them.
  const isOwnPlan = at && op && op.qty > order.qty && !isSameUnit(unit, order.unit)
  if (isOwnPlan) return { toOrder: asTyped, toReport: asTyped }
  return {
    toOrder: (pieces: number) =>
      at ? inOrderUnit(at, pieces, unit, order.unit) : inUnit(pieces, unit, order.unit),
    // An order for boxes is reported on in boxes, also where its routing counts the pieces in them.
    toReport: (pieces: number) =>
      (at && inStepUnit(at, pieces, order.unit)) ?? inUnit(pieces, order.unit, unit),
  }
}
