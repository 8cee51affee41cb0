/**
 * A work order without a report that was a mistake. Colleagues' reports may have found no room beside it, so the order is led
 * through its reports twice, with the mistake and without, and moves by the difference.
 */
import type { Stored } from '../../../api/lists'
import { exact, round, sum } from '../../../api/money'
import { isOpen, isRunning, lastOf, sharesOf } from '../../../api/production/orders/rules'
import type { Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { OPERATION_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import type { Counted } from '../../../api/production/structure/process-logs'
import type { InCompany } from '../../base/lists'
import type { Booker } from '../../warehouse/stock'
import { PROCESS_LOGS } from '../structure/process-logs'
import { isWanted, keepMoved, reported } from './progress'
import { workOrderOf } from './records'

type Log = Stored<'procLogs'>

/** How many of a report's pieces its step hadn't heard of, and how many have left production. */
export interface Taken {
  newAtStep: number
  finished: number
}
const NOTHING: Taken = { newAtStep: 0, finished: 0 }

type Counting = Log & { counted: Counted }

/** How much a report counts more or less, below 0, in its own unit. */
export interface Recounted extends Taken {
  log: Log
}

interface Change {
  own: Taken
  /** Others that found more room, or less. */
  others: Recounted[]
  /** What the end of the order had used up lies at the line again where the order is open again. */
  usedUp: WorkOrder['usedUp']
}

/** Takes a mistake off its work order. */
export async function uncountReport(change: Booker, log: Counting, wasRunning = false): Promise<Change> {
  const { order, logs } = await courseBefore(change, log)
  const now = logs.filter(({ no }) => no !== log.no)
  return recount(change, order, { log, was: logs, now, wasRunning })
}

/** Counts a corrected report where the mistake stood: what was reported since came after it. */
export async function countInPlace(change: Booker, log: Counting): Promise<Change> {
  const { order, logs } = await courseBefore(change, log)
  return recount(change, order, {
    log,
    was: logs,
    now: logs.map((each) => (each.no === log.no ? log : each)),
  })
}

async function courseBefore(reading: InCompany, log: Log) {
  const order = await workOrderOf(reading, log.order ?? log.wo)
  return { order, logs: await PROCESS_LOGS.all(reading, { of: order.no }) }
}

interface Courses {
  log: Counting
  was: readonly Log[]
  now: readonly Log[]
  wasRunning?: boolean
}

async function recount(change: Booker, order: WorkOrder, { log, wasRunning, ...logs }: Courses) {
  const { counted, date } = log
  const [was, now] = [courseOf(order, logs.was), courseOf(order, logs.now)]
  const moved = (figure = 0, before = 0, after = 0) => Math.max(0, exact(figure - before + after))
  // Another one may be running by now.
  const goesOn = wasRunning && !order.ops.some(isRunning)
  const ops = order.ops.map((op, at): Operation => {
    const [before, after] = [was.order.ops[at]!, now.order.ops[at]!]
    const opened = goesOn && op.id === counted.op ? '进行中' : '待开始'
    return {
      ...op,
      done: moved(op.done, before.done, after.done),
      bad: moved(op.bad, before.bad, after.bad) || undefined,
      st: isOpen(before) === isOpen(after) ? op.st : isOpen(after) ? opened : '已完成',
    }
  })
  const done = moved(order.done, was.order.done, now.order.done)
  const isOver = (course: typeof was) => !WORK_ORDER_STATES[course.order.st].open
  // Nobody waits for the rest of what a customer's order has ended.
  const reopens = isOver(was) && !isOver(now) && (await isWanted(change, order))
  const ends = !isOver(was) && isOver(now)
  const isBegun = now.taken.size > 0 || order.matDone || ops.some(({ st }) => OPERATION_STATES[st].begun)
  const goingOn = isBegun ? '生产中' : '待开工'
  const month = date.slice(0, 7)
  const pieces = (course: typeof was) => (course.taken.has(log.no) ? counted.good + counted.bad : 0)
  await keepMoved(change, {
    ...order,
    ops,
    done,
    bad: moved(order.bad, was.order.bad, now.order.bad) || undefined,
    st: ends ? '已完工' : reopens || WORK_ORDER_STATES[order.st].open ? goingOn : order.st,
    inDone: order.inDone && !reopens,
    usedUp: reopens ? undefined : order.usedUp,
    reported: { ...order.reported, [month]: moved(order.reported?.[month], pieces(was), pieces(now)) },
  })
  const changed = (each: Log): Taken => {
    const [before, after] = [was.taken.get(each.no) ?? NOTHING, now.taken.get(each.no) ?? NOTHING]
    const own = each.counted?.good ? (each.qty - (each.known?.onOrder ?? 0)) / each.counted.good : 1
    const more = (of: keyof Taken) => round((after[of] - before[of]) * own, 6)
    return { newAtStep: more('newAtStep'), finished: more('finished') }
  }
  const others = logs.was.filter(({ no }) => no !== log.no).map((each) => ({ log: each, ...changed(each) }))
  return {
    own: changed(log),
    others: others.filter(({ newAtStep, finished }) => newAtStep || finished),
    usedUp: reopens ? order.usedUp : undefined,
  }
}

/** How far these reports alone bring the work order, and what each counts on the way. */
function courseOf(order: WorkOrder, logs: readonly Log[]) {
  const ops = order.ops.map((op): Operation => ({ ...op, done: 0, bad: undefined, st: '待开始' }))
  let now: WorkOrder = { ...order, ops, done: 0, bad: undefined, inDone: false, st: '生产中' }
  const taken = new Map<string, Taken>()
  const earlier: Counted[] = []
  for (const { no, counted } of logs) {
    const op = now.ops.find(({ id }) => id === counted?.op)
    if (!counted || (counted.op && !op)) continue
    const { good, bad, late = false } = counted
    const before = { ...endedBy(now, no), inDone: late }
    const next = {
      ...reported(
        before,
        before.ops.find(({ id }) => id === op?.id),
        good,
        bad,
      ),
      inDone: false,
    }
    const finished = exact(next.done - now.done)
    taken.set(no, { newAtStep: op ? newAt(order, op, good, earlier) : finished, finished })
    earlier.push(counted)
    now = next
  }
  return { order: endedBy(now), taken }
}

/** The work order with the operations that somebody had ended by hand before this report, or ever. */
function endedBy(order: WorkOrder, report?: string): WorkOrder {
  const isEnded = ({ ended }: Operation) =>
    ended !== undefined && (!report || report.localeCompare(ended, 'en', { numeric: true }) > 0)
  return { ...order, ops: order.ops.map((op) => (isEnded(op) ? { ...op, st: '已完成' } : op)) }
}

/** How many of the pieces an operation hadn't heard of. A report on the whole order counts for its last operation as well. */
function newAt(order: WorkOrder, op: Operation, good: number, before: readonly Counted[]) {
  const here = new Set(sharesOf(order, op).map(({ id }) => id))
  if (lastOf(order).some(({ id }) => here.has(id))) here.add(0)
  const known = sum(
    before.filter((each) => here.has(each.op)),
    (each) => each.good,
  )
  const plan = sum(sharesOf(order, op), ({ qty }) => qty)
  return Math.max(0, Math.min(good, exact(plan - known)))
}
