/** What a step's dispatch takes over from its routing. */
import { lineOfRouting, stepMeant, stepUnit, wageOf, workedWage } from '../structure/routing-rules'
import type { Routing, RoutingStep } from '../structure/routings'
import type { StepDispatch } from './step-dispatches'

/** The step of a dispatch, as the routing has it now. */
export function dispatchedStep(routing: Routing, { stepId: id, seq, stepName: name }: StepDispatch) {
  return stepMeant(routing, { id, seq, name })
}

/** Piece pay is shared by the workers; time pay is due to each of them, or without planned hours goes by the standard. */
function plannedWage(step: RoutingStep, qty: number, hours: number, workers: number) {
  return hours ? workedWage(step, qty, hours * workers) : wageOf(step, qty)
}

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
    line: lineOfRouting(routing),
    qty,
    unit: stepUnit(routing, step),
    reported: 0,
    members,
    hours,
    wage: plannedWage(step, qty, hours, members.length),
  }
}
