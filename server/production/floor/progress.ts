/**
 * Reported pieces count on their worker's open dispatches at that step, whichever screen they came from. So a dispatch
 * never shows paid work as still to do, and nobody is led to report or pay it again.
 */
import { round, sum } from '../../../api/money'
import type { StepDispatch } from '../../../api/production/floor/step-dispatches'
import { LINE_DISPATCH_STATES } from '../../../api/production/states'
import { dispatchProgress } from '../../../api/production/structure/line-rules'
import type { Line, LineDispatch } from '../../../api/production/structure/lines'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { InCompany } from '../../base/lists'
import { LINE_DISPATCHES, LINES } from '../structure/records'
import { STEP_DISPATCHES } from './records'
import { isWorker } from './steps'

/** What a report tells of the work. */
type Counted = Pick<ProcessLog, 'rt' | 'stepId' | 'qty' | 'worker' | 'by'>

/** Counts on all dispatches but those of the kind that the caller moves itself. Answers the first one's number. */
export async function countOnDispatches(change: InCompany, log: Counted, moved?: 'line' | 'step') {
  const [isTheirs, orders, lines] = await Promise.all([
    isWorker(change, { id: log.worker ?? '', name: log.by }),
    moved === 'step' ? [] : STEP_DISPATCHES.open(change),
    moved === 'line' ? [] : LINES.all(change),
  ])
  const ofStep = await countOnSteps(change, log, isTheirs, orders)
  const ofLine = await countOnLine(change, log, isTheirs, lines)
  return ofStep ?? ofLine
}

type Theirs = Awaited<ReturnType<typeof isWorker>>

/** Fills the worker's oldest step dispatches first. */
async function countOnSteps(change: InCompany, log: Counted, isTheirs: Theirs, orders: StepDispatch[]) {
  let left = log.qty
  let first: string | undefined
  for (const order of orders) {
    if (order.rt !== log.rt || order.stepId !== log.stepId || !order.members.some(isTheirs)) continue
    const counted = Math.min(left, round(order.qty - order.reported, 6))
    if (counted <= 0) continue
    await STEP_DISPATCHES.put(change, { ...order, reported: round(order.reported + counted, 6) })
    left = round(left - counted, 6)
    first ??= order.no
  }
  return first
}

/** Counts on what the worker's line is making now. */
async function countOnLine(change: InCompany, log: Counted, isTheirs: Theirs, lines: Line[]) {
  for (const { cur, members } of lines) {
    if (!cur || !members.some(isTheirs)) continue
    const dispatch = await LINE_DISPATCHES.get(change, cur.dp)
    const step = dispatch?.steps.find(({ id }) => id === log.stepId)
    if (!dispatch || !step || dispatch.rt !== log.rt || !dispatch.members.some(isTheirs)) continue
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
  await LINE_DISPATCHES.put(change, dispatch)
  const line = await LINES.get(change, dispatch.lineId)
  if (line?.cur?.dp !== dispatch.no) return
  const cur = LINE_DISPATCH_STATES[dispatch.st].open && { ...line.cur, done: dispatchProgress(dispatch) }
  await LINES.put(change, { ...line, cur })
}
