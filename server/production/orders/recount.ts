/**
 * A work order without a report that was a mistake. Colleagues' reports may have found no room beside it, so the order is led
 * through its reports twice, with the mistake and without, and moves by the difference.
 */
import type { Stored } from '../../../api/lists'
import { exact, round, sum } from '../../../api/money'
import { isRunning, lastOf, sharesOf } from '../../../api/production/orders/rules'
import type { Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { OPERATION_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import type { Counted } from '../../../api/production/structure/process-logs'
import type { InCompany } from '../../base/lists'
import { PROCESS_LOGS } from '../structure/process-logs'
import { reported } from './progress'
import { workOrderOf, WORKORDERS } from './records'

type Log = Stored<'procLogs'>

/** How many of a report's pieces its step hadn't heard of, and how many have left production. */
export interface Taken {
  moved: number
  finished: number
}
const NOTHING: Taken = { moved: 0, finished: 0 }

/**
 * Answers how much less the mistake counts, below 0, and which others count more now; each in its report's own unit. What the
 * end of the order had `usedUp` lies at the line again where the order is open again.
 */
export async function uncountReport(change: InCompany, log: Log & { counted: Counted }, wasRunning = false) {
  const { counted, date } = log
  const order = await workOrderOf(change, log.order ?? log.wo)
  const logs = await PROCESS_LOGS.all(change, { of: order.no })
  const [was, now] = [courseOf(order, logs), courseOf(order, logs, log.no)]
  const moved = (figure = 0, before = 0, after = 0) => Math.max(0, exact(figure - before + after))
  // Another one may be running by now.
  const goesOn = wasRunning && !order.ops.some(isRunning)
  const ops = order.ops.map((op, at): Operation => {
    const [before, after] = [was.order.ops[at]!, now.order.ops[at]!]
    return {
      ...op,
      done: moved(op.done, before.done, after.done),
      bad: moved(op.bad, before.bad, after.bad) || undefined,
      st: isOpen(before) || !isOpen(after) ? op.st : goesOn && op.id === counted.op ? '进行中' : '待开始',
    }
  })
  const reopens = !WORK_ORDER_STATES[was.order.st].open && WORK_ORDER_STATES[now.order.st].open === true
  const month = date.slice(0, 7)
  await WORKORDERS.put(change, {
    ...order,
    ops,
    done: moved(order.done, was.order.done, now.order.done),
    bad: moved(order.bad, was.order.bad, now.order.bad) || undefined,
    st: reopens ? '生产中' : order.st,
    inDone: order.inDone && !reopens,
    usedUp: reopens ? undefined : order.usedUp,
    reported: { ...order.reported, [month]: moved(order.reported?.[month], counted.good + counted.bad) },
  })
  const changed = (each: Log): Taken => {
    const [before, after] = [was.taken.get(each.no) ?? NOTHING, now.taken.get(each.no) ?? NOTHING]
    const own = each.counted?.good ? (each.qty - (each.known?.onOrder ?? 0)) / each.counted.good : 1
    const more = (of: keyof Taken) => round((after[of] - before[of]) * own, 6)
    return { moved: more('moved'), finished: more('finished') }
  }
  const others = logs.filter(({ no }) => no !== log.no).map((each) => ({ log: each, ...changed(each) }))
  const usedUp = reopens ? order.usedUp : undefined
  return { usedUp, less: changed(log), more: others.filter(({ moved, finished }) => moved || finished) }
}

/** How far these reports alone bring the work order, but for the one that is left `out`, and what each counts on the way. */
function courseOf(order: WorkOrder, logs: readonly Log[], out?: string) {
  const ops = order.ops.map((op): Operation => ({ ...op, done: 0, bad: undefined, st: '待开始' }))
  let now: WorkOrder = { ...order, ops, done: 0, bad: undefined, inDone: false, st: '生产中' }
  const taken = new Map<string, Taken>()
  const before: Counted[] = []
  for (const { no, counted } of logs) {
    const op = now.ops.find(({ id }) => id === counted?.op)
    if (!counted || no === out || (counted.op && !op)) continue
    const { good, bad, late = false } = counted
    const next = { ...reported({ ...now, inDone: late }, op, good, bad), inDone: false }
    const finished = exact(next.done - now.done)
    taken.set(no, { moved: op ? newAt(order, op, good, before) : finished, finished })
    before.push(counted)
    now = next
  }
  return { order: now, taken }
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

const isOpen = ({ st }: Operation) => Boolean(OPERATION_STATES[st].open)
