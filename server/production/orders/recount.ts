/**
 * Corrects a work order after a mistake in one of its reports.
 *
 * It isn't enough to take off the mistake, since later reports may have found no room beside it. Say that 100 pieces are planned.
 * Somebody reports 90 that were never made, and then a colleague reports 50, of which only 10 count. Without the mistake, all 50
 * do. So the reports are replayed from the first one on, with the mistake and without, and the order moves by the difference:
 * here from 100 pieces to 50.
 */
import type { Stored } from '../../../api/records'
import { exact, round, sum } from '../../../api/money'
import { isOpen, lastOf, plannedAt, sharesOf } from '../../../api/production/orders/rules'
import type { Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { after, OPERATION_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import type { Counted } from '../../../api/production/structure/process-logs'
import type { Booker } from '../../warehouse/stock/stock'
import { PROCESS_LOGS } from '../structure/process-logs'
import { afterReport, begunAt, completed } from './after-report'
import { isWanted, keepMoved } from './progress'
import { workOrderOf } from './records'

type Log = Stored<'procLogs'>

/** How many of a report's pieces are new at its step, and how many have left production. */
export interface Progress {
  newAtStep: number
  finished: number
}
const NO_PROGRESS: Progress = { newAtStep: 0, finished: 0 }

type CountedLog = Log & { counted: Counted }

/** How much a report counts more or less, below 0, in its own unit. */
export interface Recounted extends Progress {
  log: Log
}

interface Change {
  own: Progress
  /** Others that found more room, or less. */
  others: Recounted[]
  /** What the end of the order had used up lies at the line again where the order is open again. */
  usedUp: WorkOrder['usedUp']
}

/** Takes a mistake off its work order. */
export const uncountReport = (change: Booker, log: CountedLog, wasRunning = false) =>
  recount(change, log, [], wasRunning)

/** Counts a corrected report where the mistake stood: what was reported since came after it. */
export const countInPlace = (change: Booker, log: CountedLog) => recount(change, log, [log])

async function recount(change: Booker, log: CountedLog, inPlace: Log[], wasRunning = false): Promise<Change> {
  const order = await workOrderOf(change, log.order ?? log.wo)
  const logs = await PROCESS_LOGS.all(change, { of: order.no })
  const was = replay(order, logs)
  const now = replay(
    order,
    logs.flatMap((each) => (each.no === log.no ? inPlace : each)),
  )
  // Nobody waits for the rest of what a customer's order has ended.
  const reopens = isOver(was.order) && !isOver(now.order) && (await isWanted(change, order))
  const { op: own } = log.counted
  const left = order.ops.map((op, at) => movedOperation(op, was.order.ops[at]!, now.order.ops[at]!, own))
  const ops = begunAt(left, wasRunning || inPlace.length ? own : 0)
  const month = log.date.slice(0, 7)
  const piecesIn = ({ progress }: Replay) => (progress.has(log.no) ? log.counted.good + log.counted.bad : 0)
  await keepMoved(change, {
    ...moved(order, was.order, now.order),
    ops,
    st: stateAfter({ ...order, ops }, was, now, reopens),
    inDone: order.inDone && !reopens,
    usedUp: reopens ? undefined : order.usedUp,
    reported: { ...order.reported, [month]: shifted(order.reported?.[month], piecesIn(was), piecesIn(now)) },
  })
  const others = logs
    .filter(({ no }) => no !== log.no)
    .map((each) => ({ log: each, ...moreOf(each, was, now) }))
  return {
    own: moreOf(log, was, now),
    others: others.filter(({ newAtStep, finished }) => newAtStep || finished),
    usedUp: reopens ? order.usedUp : undefined,
  }
}

const isOver = ({ st }: WorkOrder) => !WORK_ORDER_STATES[st].open

/** A figure of the order, moved by the difference between the two replays. */
const shifted = (figure = 0, was = 0, now = 0) => Math.max(0, exact(figure - was + now))

const moved = <Row extends { done: number; bad?: number }>(row: Row, was: Row, now: Row): Row => ({
  ...row,
  done: shifted(row.done, was.done, now.done),
  bad: shifted(row.bad, was.bad, now.bad) || undefined,
})

/** Its state changes only where the correction ends it or opens it again, or leaves nothing of the mistake's `own`. */
function movedOperation(op: Operation, was: Operation, now: Operation, own: number): Operation {
  const corrected = moved(op, was, now)
  const isUnbegun = op.id === own && isOpen(op) && !corrected.done && !corrected.bad
  if (isOpen(was) === isOpen(now) && !isUnbegun) return corrected
  if (!isOpen(now)) return completed(corrected)
  const reopened = after(OPERATION_STATES, op.st, 'reopens')
  return { ...corrected, st: after(OPERATION_STATES, reopened, 'unbegun') }
}

function stateAfter(order: WorkOrder, was: Replay, now: Replay, reopens?: boolean) {
  if (!isOver(was.order) && isOver(now.order)) return after(WORK_ORDER_STATES, order.st, 'ends')
  const st = reopens ? after(WORK_ORDER_STATES, order.st, 'reopens') : order.st
  const isBegun = now.progress.size || order.matDone || order.ops.some(({ st }) => OPERATION_STATES[st].begun)
  return after(WORK_ORDER_STATES, st, isBegun ? 'begins' : 'unbegun')
}

/** How much more of a report counts now, in its own unit. */
function moreOf({ no, qty, known, counted }: Log, was: Replay, now: Replay): Progress {
  const [mistaken, right] = [was.progress.get(no) ?? NO_PROGRESS, now.progress.get(no) ?? NO_PROGRESS]
  const unit = counted?.good ? (qty - (known?.onOrder ?? 0)) / counted.good : 1
  const more = (of: keyof Progress) => round((right[of] - mistaken[of]) * unit, 6)
  return { newAtStep: more('newAtStep'), finished: more('finished') }
}

/** How far these reports alone bring the work order, and what each counts on the way, by its number. */
interface Replay {
  order: WorkOrder
  progress: Map<string, Progress>
}

function replay(order: WorkOrder, logs: readonly Log[]): Replay {
  const ops = order.ops.map((op): Operation => ({ ...op, done: 0, bad: undefined, st: '待开始' }))
  let now: WorkOrder = { ...order, ops, done: 0, bad: undefined, inDone: false, st: '待开工' }
  const progress: Replay['progress'] = new Map()
  const earlier: Counted[] = []
  for (const { no, counted } of logs) {
    if (!counted) continue
    const { good, bad, late = false } = counted
    const before = { ...endedByHand(now, no), inDone: late }
    const op = before.ops.find(({ id }) => id === counted.op)
    // The operation has been removed since.
    if (counted.op && !op) continue
    const next = { ...afterReport(before, op, good, bad), inDone: false }
    const finished = exact(next.done - now.done)
    progress.set(no, { newAtStep: op ? newAt(order, op, good, earlier) : finished, finished })
    earlier.push(counted)
    now = next
  }
  return { order: endedByHand(now), progress }
}

/** The work order with the operations that somebody had ended by hand before this report, or ever. */
function endedByHand(order: WorkOrder, report?: string): WorkOrder {
  const isEnded = ({ ended }: Operation) =>
    ended !== undefined && (!report || report.localeCompare(ended, 'en', { numeric: true }) > 0)
  return { ...order, ops: order.ops.map((op) => (isEnded(op) ? completed(op) : op)) }
}

/** How many of the pieces an operation hadn't heard of. A report on the whole order counts for its last operation as well. */
function newAt(order: WorkOrder, op: Operation, good: number, before: readonly Counted[]) {
  const here = new Set(sharesOf(order, op).map(({ id }) => id))
  if (lastOf(order).some(({ id }) => here.has(id))) here.add(0)
  const heardOf = sum(
    before.filter((each) => here.has(each.op)),
    (each) => each.good,
  )
  return Math.max(0, Math.min(good, exact(plannedAt(order, op) - heardOf)))
}
