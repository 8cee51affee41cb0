/** The cost of a work order's material and operations, its overruns and its margin. */
import { round, sum } from '../../money'
import type { NamedGoods } from '../floor/needs'
import { WORK_ORDER_STATES } from '../states'
import type { Margin, MaterialCost, Overrun } from './costs'
import type { MaterialPick, Operation, Rates, WorkOrder } from './work-orders'

const DEFAULT_RATES: Rates = { laborRate: 45, machRate: 60 }

/**
 * The pieces that bear a work order's cost and earn its revenue: the good ones once it is finished, and the plan until then. More
 * may have been received than were reported.
 */
export const pricedPieces = ({
  st,
  done,
  qty,
  receipt,
}: Pick<WorkOrder, 'st' | 'done' | 'qty' | 'receipt'>) =>
  Math.max(WORK_ORDER_STATES[st].open ? qty : done, receipt?.qty ?? 0)

type Rated = Partial<Pick<WorkOrder, 'rates' | 'wages' | 'hours' | 'machine'>>
type Timed = Pick<Operation, 'id' | 'stdH' | 'actH'> & Partial<Pick<Operation, 'machine'>>

/** Where neither the operation nor its work order names a machine, the work is done by hand and runs none. */
export function ratesOf({ rates, machine: main }: Rated, { id, machine = '—' }: Timed): Rates {
  const isByHand = main === '—' && machine === '—'
  return rates?.[id] ?? { ...DEFAULT_RATES, ...(isByHand && { machRate: 0 }) }
}

function costOfHours(workOrder: Rated, op: Timed, hours: number) {
  const { laborRate, machRate } = ratesOf(workOrder, op)
  return round(hours * (laborRate + machRate), 6)
}

/** The work order as a whole takes hours like an operation. */
export const wholeOf = ({ whole }: Pick<WorkOrder, 'whole'>) => ({ id: 0, seq: 0, name: '整单', ...whole })

/** The hours that were entered for it. Those that its workers have reported are truer than the standard ones. */
export const enteredHours = ({ hours }: Rated, { id, actH, stdH = 0 }: Timed) =>
  actH || (hours?.[id] ? 0 : stdH)

/** How long it took, and what its people cost: what they have earned, unless somebody has entered the hours or nobody was paid. */
export function labourOf(workOrder: Rated, op: Timed) {
  const entered = enteredHours(workOrder, op)
  const hours = entered || (workOrder.hours?.[op.id] ?? 0)
  const earned = entered ? 0 : workOrder.wages?.[op.id]
  return { hours, amount: earned || round(hours * ratesOf(workOrder, op).laborRate, 6) }
}

/** An hour costs the same, whoever has told of it. */
export function operationCost(workOrder: Rated, op: Timed) {
  const { hours, amount } = labourOf(workOrder, op)
  return round(amount + hours * ratesOf(workOrder, op).machRate, 6)
}

export const operationsCost = (workOrder: Pick<WorkOrder, 'ops' | 'whole'> & Rated) =>
  sum([wholeOf(workOrder), ...workOrder.ops], (op) => operationCost(workOrder, op))

export const costOfItem = ({ qty }: { qty: number }, price = 0) => round(qty * price, 6)

/**
 * What was picked, each with its cost: that of the day on which it left the stock, else by today's price, and the work on the company's
 * own parts.
 */
export const itemsOf = <Item extends NamedGoods & { qty: number }>(
  { items, costs = [], works = [] }: { items: readonly Item[] } & Pick<MaterialPick, 'costs' | 'works'>,
  priceOf: (goods: NamedGoods) => number | undefined,
) =>
  items.map((item, at) => {
    const [cost, work = 0] = [costs[at], works[at]]
    const usual = cost ? undefined : priceOf(item)
    const amount = round((cost || costOfItem(item, usual)) + work, 6)
    return { ...item, price: cost || work ? round(amount / item.qty, 4) : usual, amount }
  })

export function materialCost(items: readonly MaterialCost['detail'][number][]): MaterialCost {
  const detail = items.map(({ name, qty, unit, price, amount }) => ({ name, qty, unit, price, amount }))
  return { cost: sum(detail, ({ amount }) => amount), detail }
}

export function overrunsOf(workOrder: Pick<WorkOrder, 'no' | 'ops'> & Rated): Overrun[] {
  return workOrder.ops.flatMap((op) => {
    const { seq, name, owner, stdH = 0 } = op
    const actH = op.actH || (workOrder.hours?.[op.id] ?? 0)
    if (stdH <= 0 || actH <= stdH) return []
    const over = round(actH - stdH, 6)
    const percent = round((over / stdH) * 100, 0)
    const level = percent >= 30 ? '高' : percent >= 15 ? '中' : '低'
    const extra = costOfHours(workOrder, op, over)
    return { no: workOrder.no, seq, name, owner, stdH, actH, over, percent, level, extra }
  })
}

/** `rate` is a percentage with one decimal, and 0 without a revenue. */
export function marginOf({
  revenue,
  material,
  operations,
}: Pick<Margin, 'revenue' | 'material' | 'operations'>) {
  const cost = round(material + operations, 6)
  const profit = round(revenue - cost, 6)
  const rate = revenue ? round((profit / revenue) * 100, 1) : 0
  return { cost, profit, rate, isLow: revenue > 0 && rate < 15 }
}
