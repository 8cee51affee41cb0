/**
 * On which work order a step's pieces count. Somebody reports 40 shelves at the cutting of their routing and names no work order:
 * they count on the one that makes shelves and has cutting left. Where two do, the user has to choose.
 */
import type { Stamps } from '../../../api/lists'
import type { Stored } from '../../../api/records'
import { round, sum } from '../../../api/money'
import { isOpen, sharesOf } from '../../../api/production/orders/rules'
import type { Operation } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import {
  operationsAt,
  routingsOf,
  stepOfOperation,
  stepUnit,
  inStepUnit,
} from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { dayText } from '../../../api/times'
import { inUnit } from '../../../api/warehouse/units'
import { refuse } from '../../base/refusal'
import type { InCompany } from '../../base/lists'
import { CHAIN_WORK } from '../../sales/orders/records'
import { PROCESS_LOGS } from '../structure/process-logs'
import { ROUTINGS } from '../structure/records'
import { asOwn, chainedOf } from './chained'
import { lastFinished, unfinishedWorkOrders, workOrderOf, WORKORDERS } from './records'
import { refuseStopped } from './stopped'

export interface AtStep {
  routing: Routing & Partial<Stamps>
  step: RoutingStep
}

type Order = Stored<'workOrders'>

interface OrderAtStep {
  order: Order
  /** Its product is made by the step's routing. Of the others nobody knows, so only a user can say that it is. */
  isKnown: boolean
}

/** Chosen in place of a work order's number, for work that belongs to none. Where nothing was chosen, the only one that fits is meant. */
export const NO_ORDER = ''

/** Stands in the log where a report pays nobody. */
export const NOBODY = '—'
/** How many of the newest finished work orders are looked through for pieces that nobody was paid for. */
const LATELY = 50

/** Pieces may be reported after a weekend. */
const WEEKEND = 3

/**
 * The work orders on which a step's pieces can count: first those on which it ended lately, until its pieces are paid, and then, newest
 * first, those with an open operation there or without any operations. Orders whose routing isn't known come last.
 */
async function ordersAt(reading: InCompany, at: AtStep): Promise<OrderAtStep[]> {
  const isRecent = ({ last = '' }: Order) => last >= dayText(-WEEKEND)
  const orders = [...(await unfinishedWorkOrders(reading)), ...(await lastFinished(reading, LATELY))].filter(
    (order) => (!order.rt || order.rt === at.routing.code) && (isOpenHere(order, at) || isRecent(order)),
  )
  const routings = await routingsNeeded(reading, orders)
  const found: (OrderAtStep & { isOver: boolean })[] = []
  for (const order of orders) {
    const isMade = isMadeBy(order, at.routing, routings)
    const isOver = !isOpenHere(order, at)
    const fits = isOver ? isMade && (await paidAt(reading, order, { at })).unpaid > 0 : isMade !== false
    if (fits) found.push({ order, isKnown: isMade === true, isOver })
  }
  const place = ({ isKnown, isOver }: (typeof found)[number]) => (isKnown ? Number(!isOver) : 2)
  return found.toSorted((a, b) => place(a) - place(b)).map(({ order, isKnown }) => ({ order, isKnown }))
}

/** A work order of production, or one of the sales chain. */
export interface AnyOrder {
  /** Its number. */
  wo?: string
  order?: Order
  chained?: Stored<'chainWorkOrders'>
}

/** The work orders of production and of the sales chain on which a step's pieces can count. */
export async function allOrdersAt(
  reading: InCompany,
  at: AtStep,
): Promise<(AnyOrder & { isKnown: boolean })[]> {
  const own = (await ordersAt(reading, at)).map((each) => ({ ...each, wo: each.order.no }))
  const open = (await CHAIN_WORK.open(reading)).toReversed()
  const routings = open.length ? await ROUTINGS.all(reading) : []
  const chained = open.filter((work) => isMadeBy(asOwn(work), at.routing, routings))
  return [...own, ...chained.map((chained) => ({ wo: chained.wo_no, chained, isKnown: true }))]
}

/** Those of them that are surely made by the step's routing. */
const fittingAt = async (reading: InCompany, at: AtStep) =>
  (await allOrdersAt(reading, at)).filter(({ isKnown }) => isKnown)

/** The work order of that number, production's own or one of the sales chain. */
export async function orderNamed(reading: InCompany, wo: string): Promise<AnyOrder> {
  const chained = await chainedOf(reading, wo)
  return chained ? { wo, chained } : { wo, order: await workOrderOf(reading, wo) }
}

/** The only work order on which a step's pieces can count. */
export async function onlyOrderAt(reading: InCompany, at: AtStep): Promise<AnyOrder> {
  const [only, another] = await fittingAt(reading, at)
  return (!another && only) || {}
}

/** The work order that somebody has chosen, or else the only one that fits. Of several, only the user knows. */
export async function orderMeant(change: InCompany, at: AtStep, wo: string | undefined): Promise<AnyOrder> {
  if (wo === NO_ORDER) return {}
  if (wo) return orderChosen(change, at, wo)
  const [only, another] = await fittingAt(change, at)
  if (another) refuse('本工序有多张工单在做，请选择关联工单')
  return only ?? {}
}

/** Refuses a work order that has nothing to do with the step. One that is full by now still takes the report, and it is paid. */
async function orderChosen(change: InCompany, at: AtStep, wo: string): Promise<AnyOrder> {
  const { routing, step } = at
  const refuseOther = (prod: string) =>
    refuse(`工单 ${wo}（${prod}）没有工序「${step.name}」，请重新选择关联工单`)
  const chained = await chainedOf(change, wo)
  if (chained) {
    const isMade = isMadeBy(asOwn(chained), routing, await ROUTINGS.all(change))
    return isMade ? { wo, chained } : refuseOther(chained.product_name)
  }
  const order = await workOrderOf(change, wo)
  const isMade = isMadeBy(order, routing, await routingsNeeded(change, [order]))
  if (isMade === false || !passes(order, at)) refuseOther(order.prod)
  // Where nobody knew by which routing it is made, somebody has now said so.
  return { wo, order: isMade ? order : await WORKORDERS.put(change, { ...order, rt: routing.code }) }
}

/** The number of the work order for which somebody is dispatched. It stays so, whatever else is made there later. */
export async function orderDispatchedTo(change: InCompany & { body: { wo?: string } }, at: AtStep) {
  const meant = await orderMeant(change, at, change.body.wo)
  await refuseStopped(change, meant)
  // While none fits, the reports find the one that does by then.
  return meant.wo ?? change.body.wo
}

/** The step of a routing, also where it was removed since. */
export async function stepAt(reading: InCompany, rt: string, id?: number): Promise<AtStep | undefined> {
  const routing = await ROUTINGS.get(reading, rt)
  const step = [...(routing?.steps ?? []), ...(routing?.removed ?? [])].find((each) => each.id === id)
  return routing && step && { routing, step }
}

/** The routing's step at which a work order's operation is done. */
export async function stepOfOrder(
  reading: InCompany,
  order: Order,
  op: Pick<Operation, 'name' | 'step'>,
): Promise<AtStep | undefined> {
  return stepOfOperation(await routingsFor(reading, order, op), order, op)
}

/** The routings that tell how an order, or an operation of it, is made: the one that was chosen for it, or else all. */
export async function routingsFor(reading: InCompany, { rt }: Order, { step }: Pick<Operation, 'step'> = {}) {
  const own = rt && (step?.rt ?? rt) === rt ? await ROUTINGS.get(reading, rt) : undefined
  return own ? [own] : ROUTINGS.all(reading)
}

/** All routings, where an order names none and goes by its product. */
const routingsNeeded = async (reading: InCompany, orders: readonly Order[]) =>
  orders.every(({ rt }) => rt) ? [] : ROUTINGS.all(reading)

/** Whether the order is made by this routing; nothing where nobody knows by which. */
function isMadeBy(
  { rt, prod, ops }: Pick<Order, 'rt' | 'prod' | 'ops'>,
  { code }: Routing,
  routings: readonly Routing[],
) {
  const codes = rt
    ? [rt]
    : [...ops.flatMap(({ step }) => step?.rt ?? []), ...routingsOf(routings, prod).map((each) => each.code)]
  return codes.length ? codes.includes(code) : undefined
}

/** Whether there is work left at the step. */
export function isOpenHere(order: Order, at: AtStep) {
  if (!WORK_ORDER_STATES[order.st].open) return false
  const here = operationsAt(order.ops, at.routing, at.step)
  return here.length ? here.some(isOpen) : passes(order, at)
}

/** Whether the order's pieces pass the step. One without operations passes all of its routing. */
function passes({ ops, rt }: Order, { routing, step }: AtStep) {
  if (!ops.length || operationsAt(ops, routing, step).length) return true
  // The routing has gained the step since the order was dispatched.
  return rt === routing.code && ops.every((op) => (op.step?.id ?? 0) < step.id)
}

/** Where a work order is reported on: at a routing's step, or at an operation that no routing knows. */
interface Place {
  at?: AtStep
  op?: Operation
  name?: string
}

/** The operations of the work order that are done there. */
export const sharesAt = (order: Order, { at, op }: Place) =>
  at ? operationsAt(order.ops, at.routing, at.step) : op ? sharesOf(order, op) : []

/**
 * By which reports somebody was paid there, and for how many pieces nobody was: `lacking` of the plan, and `unpaid` of those that
 * have passed. Of 100 planned, 60 have passed and 40 were paid for: 60 are lacking, and 20 are unpaid.
 */
export async function paidAt(reading: InCompany, order: Order, place: Place) {
  const { at, name = at?.step.name ?? '' } = place
  const here = sharesAt(order, place)
  const plan = sum(here, ({ qty }) => qty) || order.qty
  const finished = (plan * order.done) / order.qty
  // Nobody knows how many pieces have passed an operation that was ended without a report, so its plan stands in.
  const passed =
    Math.max(
      finished,
      sum(here, ({ done }) => done),
    ) || plan
  const logs = (await PROCESS_LOGS.all(reading, { of: order.no })).filter(
    (log) => isLoggedAt(log, { id: at?.step.id, name }) && log.by !== NOBODY,
  )
  const paid = piecesOf(logs, at ? stepUnit(at.routing, at.step) : order.unit, at)
  // Where the order's unit can't be converted to the step's, the order takes what is reported.
  const unpaidOf = (pieces: number) =>
    round((at ? (inStepUnit(at, pieces, order.unit) ?? Infinity) : pieces) - paid, 6)
  return { logs, lacking: Math.max(0, unpaidOf(plan)), unpaid: unpaidOf(passed) }
}

/** Whether a report was about this step, or about an operation of this name that no routing knows. */
export const isLoggedAt = ({ stepId, step }: ProcessLog, at: { id?: number; name: string }) =>
  stepId && at.id ? stepId === at.id : step === at.name

/**
 * The sum of the logs in that unit, which is the step's own where they are `at` one. What can't be converted to it is
 * left out.
 */
export function piecesOf(logs: readonly ProcessLog[], unit: string, at?: AtStep) {
  const isOwn = at && stepUnit(at.routing, at.step) === unit
  const converted = ({ qty, unit: logged }: ProcessLog) =>
    isOwn && logged !== unit ? inStepUnit(at, qty, logged) : inUnit(qty, logged, unit)
  return sum(logs, (log) => converted(log) ?? 0)
}
