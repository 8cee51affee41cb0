/** How the rest of production moves a work order on, within an action of its own. */
import { exact, round, sum } from '../../../api/money'
import { costOfItem } from '../../../api/production/orders/cost-rules'
import { doneAfter, isOpen, lastOf, sharesOf, spoiltOf } from '../../../api/production/orders/rules'
import type { MaterialPick, Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { ORDER_STATES } from '../../../api/sales/orders/states'
import { dayText, timeText } from '../../../api/times'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { ORDERS } from '../../sales/orders/orders'
import { CHAIN_WORK } from '../../sales/orders/records'
import { useUp } from '../../warehouse/line-store'
import type { Booker } from '../../warehouse/stock'
import { followOrder } from '../floor/progress'
import { chainedOf } from './chained'
import { materialPrices } from './costs'
import { PICKS, workOrderOf, WORKORDERS } from './records'

/** Goods for a work order, with what they cost as they left the stock, where that is told. */
type Picked = MaterialPick['items'][number] & { cost?: number }

/**
 * Records a pick under the next number, and marks the work order as picked and started. The caller moves the stock by
 * `bookStock`, and writes the audit entry.
 */
export async function bookPick(
  change: Acting,
  no: string,
  { items, by = change.session.name }: { items: Picked[]; by?: string },
) {
  const workOrder = await workOrderOf(change, no)
  const { matDone, inDone, done, qty } = workOrder
  // Whoever picks for the first time after the operations were finished still has pieces to report, but not once the
  // sales order has ended.
  const resumes = !matDone && !inDone && done < qty && (await isWanted(change, workOrder))
  await keepMoved(change, {
    ...(resumes ? { ...workOrder, st: '生产中' } : started(workOrder)),
    matDone: true,
  })
  return keepPick(change, workOrder, { items, by })
}

/**
 * Records material of a work order under the next number; what it gives back is below 0. It costs what it cost that day,
 * whatever is quoted later.
 */
export async function keepPick(
  change: InCompany,
  { no: wo }: Pick<WorkOrder, 'no'>,
  { items, ...pick }: Pick<MaterialPick, 'by' | 'report'> & { items: Picked[] },
) {
  const no = await PICKS.newKey(change, (count) => `PL-${1101 + count}`)
  const priceOf = await materialPrices(change)
  const costs = items.map(({ cost, ...item }) => cost || costOfItem(item, priceOf(item)) || null)
  return PICKS.put(change, {
    no,
    wo,
    ...pick,
    items: items.map((item) => ({ ...item, cost: undefined })),
    costs: isDemoCompany(change) ? undefined : costs,
    at: timeText(),
    st: '已领料',
  })
}

/** Whether its customer's order, if any, still takes goods. */
export async function isWanted(reading: InCompany, workOrder: WorkOrder) {
  const order = await ORDERS.get(reading, workOrder.order)
  return !order || ORDER_STATES[order.st].open
}

/**
 * Stores a work order that has moved on. Once it is finished, all that was laid at the line for it has been used up, and
 * nothing more is awaited where its goods were received as they were made.
 */
export async function keepMoved(change: Booker, workOrder: WorkOrder) {
  const { no, st, done, receipt, inDone } = workOrder
  if (WORK_ORDER_STATES[st].open) return WORKORDERS.put(change, workOrder)
  const usedUp = await useUp(change, no)
  const isReceived = inDone || Boolean(receipt && receipt.qty >= done)
  const finished = { ...workOrder, inDone: isReceived, ...(usedUp.length && { usedUp }) }
  await followOrder(change, finished)
  return WORKORDERS.put(change, finished)
}

export interface WorkReport {
  wo_no: string
  /** 0 for a report on the work order as a whole. */
  op_id: number
  good_qty: number
  bad_qty?: number
  /** The day of the work; today without it. */
  wd?: string
}

/**
 * Counts a report's pieces on its operation, or on the work order as a whole. `bookWork` brings every report here, so all
 * screens show one progress. Answers how many pieces it has finished, and nothing when the operation is gone.
 */
export async function countReport(change: Booker, report: WorkReport) {
  const { wo_no, op_id, good_qty, bad_qty = 0, wd = dayText() } = report
  const workOrder = await WORKORDERS.get(change, wo_no)
  const op = workOrder?.ops.find(({ id }) => id === op_id)
  if (!workOrder || (op_id && !op)) return undefined
  const month = wd.slice(0, 7)
  const pieces = sum([workOrder.reported?.[month] ?? 0, good_qty, bad_qty])
  const now = await keepMoved(change, {
    ...started(reported(workOrder, op, good_qty, bad_qty)),
    reported: { ...workOrder.reported, [month]: pieces },
    last: wd,
  })
  return exact(now.done - workOrder.done)
}

/**
 * Adds what a report has earned its worker, and in how many hours: it is a cost of the work order. One of the chain keeps that
 * by the step's name.
 */
export async function payOnOrder(
  change: InCompany,
  no: string,
  { op, step = '', wage, hours }: { op: number; step?: string; wage: number; hours: number },
) {
  if (!no || (!wage && !hours)) return
  const paid = (before: Pick<WorkOrder | ChainWorkOrder, 'wages' | 'hours'>, at: number | string) => ({
    wages: addedTo(before.wages, at, wage),
    hours: addedTo(before.hours, at, hours),
  })
  const [order, chained] = [await WORKORDERS.get(change, no), await chainedOf(change, no)]
  if (order) await WORKORDERS.put(change, { ...order, ...paid(order, op) })
  if (chained) await CHAIN_WORK.put(change, { ...chained, ...paid(chained, step) })
}

/** The sums by operation, with what a report adds to one of them. */
export const addedTo = (sums: Record<string, number> | undefined, at: number | string, more: number) =>
  more ? { ...sums, [at]: round((sums?.[at] ?? 0) + more) } : sums

/**
 * How many pieces have passed an operation after a report, for each of the workers who share it. What exceeds a worker's own
 * part counts on the others' that are still open.
 */
export function passedAfter(order: WorkOrder, op: Operation, good: number) {
  const passed = new Map<Operation, number>()
  let left = good
  for (const share of [op, ...sharesOf(order, op).filter((other) => other !== op && isOpen(other))]) {
    const done = takenBy(order, share, left)
    passed.set(share, done)
    left = round(left - (done - share.done), 6)
  }
  return passed
}

/**
 * No more pieces reach an operation than have left the ones before it, as far as those have ended and any were reported
 * there.
 */
function takenBy(order: WorkOrder, op: Operation, good: number) {
  const rooms = order.ops.slice(0, order.ops.indexOf(op)).map((earlier) => {
    const shares = sharesOf(order, earlier)
    const left = sum(shares, ({ done }) => done)
    const isSplit = left && !shares.includes(op) && !shares.some(isOpen)
    return isSplit ? round((op.qty * left) / sum(shares, ({ qty }) => qty), 6) : op.qty
  })
  return Math.max(op.done, Math.min(doneAfter(op, good), ...rooms))
}

/** The work order after a report on one of its operations, or without one on the order as a whole. */
export function reported(before: WorkOrder, op: Operation | undefined, good: number, bad: number) {
  const done = op || before.inDone ? before.done : doneAfter(before, good)
  const workOrder = op || !bad ? before : { ...before, bad: exact((before.bad ?? 0) + bad) }
  const passed = op && passedAfter(before, op, good)
  const ops = before.ops.map((each): Operation => {
    const now = { ...each, done: passed?.get(each) ?? each.done }
    if (each === op && bad) now.bad = exact((each.bad ?? 0) + bad)
    return now
  })
  // A report on the whole order speaks of all its operations: what left production has passed each of them.
  for (const each of op ? [] : ops) {
    const missing = done - sum(sharesOf({ ...before, ops }, each), (share) => share.done)
    if (missing > 0) each.done = doneAfter(each, missing)
  }
  const now = { ...workOrder, ops }
  const ended = ops.map((each): Operation => (isComplete(now, each) ? { ...each, st: '已完成' } : each))
  return movedOn(workOrder, ended, done)
}

/** Whether nothing is left to do at an operation. */
function isComplete(order: WorkOrder, op: Operation) {
  // What was spoilt on the way doesn't reach the operations that follow.
  const shares = sharesOf(order, op)
  const earlier = order.ops.slice(0, order.ops.indexOf(op)).filter((other) => !shares.includes(other))
  const lost = (spoiltOf(order, earlier) * op.qty) / order.qty + (op.bad ?? 0)
  // Where every piece was spoilt, another one is made in its place.
  return op.done > 0 && round(op.done + lost, 6) >= op.qty
}

/**
 * The work order after its operations have moved on. What has passed the last one is done, and the order is finished
 * once good and spoilt pieces have reached its plan or its last open operation has ended. Once its goods were received,
 * or its plan is accounted for, it stays as it is. A report on the whole order says that `least` pieces are done.
 */
export function movedOn<Row extends WorkOrder>(before: Row, ops: Operation[], least = before.done): Row {
  const { qty, inDone, st } = before
  const isComplete = !WORK_ORDER_STATES[st].open && before.done + spoiltOf(before) >= qty
  if (inDone || isComplete) return { ...before, ops }
  const passed = sum(lastOf({ qty, ops }), (share) => share.done)
  const done = Math.max(least, Math.min(passed, qty))
  const hasEnded = before.ops.some(isOpen) && !ops.some(isOpen)
  const spoilt = spoiltOf({ ...before, ops })
  // Where no operation was reported on, the plan stands in.
  if (hasEnded) return { ...before, ops, done: done || exact(Math.max(qty - spoilt, 0)), st: '已完工' }
  return { ...before, ops, done, st: done && done + spoilt >= qty ? '已完工' : st }
}

export function started<Row extends WorkOrder>(workOrder: Row): Row {
  return WORK_ORDER_STATES[workOrder.st].begun ? workOrder : { ...workOrder, st: '生产中' }
}
