/** What a step's dispatch takes over from its routing. */
import { stepUnit, wageOf, workedWage } from '../structure/routing-rules'
import type { Routing, RoutingStep } from '../structure/routings'
import type { StepDispatch } from './step-dispatches'

/** What a new dispatch takes from its step and its crew. */
export function dispatchOf(
  routing: Routing,
  step: RoutingStep,
  { qty, hours, members }: Pick<StepDispatch, 'qty' | 'hours' | 'members'>,
) {
  return {
    rt: routing.code,
    stepId: step.id,
    seq: step.seq,
    stepName: step.name,
    mode: step.mode,
    rate: step.rate,
    workMode: step.workMode,
    line: routing.lineId ?? '—',
    qty,
    unit: stepUnit(routing, step),
    reported: 0,
    members,
    hours,
    // Piece pay is shared by the workers; time pay is due to each of them, or without planned hours goes by the standard.
    wage: hours ? workedWage(step, qty, hours * members.length) : wageOf(step, qty),
  }
}
