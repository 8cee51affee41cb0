/** What reported work belongs to: a work order and its operation, one of the chain's, another record, or nothing. */
import type { Stored } from '../../../api/records'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { Reporter } from '../../../api/production/floor/steps'
import { isSameStep, lastOf } from '../../../api/production/orders/rules'
import type { Operation } from '../../../api/production/orders/work-orders'
import type { Teller } from '../../../api/production/structure/process-logs'
import {
  inStepUnit,
  isLastStep,
  operationsAt,
  routingsOfOrder,
  stepUnit,
} from '../../../api/production/structure/routing-rules'
import type { StepInput } from '../../../api/production/structure/routings'
import { type Amount, measureOf, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import {
  type AtStep,
  type AnyOrder,
  onlyOrderAt,
  orderMeant,
  orderNamed,
  routingsFor,
  stepOfOrder,
} from '../orders/at-step'
import { operationFor, withRest } from '../orders/handed-out'
import { WHOLE_ORDER } from './daily-output'
import type { Pay } from './wages'

type Order = Stored<'workOrders'>

/** What a report says of where its work belongs. */
export interface Named {
  /** The routing's step, or the name of an operation that no routing knows. Without it, the work order as a whole. */
  at?: AtStep | string
  /** The work order's number, or `NO_ORDER`. Without either, it is the only one that fits; of several, the user has to choose. */
  wo?: string
  /** The id of the work order's operation, where the report is about one. */
  op?: number
  /** Whom it pays; without it, nobody. */
  by?: Reporter
  /** The dispatch on which the work was reported. The caller adds the pieces to it. */
  dispatch?: { of: 'line' | 'step'; no: string }
  /**
   * Another record to which the caller adds the pieces: how many of them it has finished, and what its machines ran. `op` is
   * the work order's operation that was ended by hand.
   */
  record?: { no: string; finished: number; op?: number; hours?: number; kwh?: number }
}

export interface Work extends Named {
  qty: number
  bad?: number
  /** In which it counts: without it, in the step's unit. */
  unit?: string
  /** The hours really worked. Without them, time pay goes by the step's standard hours. */
  hours?: number
  machine?: string
  /** What it takes off the line-side store. Without it, what was picked for its work order. */
  inputs?: StepInput[]
  /** The material that its worker has named. The caller draws what `BookedWork` tells of it. */
  named?: StepInput[]
  /** When it was reported and by whom, where that wasn't now and by the caller. */
  day?: string
  filedBy?: number
  /** The id of a worker's report that a manager has confirmed. */
  report?: number
  /** What it was promised when it was reported. Without it, it earns by today's prices. */
  pay?: Pay
  /** The mistyped report in whose place it is entered. */
  corrects?: Stored<'procLogs'>
}

/** Work as it is entered: by whom, and with its pieces in the unit of its step. */
export type Entered = Work & Required<Pick<Work, 'bad' | 'unit'>> & Teller

export interface Target extends AnyOrder {
  /** Its operation, where it is one of production's own. */
  op?: Operation
  /** That operation has left the work order since: its pieces are paid, and move the order no more. */
  isGone?: boolean
  /** The routing's step, where the work is done at one. */
  at?: AtStep
  /** What the step or the operation is called. A whole order has none. */
  name: string
  /** The step's key in the sums of the day. */
  key: string
}

export async function targetOf(change: InCompany, work: Named & Pick<Work, 'corrects'>): Promise<Target> {
  const { wo, order: found, chained } = await orderOf(change, work)
  const { corrects } = work
  const order = found && !corrects ? await withRest(change, found, placeIn(found, work), work.by) : found
  const last = work.at ? WHOLE_ORDER : await lastPlace(change, order)
  // Whoever has made a whole order is paid for its last step.
  const isWhole = work.by && !work.op && order && typeof last === 'object'
  const given = isWhole && inStepUnit(last, 1, order.unit) ? last : work.at
  // A corrected report stays where it was, unless the work was somebody else's.
  const isSame = corrects && work.op && (corrects.worker ?? '') === (work.by?.id ?? '')
  const op = order && operationOf(order, { ...work, at: given, by: isSame ? undefined : work.by })
  const called = op?.name ?? (typeof given === 'string' ? given : '')
  const meant = order && called ? await stepOfOrder(change, order, op ?? { name: called }) : undefined
  const at = typeof given === 'object' ? given : meant
  const name = at?.step.name ?? called
  const key = stepKey(name ? (at ?? name) : last)
  const isGone = Boolean(order && work.op && !op)
  return { order, op, isGone, chained, wo, at, name, key }
}

async function orderOf(
  change: InCompany,
  { at, wo, op, dispatch, record, corrects }: Named & Pick<Work, 'corrects'>,
): Promise<AnyOrder> {
  if (record) return {}
  const isAtStep = typeof at === 'object'
  // An operation, a dispatch and an earlier report know their work order, in whatever state that is by now.
  if (wo && (op || dispatch || corrects || !isAtStep)) return orderNamed(change, wo)
  if (!isAtStep) return {}
  // Nobody can be asked who ends a dispatch, so of several it takes none.
  return dispatch && wo === undefined ? onlyOrderAt(change, at) : orderMeant(change, at, wo)
}

/** The operation on which the pieces count. */
export function operationOf(order: Order, work: Named): Operation | undefined {
  const { here, named } = placeIn(order, work)
  return operationFor(here, work.by, named)
}

/** The operations at the step of the work, and the one that its user has named. */
function placeIn({ ops }: Order, { at, op }: Named): { here: Operation[]; named?: Operation } {
  // It may have been taken out, and put in again.
  const named = op ? (ops.find(({ id }) => id === op) ?? ops.find(({ name }) => name === at)) : undefined
  if (named) return { here: ops.filter((each) => isSameStep(each, named)), named }
  return { here: !op && typeof at === 'object' ? operationsAt(ops, at.routing, at.step) : [] }
}

/** Whether what passes there has left the work order. One that has operations passes no others, whatever its routing says. */
export const isAtEnd = ({ ops, qty }: Order, { op, at, isGone }: Pick<Target, 'op' | 'at' | 'isGone'>) =>
  op
    ? lastOf({ ops, qty }).includes(op)
    : !isGone && (!at || (isLast(at) && (!ops.length || operationsAt(ops, at.routing, at.step).length > 0)))

export const isLast = ({ routing, step }: AtStep) => isLastStep(routing, step)

/** How much of the product one of a step's own pieces is: five cups, where it weighs a kilogram of milk. */
export function productOf(at: AtStep): Amount {
  const { base } = at.routing
  const unit = at.routing.unit || '件'
  const batch = inStepUnit(at, base, unit)
  const own = stepUnit(at.routing, at.step)
  return batch
    ? { qty: (piecesIn(unit) * base) / batch, unit: measureOf(unit) }
    : { qty: piecesIn(own), unit: measureOf(own) }
}

export const stepKey = (at: AtStep | string) =>
  typeof at === 'string' ? at : stepCode(at.routing.code, at.step)

/** The pieces of a whole work order are those of its last operation. */
async function lastPlace(reading: InCompany, order?: Order): Promise<AtStep | string> {
  if (!order) return WHOLE_ORDER
  const last = order.ops.at(-1)
  if (last) return (await stepOfOrder(reading, order, last)) ?? last.name
  const [routing] = routingsOfOrder(await routingsFor(reading, order), order)
  return routing ? { routing, step: routing.steps.at(-1)! } : WHOLE_ORDER
}
