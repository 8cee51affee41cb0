/** How the rest of production moves a work order on, within an action of its own. */
import { doneAfter } from '../../../api/production/orders/rules'
import type { MaterialPick, WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { timeText } from '../../../api/times'
import type { Acting, InCompany } from '../../base/lists'
import { PICKS, workOrderOf, WORKORDERS } from './records'

/**
 * Records a pick under the next number, and marks the work order as picked and started. The caller moves the stock by
 * `bookStock` and writes the audit entry.
 */
export async function bookPick(
  change: Acting,
  no: string,
  items: MaterialPick['items'],
  by = change.session.name,
) {
  const workOrder = await workOrderOf(change, no)
  await WORKORDERS.put(change, { ...started(workOrder), matDone: true })
  return PICKS.put(change, {
    no: await PICKS.newKey(change, (count) => `PL-${1101 + count}`),
    wo: no,
    items,
    by,
    at: timeText(),
    st: '已领料',
    demo: workOrder.demo && ['items'],
  })
}

export interface ConfirmedReport {
  wo_no: string
  /** 0 for a report on the work order as a whole. */
  op_id: number
  good_qty: number
}

/**
 * Counts a confirmed report's good pieces on its operation. What has passed the last operation is done for the work
 * order too. A report counts on the work order itself when it names no operation, or the work order has none. Answers
 * whether anything was there to count it on.
 */
export async function countReport(change: InCompany, { wo_no, op_id, good_qty }: ConfirmedReport) {
  const workOrder = await WORKORDERS.get(change, wo_no)
  if (!workOrder || !(good_qty > 0)) return false
  const { ops } = workOrder
  const op = ops.find(({ id }) => id === op_id)
  if (!op && op_id) return false

  if (op) op.done = doneAfter(op, good_qty)
  const done = !op ? doneAfter(workOrder, good_qty) : op === ops.at(-1) ? Math.min(op.done, workOrder.qty) : 0
  await WORKORDERS.put(change, withDone(started(workOrder), Math.max(done, workOrder.done)))
  return true
}

export function started<Row extends WorkOrder>(workOrder: Row): Row {
  return WORK_ORDER_STATES[workOrder.st].begun ? workOrder : { ...workOrder, st: '生产中' }
}

/** A work order that has reached its plan is finished. */
export function withDone<Row extends WorkOrder>(workOrder: Row, done: number): Row {
  return { ...workOrder, done, st: done >= workOrder.qty ? '已完工' : workOrder.st }
}
