/** What follows from a work order: its presets, its progress, and its place on the time axis. */
import { exact, percent, round, sum, NUMBER, typedNumber } from '../../money'
import { bareName } from '../../names'
import { DAY, instantOf } from '../../times'
import { inUnit } from '../../warehouse/units'
import { OPERATION_STATES, WORK_ORDER_STATES } from '../states'
import type { Operation, WorkOrder } from './work-orders'

export const USUAL_OPERATIONS = ['印刷', '烫金', '模切', '装订', '质检', '包装']

type Counted = { done: number; qty: number }

/** A whole percentage, not capped. */
export const percentDone = ({ done, qty }: Counted) => percent(done, qty)

/** What is done after a report: never more than the plan. */
export const doneAfter = ({ done, qty }: Counted, reported: number) =>
  Math.min(round(done + reported, 6), qty)

type Spoilt = Pick<WorkOrder, 'qty' | 'bad' | 'ops'>

/** Whether both are done at one step. A routing may have another one of that name, such as a second sanding. */
export const isSameStep = (one: Operation, other: Operation) =>
  one.step && other.step
    ? one.step.rt === other.step.rt && one.step.id === other.step.id
    : one.name === other.name

/**
 * Several workers who share an operation have one at that step each, with their part of the plan. One with a plan of its own,
 * such as a second run, is another operation.
 */
export function sharesOf({ qty, ops }: Pick<Spoilt, 'qty' | 'ops'>, op: Operation) {
  const shares = ops.filter((each) => isSameStep(each, op))
  // What was ended early has left the rest to the others.
  const taken = sum(shares, ({ ended, done, qty }) => (ended === undefined ? qty : done || qty))
  return taken <= qty ? shares : [op]
}

/** How many pieces are planned there for all who share an operation. */
export function plannedAt(order: Pick<Spoilt, 'qty' | 'ops'>, op: Operation) {
  const planned = sum(sharesOf(order, op), ({ qty }) => qty)
  // What was ended early is planned anew at another one. An operation alone may count in sheets.
  return planned === op.qty ? planned : Math.min(planned, order.qty)
}

/**
 * How far a work order is, in percent. While it is being made, all of its operations tell: of two, the first is half of the work.
 * Every screen asks this.
 */
export function progressOf(order: Pick<WorkOrder, 'qty' | 'done' | 'ops' | 'st'>) {
  const { ops, st } = order
  if (!ops.length || !WORK_ORDER_STATES[st].open) return percentDone(order)
  // Those who share an operation have their parts of it.
  const shareOf = (op: Operation, pieces: number) => pieces / plannedAt(order, op)
  return percent(
    sum(ops, (op) => shareOf(op, isOpen(op) ? op.done : op.qty)),
    sum(ops, (op) => shareOf(op, op.qty)),
  )
}

/** The last operation of a work order, which all of its workers share. What has passed it is done. */
export const lastOf = ({ qty, ops }: Pick<Spoilt, 'qty' | 'ops'>) =>
  ops.slice(-1).flatMap((op) => sharesOf({ qty, ops }, op))

/**
 * How many of a work order's pieces were spoilt, in all or at `some` of its operations. The last one counts the pieces
 * themselves. An earlier one may count in sheets, so there the share of its plan is taken.
 */
export function spoiltOf(order: Spoilt, some = order.ops) {
  const last = lastOf(order)
  const piecesOf = (op: Operation) => (last.includes(op) ? 1 : order.qty / plannedAt(order, op))
  return sum([order.bad ?? 0, ...some.map((op) => (op.bad ? op.bad * piecesOf(op) : 0))])
}

/** How many pieces a work order will have made. One that has ended may have handed out more of its plan since. */
export function madeInAll(order: Spoilt & Pick<WorkOrder, 'done' | 'st' | 'inDone'>) {
  const { qty, done, st, inDone } = order
  const most = qty - spoiltOf(order)
  if (WORK_ORDER_STATES[st].open) return most
  const handedOut = sum(lastOf(order), (op) => (isOpen(op) ? op.qty : op.done))
  return inDone ? done : Math.max(done, Math.min(handedOut, most))
}

/**
 * How many of a work order's pieces may come into a store: those that are done, and those that have only begun their way, as they may have
 * to be plated before they are packed.
 */
export const storable = (order: Spoilt & Pick<WorkOrder, 'done'>) => Math.max(order.done, ...passed(order))

/** How many good pieces have passed each of its operations. */
export const passed = (order: Spoilt) =>
  order.ops.map((op, at) => {
    const share = sum(sharesOf(order, op), (own) => own.done) / plannedAt(order, op)
    return exact(order.qty * share - spoiltOf({ ...order, bad: 0 }, order.ops.slice(at + 1)))
  })

/** How many of its pieces have come into a store before they are done. */
export const storedEarly = ({ st, done, receipt }: Pick<WorkOrder, 'st' | 'done' | 'receipt'>) =>
  WORK_ORDER_STATES[st].open ? Math.max(0, exact((receipt?.qty ?? 0) - done)) : 0

/** Whether somebody is responsible for it. */
export const isNamed = ({ owner, ownerId }: Pick<Operation, 'owner' | 'ownerId'>) =>
  Boolean(ownerId || bareName(owner) !== '—')

/** Whether something is left to do at the operation. */
export const isOpen = ({ st }: Pick<Operation, 'st'>) => OPERATION_STATES[st].open === true

/** Whether a work order has ended before all of it was made. */
export const endedShort = (order: WorkOrder) =>
  !WORK_ORDER_STATES[order.st].open && order.done + spoiltOf(order) < order.qty

/** The one operation of a work order that is being worked on. */
export const isRunning = (op: Pick<Operation, 'st'>) => isOpen(op) && OPERATION_STATES[op.st].begun === true

export const firstWord = (product: string) => product.trim().split(/\s/)[0]!

export const takesGoods = ({ type, bad }: { type: string; bad: boolean }) =>
  !bad && (type === '成品' || type === '车间')

/**
 * The number and the unit of a sales order's quantity text. "20 万副" counts in 万副, but "1.5 万副" is 15,000 副, so that a
 * plan is a whole number. `part` is a part of that quantity, to be answered in its place.
 */
export function quantityOf(text: string, part?: number): { qty?: number; unit: string } {
  const [number] = new RegExp(NUMBER).exec(text) ?? []
  const unit = text.replace(number ?? '', '').trim()
  const read = number ? typedNumber(number) : NaN
  if (Number.isNaN(read)) return { unit: unit || '件' }
  const qty = part ?? read
  if (!Number.isInteger(read) && unit.startsWith('万'))
    return { qty: exact(qty * 10_000), unit: unit.slice(1).trim() || '件' }
  return { qty, unit: unit || '件' }
}

/** What one of a work order's units sells for, where the sales order's unit can be converted to it. */
export function unitPrice({ qty: text, amount }: { qty: string; amount?: number }, unit: string) {
  const ordered = quantityOf(text)
  const qty = ordered.qty && inUnit(ordered.qty, ordered.unit, unit)
  return amount && qty ? round(amount / qty, 4) : undefined
}

/** The days that a bar covers, counted from the axis's first day. Without a due date it covers one. */
export function barOf({ plan, due }: Pick<WorkOrder, 'plan' | 'due'>, firstDay: string) {
  const column = (day: string) => Math.max(Math.floor((instantOf(day) - instantOf(firstDay)) / DAY) || 0, 0)
  const start = column(plan)
  return { start, days: Math.max(column(due) + 1 - start, 1) }
}
