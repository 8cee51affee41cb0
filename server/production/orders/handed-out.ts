/** Who is responsible for which part of a work order's plan at a step. What nobody was given has an operation without an owner. */
import { exact, sum } from '../../../api/money'
import { isOwner, userOf } from '../../../api/production/floor/crews'
import type { Reporter } from '../../../api/production/floor/steps'
import { isNamed, isOpen, isSameStep } from '../../../api/production/orders/rules'
import type { Operation } from '../../../api/production/orders/work-orders'
import type { Stored } from '../../../api/records'
import type { InCompany } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { completed } from './after-report'
import { WORKORDERS } from './records'

/** The operations of the demonstration rows have the ids below this one. */
const FIRST_ID = 101
export const newOperationId = (change: InCompany) => nextCount(change, 'operations', FIRST_ID)

/** An operation that nobody was given, and at which nothing was done yet. */
export const UNGIVEN = { seq: 0, machine: '—', owner: '—', done: 0, st: '待开始' } as const

const isTheirs = (op: Operation, by?: Reporter) => Boolean(by && isOwner(op, { ...by, id: userOf(by) }))

/**
 * The operation at a step on which pieces count: their worker's own, or else one that nobody was given. On a colleague's they count only
 * once the plan leaves no others, also where the user has `named` it.
 */
export function operationFor(here: readonly Operation[], by?: Reporter, named?: Operation) {
  const open = here.filter(isOpen)
  if (named && (!by || isTheirs(named, by))) return named
  const own = open.find((op) => isTheirs(op, by))
  if (own || (named && !isNamed(named))) return own ?? named
  return open.find((op) => !isNamed(op)) ?? named ?? open[0] ?? here[0]
}

/** Where a part of the plan was handed out and somebody else reports there, the rest becomes an operation without an owner. */
export async function withRest(
  change: InCompany,
  order: Stored<'workOrders'>,
  { here, named }: { here: readonly Operation[]; named?: Operation },
  by?: Reporter,
) {
  if (named && !by) return order
  const rest = exact(order.qty - sum(here, ({ qty }) => qty))
  const last = here.at(-1)
  if (!last || rest <= 0 || here.some((op) => isOpen(op) && (isTheirs(op, by) || !isNamed(op)))) return order
  const { name, step, price, rate } = last
  const own = { ...UNGIVEN, id: await newOperationId(change), name, step, price, rate, qty: rest }
  return WORKORDERS.put(change, {
    ...order,
    ops: numbered(order.ops.toSpliced(order.ops.indexOf(last) + 1, 0, own)),
  })
}

/**
 * The operations with another one. It takes over as much of the plan as nobody is responsible for at its step, but for what is done
 * there already. Otherwise it comes last.
 */
export function withOperation(ops: readonly Operation[], added: Operation) {
  const place = ops.findIndex((op) => isSameStep(op, added) && !isNamed(op) && isOpen(op))
  const free = ops[place]
  if (!free) return numbered([...ops, added])
  const made = sum([free.done, free.bad ?? 0])
  const rest = Math.max(made, exact(free.qty - added.qty))
  if (!rest) return numbered(ops.with(place, { ...added, st: free.st }))
  const left = { ...free, qty: rest }
  const both = made ? [rest > made ? left : completed(left), added] : [added, left]
  return numbered(ops.toSpliced(place, 1, ...both))
}

const numbered = (ops: readonly Operation[]): Operation[] => ops.map((op, at) => ({ ...op, seq: at + 1 }))
