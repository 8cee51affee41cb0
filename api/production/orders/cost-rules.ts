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

type Rated = Pick<WorkOrder, 'rates' | 'wages'>

export const ratesOf = ({ rates }: Rated, { id }: Pick<Operation, 'id'>) => rates?.[id] ?? DEFAULT_RATES

function costOfHours(workOrder: Rated, op: Operation, hours: number) {
  const { laborRate, machRate } = ratesOf(workOrder, op)
  return round(hours * (laborRate + machRate), 6)
}

/** By the actual hours, and by the standard ones until those are known. Without either, it cost what its workers earned. */
export function operationCost(workOrder: Rated, op: Operation) {
  const hours = op.actH || op.stdH
  return hours ? costOfHours(workOrder, op, hours) : (workOrder.wages?.[op.id] ?? 0)
}

export const operationsCost = (workOrder: Pick<WorkOrder, 'ops'> & Rated) =>
  sum([workOrder.wages?.[0] ?? 0, ...workOrder.ops.map((op) => operationCost(workOrder, op))])

export const costOfItem = ({ qty }: { qty: number }, price = 0) => round(qty * price, 6)

/** What was picked, each with its cost: that of the day on which it left the stock, else by today's price. */
export const itemsOf = <Item extends NamedGoods & { qty: number }>(
  { items, costs = [] }: { items: readonly Item[] } & Pick<MaterialPick, 'costs'>,
  priceOf: (goods: NamedGoods) => number | undefined,
) =>
  items.map((item, at) => {
    const cost = costs[at]
    const price = cost ? round(cost / item.qty, 4) : priceOf(item)
    return { ...item, price, amount: cost || costOfItem(item, price) }
  })

export function materialCost(items: readonly MaterialCost['detail'][number][]): MaterialCost {
  const detail = items.map(({ name, qty, unit, price, amount }) => ({ name, qty, unit, price, amount }))
  return { cost: sum(detail, ({ amount }) => amount), detail }
}

export function overrunsOf(workOrder: Pick<WorkOrder, 'no' | 'ops' | 'rates'>): Overrun[] {
  return workOrder.ops.flatMap((op) => {
    const { seq, name, owner, stdH = 0, actH = 0 } = op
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
