/**
 * Reported pieces count on their worker's open dispatches at that step, whichever screen they came from. So a dispatch
 * never shows paid work as still to do, and nobody is led to report or pay it again.
 */
import { round, sum, takenInTurn } from '../../../api/money'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { StepDispatch } from '../../../api/production/floor/step-dispatches'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import {
  after,
  LINE_DISPATCH_STATES,
  STEP_DISPATCH_STATES,
  WORK_ORDER_STATES,
} from '../../../api/production/states'
import { dispatchProgress } from '../../../api/production/structure/line-rules'
import type { Line, LineDispatch } from '../../../api/production/structure/lines'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { instantOf } from '../../../api/times'
import { type Amount, inUnit } from '../../../api/warehouse/units'
import { firstIdAt } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { WORKORDERS } from '../orders/records'
import { LINE_DISPATCHES, LINES } from '../structure/records'
import { workMovesSince } from '../work-done/work-moves'
import { ON_DUTY, STEP_DISPATCHES } from './records'
import { isWorker } from './workers'

/** What the dispatches need of a report. `wo` is the work order that has taken its pieces, if any. */
type Counted = Pick<ProcessLog, 'rt' | 'stepId' | 'qty' | 'wo' | 'worker' | 'by'> & {
  /** What was dispatched after that time is other work. */
  until?: string
}

/**
 * Counts on the worker's own dispatches, and on what was dispatched to their line. `on` is the kind of the one on which the report
 * was made, which the caller moves itself. Answers how much on which.
 */
export async function countOnDispatches(change: InCompany, log: Counted, on?: 'line' | 'step') {
  const isTheirs = await isWorker(change, { id: log.worker ?? '', name: log.by })
  const own = await ownDispatches(change, log, isTheirs)
  const atLine = await atLineOf(change, log, isTheirs)
  const areApart = atLine && (await needsBoth(change, log, own, atLine))
  // What was reported on one of them is nothing that the other one waits for.
  if (on && areApart) return {}
  const counted = on === 'step' ? {} : await countOnSteps(change, own, log.qty)
  const left = areApart ? round(log.qty - sum(Object.values(counted)), 6) : log.qty
  if (!atLine || on === 'line' || left <= 0) return counted
  await advance(change, atLine.dispatch, atLine.step, left)
  return { ...counted, [atLine.dispatch.no]: left }
}

type IsTheirs = Awaited<ReturnType<typeof isWorker>>

const ownDispatches = async (reading: InCompany, log: Counted, isTheirs: IsTheirs) =>
  (await STEP_DISPATCHES.open(reading)).filter(
    ({ rt, stepId, members, ...order }) =>
      rt === log.rt && stepId === log.stepId && members.some(isTheirs) && !isOther(order, log),
  )

/** How long so much of the work takes by the worker's own dispatch; nothing where none has planned that. */
export async function plannedHours(reading: InCompany, log: Counted) {
  const isTheirs = await isWorker(reading, { id: log.worker ?? '', name: log.by })
  const planned = (await ownDispatches(reading, log, isTheirs)).find(({ hours }) => hours)
  return planned && round((planned.hours * planned.members.length * log.qty) / planned.qty)
}

/** What was dispatched to the worker, or else to their line. */
export async function dispatchedTo(reading: InCompany, log: Counted): Promise<Amount | undefined> {
  const isTheirs = await isWorker(reading, { id: log.worker ?? '', name: log.by })
  const own = await ownDispatches(reading, log, isTheirs)
  const [first] = own
  if (first) return { qty: sum(own, ({ qty }) => qty), unit: first.unit }
  return (await atLineOf(reading, log, isTheirs))?.dispatch
}

/** How much of a dispatch one of its workers has reported, on whatever screen. */
export async function reportedOn(reading: InCompany, order: StepDispatch, worker: string) {
  const { no, rt, stepId, date, at = date } = order
  const since = { id: firstIdAt(instantOf(at)), step: stepCode(rt, { id: stepId }), worker }
  return sum(await workMovesSince(reading, since), ({ dispatches }) => dispatches[no] ?? 0)
}

/** How many of a line's newest dispatches are looked through for the work order's. */
const LATELY = 20

/** Whether a dispatch was handed out for another work order than the one whose pieces are reported. */
const isOther = ({ wo, date, at = date }: Pick<StepDispatch, 'wo' | 'date' | 'at'>, log: Counted) =>
  Boolean(wo && log.wo && wo !== log.wo) || (log.until !== undefined && at > log.until)

/** Fills the oldest dispatches first, and those of the pieces' own work order before the others. */
async function countOnSteps(change: InCompany, orders: StepDispatch[], qty: number) {
  const inTurn = orders.toSorted((a, b) => Number(!a.wo) - Number(!b.wo))
  const counted = takenInTurn(
    qty,
    inTurn.map((order) => order.qty - order.reported),
  )
  const on: Record<string, number> = {}
  for (const [at, order] of inTurn.entries()) {
    if (!counted[at]) continue
    await keepReported(change, { ...order, reported: round(order.reported + counted[at], 6) })
    on[order.no] = counted[at]
  }
  return on
}

/** A dispatch begins with its first report. It ends once all is reported and its workers have checked out. */
export async function keepReported(change: InCompany, order: StepDispatch) {
  const { rt, stepId, qty, reported, members } = order
  const code = stepCode(rt, { id: stepId })
  const isManned = (await ON_DUTY.all(change)).some(
    (duty) => duty.code === code && members.some(({ id }) => id === duty.worker),
  )
  const open = after(STEP_DISPATCH_STATES, order.st, 'reopens')
  const event = reported >= qty && !isManned ? 'ends' : reported ? 'begins' : 'unbegun'
  await STEP_DISPATCHES.put(change, { ...order, st: after(STEP_DISPATCH_STATES, open, event) })
}

interface AtLine {
  dispatch: LineDispatch
  step: LineDispatch['steps'][number]
}

/** What was dispatched to the worker's line for the pieces' work order, or else what the line is making now. */
async function atLineOf(reading: InCompany, log: Counted, isTheirs: IsTheirs): Promise<AtLine | undefined> {
  for (const { id, cur, members } of await LINES.all(reading)) {
    if (!members.some(isTheirs)) continue
    const open = (await LINE_DISPATCHES.all(reading, { of: id, newest: LATELY })).filter(
      ({ st, rt, members, ...each }) =>
        LINE_DISPATCH_STATES[st].open && rt === log.rt && members.some(isTheirs) && !isOther(each, log),
    )
    const dispatch = open.find(({ wo }) => wo && wo === log.wo) ?? open.find(({ no }) => no === cur?.dp)
    const step = dispatch?.steps.find(({ id }) => id === log.stepId)
    if (dispatch && step) return { dispatch, step }
  }
  return undefined
}

/** Whether the work order needs what was dispatched to the worker and to their line: then they are different pieces. */
async function needsBoth(
  reading: InCompany,
  { wo }: Counted,
  own: readonly StepDispatch[],
  { dispatch, step }: AtLine,
) {
  const order = wo && dispatch.wo === wo ? await WORKORDERS.get(reading, wo) : undefined
  const planned = order && inUnit(order.qty, order.unit, dispatch.unit)
  const given = sum(own, (each) => (each.wo === wo ? each.qty : 0))
  return Boolean(planned && given && given + step.plan <= (planned * step.plan) / dispatch.qty)
}

/** Takes a mistyped report off the dispatches on which it has counted. What is missing there now is open again. */
export async function uncountOnDispatches(change: InCompany, stepId: number, on: Record<string, number>) {
  for (const [no, counted] of Object.entries(on)) await countOnDispatch(change, { no, stepId }, -counted)
}

/** Counts what was reported on this very dispatch, or takes it off. */
export async function countOnDispatch(
  change: InCompany,
  { no, stepId }: { no: string; stepId: number },
  qty: number,
) {
  const order = await STEP_DISPATCHES.get(change, no)
  if (order) {
    const isOpen = STEP_DISPATCH_STATES[order.st].open
    // Whoever ended it has said that all of it was done.
    const reported = round((isOpen ? order.reported : order.qty) + qty, 6)
    return keepReported(change, { ...order, reported })
  }
  const dispatch = await LINE_DISPATCHES.get(change, no)
  const step = dispatch?.steps.find(({ id }) => id === stepId)
  return dispatch && step && advance(change, dispatch, step, qty)
}

/**
 * Adds to one step of a line dispatch, or takes off it. The line follows, and is idle once every step has reached its plan.
 */
export async function advance(
  change: InCompany,
  dispatch: LineDispatch,
  step: LineDispatch['steps'][number],
  qty: number,
) {
  step.done = sum([step.done, qty])
  if (isComplete(dispatch)) dispatch.st = after(LINE_DISPATCH_STATES, dispatch.st, 'ends')
  else if (qty < 0) dispatch.st = after(LINE_DISPATCH_STATES, dispatch.st, 'reopens')
  await LINE_DISPATCHES.put(change, dispatch)
  const line = await LINES.get(change, dispatch.lineId)
  if (line && (line.cur ? line.cur.dp === dispatch.no : qty < 0))
    await LINES.put(change, { ...line, cur: shownAtLine(dispatch) })
}

const isComplete = ({ steps }: LineDispatch) => steps.every(({ done, plan }) => done >= plan)

const shownAtLine = (dispatch: LineDispatch): Line['cur'] =>
  LINE_DISPATCH_STATES[dispatch.st].open
    ? { prod: dispatch.prod, qty: dispatch.qty, dp: dispatch.no, done: dispatchProgress(dispatch) }
    : undefined

/**
 * Colleagues may finish what was dispatched to a line. The line is free as soon as its work order is finished, and the
 * dispatch ends once the goods were received, since its steps can be reported until then. Where a mistake had finished the
 * order, the line goes on.
 */
export async function followOrder(change: InCompany, { no, st, inDone }: WorkOrder) {
  const isFinished = !WORK_ORDER_STATES[st].open
  for (const line of await LINES.all(change)) {
    const ofLine = await LINE_DISPATCHES.all(change, { of: line.id, newest: LATELY })
    const unfinished = ofLine.filter((dispatch) => dispatch.wo === no && !isComplete(dispatch))
    for (const dispatch of unfinished) {
      const st = after(LINE_DISPATCH_STATES, dispatch.st, isFinished ? 'ends' : 'reopens')
      if (!isFinished || inDone) await LINE_DISPATCHES.put(change, { ...dispatch, st })
      const isShown = line.cur?.dp === dispatch.no
      if (isFinished ? isShown : !line.cur)
        await LINES.put(change, { ...line, cur: shownAtLine({ ...dispatch, st }) })
    }
  }
}
