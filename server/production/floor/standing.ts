/** How far a work order has come at a step, by all ways in which somebody was given the work or has reported it. */
import { round, sum } from '../../../api/money'
import type { StepOrder } from '../../../api/production/floor/step-dispatches'
import { isNamed, isOpen } from '../../../api/production/orders/rules'
import { LINE_DISPATCH_STATES } from '../../../api/production/states'
import { operationsAt, stepUnit, inStepUnit } from '../../../api/production/structure/routing-rules'
import type { InCompany } from '../../base/lists'
import { type AtStep, isLoggedAt, type Meant, piecesOf } from '../orders/at-step'
import { asOwn } from '../orders/chained'
import { PROCESS_LOGS } from '../structure/process-logs'
import { LINE_DISPATCHES } from '../structure/records'
import { pickedFor } from './picked'
import { STEP_DISPATCHES } from './records'

/**
 * Line dispatches that are closed or name no work order drop out here, so `standingAt` compares
 * `wo` only among those that have one.
 */
const openAtLines = LINE_DISPATCHES.derived(({ wo, rt, steps, st }) =>
  wo && LINE_DISPATCH_STATES[st].open ? { wo, rt, steps } : undefined,
)

export async function standingAt(
  reading: InCompany,
  { routing, step }: AtStep,
  meant: Meant,
): Promise<Omit<StepOrder, 'isByRouting'>> {
  const unit = stepUnit(routing, step)
  // One of `order` and `chained` must be there; a chained order is first brought into the shape of
  // an own one.
  const order = meant.order ?? asOwn(meant.chained!)
  const { no, prod } = order
  const at = { routing, step }
  // If the order's unit can't be turned into the step's, `inOrder` gives 0 throughout: `qty` and
  // `plan` come out as 0, `done` is counted from the logs alone, and `apart` carries the order's
  // unit.
  const isApart = inStepUnit(at, order.qty, order.unit) === undefined
  const inOrder = (pieces: number) => inStepUnit(at, pieces, order.unit) ?? 0
  const here = operationsAt(order.ops, routing, step)
  const logs = (await PROCESS_LOGS.all(reading, { of: no })).filter((log) => isLoggedAt(log, step))
  const qty = inOrder(sum(here, (op) => op.qty) || order.qty)
  const done = here.length && !isApart ? inOrder(sum(here, (op) => op.done)) : piecesOf(logs, unit, at)

  const toPeople = (await STEP_DISPATCHES.open(reading)).filter(
    (each) => each.wo === no && each.rt === routing.code && each.stepId === step.id,
  )
  const toLines = (await openAtLines(reading))
    .filter((each) => each.wo === no && each.rt === routing.code)
    .flatMap(({ steps }) => steps.filter(({ id }) => id === step.id))
  // Only what is still outstanding counts as given, since the finished part is in `done` already.
  const given = [
    ...here.filter((op) => isNamed(op) && isOpen(op)).map((op) => inOrder(Math.max(0, op.qty - op.done))),
    ...toPeople.map((each) => each.qty - each.reported),
    ...toLines.map((each) => Math.max(0, each.plan - each.done)),
  ]
  // Operations that were added one by one needn't have the whole plan between them.
  const plan = Math.max(qty, inOrder(order.qty))
  // With 100 planned, 30 done and 50 given out, 20 are left. Handing out more than was planned
  // gives 0 instead of a negative number, and rounding to six places drops floating-point
  // remainders.
  const left = Math.max(0, round(plan - done - sum(given, (each) => each), 6))
  const apart = isApart ? order.unit : undefined
  return { no, prod, qty, done, left, apart, picked: await pickedFor(reading, no, step.ins) }
}
