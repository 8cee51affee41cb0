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

/** What the dispatches need of a report. `wo` is the work order that has taken its pieces, if any. */
type Counted = Pick<ProcessLog, 'rt' | 'stepId' | 'qty' | 'wo' | 'worker' | 'by'>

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

/** How many of a line's newest dispatches are looked through for the work order's. */
const LATELY = 20

type Theirs = Awaited<ReturnType<typeof isWorker>>

/** Whether a dispatch was handed out for another work order than the one whose pieces are reported. */
const isOther = ({ wo }: { wo?: string }, log: Counted) => Boolean(wo && log.wo && wo !== log.wo)

/** Fills the worker's oldest step dispatches first, and those of the pieces' own work order before the others. */
async function countOnSteps(change: InCompany, log: Counted, isTheirs: Theirs, orders: StepDispatch[]) {
  const fitting = orders.filter(
    (order) =>
      order.rt === log.rt &&
      order.stepId === log.stepId &&
      order.members.some(isTheirs) &&
      !isOther(order, log),
  )
  let left = log.qty
  let first: string | undefined
  for (const order of fitting.toSorted((a, b) => Number(!a.wo) - Number(!b.wo))) {
    const counted = Math.min(left, round(order.qty - order.reported, 6))
    if (counted <= 0) continue
    await STEP_DISPATCHES.put(change, { ...order, reported: round(order.reported + counted, 6) })
    left = round(left - counted, 6)
    first ??= order.no
  }
  return first
}

/** Counts on what was dispatched to the worker's line for the pieces' work order, or else on what the line is making now. */
async function countOnLine(change: InCompany, log: Counted, isTheirs: Theirs, lines: Line[]) {
  for (const { id, cur, members } of lines) {
    if (!members.some(isTheirs)) continue
    const open = (await LINE_DISPATCHES.all(change, { of: id, newest: LATELY })).filter(
      ({ st, rt, members }) => LINE_DISPATCH_STATES[st].open && rt === log.rt && members.some(isTheirs),
    )
    const dispatch =
      open.find(({ wo }) => wo && wo === log.wo) ??
      open.find((each) => each.no === cur?.dp && !isOther(each, log))
    const step = dispatch?.steps.find(({ id }) => id === log.stepId)
    if (!dispatch || !step) continue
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
