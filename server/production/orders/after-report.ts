/**
 * What a work order looks like after a report. Say that 100 pieces are to be cut and then painted. Once 40 are painted, 40 are
 * done: only the last operation counts for the order. Once 90 are cut and 10 spoilt, the cutting has ended, and no more than 90
 * can be painted.
 */
import { exact, round, sum } from '../../../api/money'
import {
  doneAfter,
  isOpen,
  lastOf,
  plannedAt,
  sharesOf,
  spoiltOf,
} from '../../../api/production/orders/rules'
import type { Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { after, OPERATION_STATES, WORK_ORDER_STATES } from '../../../api/production/states'

/** The work order after a report on one of its operations, or without one on the order as a whole. */
export function afterReport(order: WorkOrder, op: Operation | undefined, good: number, bad: number) {
  const counted = op ? countedAt(order, op, good, bad) : countedOnWhole(order, good, bad)
  const ops = counted.ops.map((each) => (isComplete(counted, each) ? completed(each) : each))
  return movedOn({ ...order, bad: counted.bad }, begunAt(ops, op?.id ?? 0), counted.done)
}

export const completed = (op: Operation): Operation => ({ ...op, st: after(OPERATION_STATES, op.st, 'ends') })

/** Whoever has reported on an operation has begun it, and so has who worked at the one of this id. */
export const begunAt = (ops: readonly Operation[], id: number): Operation[] =>
  ops.map((op) =>
    op.done || op.bad || op.id === id ? { ...op, st: after(OPERATION_STATES, op.st, 'begins') } : op,
  )

function countedAt(order: WorkOrder, op: Operation, good: number, bad: number): WorkOrder {
  const passed = passedAfter(order, op, good)
  const ops = order.ops.map((each) => ({
    ...each,
    done: passed.get(each) ?? each.done,
    bad: each === op ? plus(each.bad, bad) : each.bad,
  }))
  return { ...order, ops }
}

/** What has left production has passed each of its operations. */
function countedOnWhole(order: WorkOrder, good: number, bad: number): WorkOrder {
  const done = order.inDone ? order.done : doneAfter(order, good)
  const ops = order.ops.map((op) => ({ ...op }))
  for (const op of ops) {
    const missing = done - sum(sharesOf({ ...order, ops }, op), (share) => share.done)
    if (missing > 0) op.done = doneAfter(op, missing)
  }
  return { ...order, ops, done, bad: plus(order.bad, bad) }
}

const plus = (bad = 0, more: number) => exact(bad + more) || undefined

/**
 * How many pieces have passed an operation after a report, for each of the workers who share it. What exceeds a worker's own
 * part counts on the others' that are still open.
 */
function passedAfter(order: WorkOrder, op: Operation, good: number) {
  const passed = new Map<Operation, number>()
  const shares = sharesOf(order, op)
  const lacking = round(mostAt(order, op) - sum(shares, ({ done }) => done), 6)
  let left = Math.max(0, Math.min(good, lacking))
  for (const share of [op, ...shares.filter((other) => other !== op && isOpen(other))]) {
    const done = doneAfter(share, left)
    passed.set(share, done)
    left = round(left - (done - share.done), 6)
  }
  return passed
}

/**
 * No more pieces reach an operation and those that share it than have left those before it that have ended, as far as any were
 * reported there.
 */
function mostAt(order: WorkOrder, op: Operation) {
  const planned = plannedAt(order, op)
  const most = order.ops.slice(0, order.ops.indexOf(op)).map((earlier) => {
    const shares = sharesOf(order, earlier)
    const left = sum(shares, ({ done }) => done)
    if (!left || shares.includes(op) || shares.some(isOpen)) return planned
    return round((planned * left) / plannedAt(order, earlier), 6)
  })
  return Math.min(planned, ...most)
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
  const isAccountedFor = !WORK_ORDER_STATES[st].open && before.done + spoiltOf(before) >= qty
  if (inDone || isAccountedFor) return { ...before, ops }
  const passed = sum(lastOf({ qty, ops }), (share) => share.done)
  const done = Math.max(least, Math.min(passed, qty))
  const spoilt = spoiltOf({ ...before, ops })
  const hasEnded = before.ops.some(isOpen) && !ops.some(isOpen)
  const end = after(WORK_ORDER_STATES, st, 'ends')
  // Where no operation was reported on, the plan stands in.
  if (hasEnded) return { ...before, ops, done: done || exact(Math.max(qty - spoilt, 0)), st: end }
  return { ...before, ops, done, st: done && done + spoilt >= qty ? end : st }
}

export const started = <Row extends WorkOrder>(workOrder: Row): Row => ({
  ...workOrder,
  st: after(WORK_ORDER_STATES, workOrder.st, 'begins'),
})
