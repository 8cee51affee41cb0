/**
 * Reported pieces count on their worker's open dispatches at that step, whichever screen they came from. So a dispatch
 * never shows paid work as still to do, and nobody is led to report or pay it again.
 */
import { round, sum } from '../../../api/money'
import { bareName } from '../../../api/names'
import { dispatchedStep } from '../../../api/production/floor/rules'
import { dispatchProgress } from '../../../api/production/structure/line-rules'
import type { LineDispatch } from '../../../api/production/structure/lines'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { Routing } from '../../../api/production/structure/routings'
import type { InCompany } from '../../base/lists'
import { DISPATCHES, LINES } from '../structure/records'
import { DISPATCH } from './records'

/** Fills the worker's oldest step dispatches first, and answers the first one's number. */
export async function countOnStepDispatches(change: InCompany, routing: Routing, log: ProcessLog) {
  let left = log.qty
  let first: string | undefined
  for (const order of await DISPATCH.all(change, { of: '未完成' })) {
    if (order.rt !== log.rt || dispatchedStep(routing, order)?.seq !== log.seq) continue
    const isTheirs = order.members.some(({ id, name }) => (log.worker ? id === log.worker : isBy(log, name)))
    const counted = Math.min(left, round(order.qty - order.reported, 6))
    if (!isTheirs || counted <= 0) continue
    await DISPATCH.put(change, { ...order, reported: round(order.reported + counted, 6) })
    left = round(left - counted, 6)
    first ??= order.no
  }
  return first
}

/** Counts on what the worker's line is making now, and answers that dispatch's number. */
export async function countOnLineDispatch(change: InCompany, log: ProcessLog) {
  const hasWorker = ({ members }: { members: string[] }) => members.some((name) => isBy(log, name))
  for (const { cur } of (await LINES.all(change)).filter(hasWorker)) {
    const dispatch = cur && (await DISPATCHES.get(change, cur.dp))
    // The routing may have been rearranged since the dispatch, so the name decides.
    const named = dispatch?.steps.filter(({ name }) => name === log.step) ?? []
    const step = named.find(({ seq }) => seq === log.seq) ?? named[0]
    if (!dispatch || !step || dispatch.rt !== log.rt || !hasWorker(dispatch)) continue
    await advance(change, dispatch, step, log.qty)
    return dispatch.no
  }
  return undefined
}

/** Adds to one step of a line dispatch. The line follows, and is idle once every step has reached its plan. */
export async function advance(
  change: InCompany,
  dispatch: LineDispatch,
  step: LineDispatch['steps'][number],
  qty: number,
) {
  step.done = sum([step.done, qty])
  if (dispatch.steps.every(({ done, plan }) => done >= plan)) dispatch.st = '已完工'
  await DISPATCHES.put(change, dispatch)
  const line = await LINES.get(change, dispatch.lineId)
  if (line?.cur?.dp !== dispatch.no) return
  const cur = dispatch.st === '已完工' ? undefined : { ...line.cur, done: dispatchProgress(dispatch) }
  await LINES.put(change, { ...line, cur })
}

const isBy = ({ by }: ProcessLog, name: string) => by !== '—' && bareName(by) === bareName(name)
