/** The work orders that are being made, as every screen that names them counts them. */
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { LINE_DISPATCH_STATES } from '../../../api/production/states'
import type { WorkOrderSummary } from '../../../api/sales/orders/chain'
import { WO, WO_STATES } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { CHAIN_WORK, workSummary } from '../../sales/orders/records'
import { LINE_DISPATCHES, LINES } from '../structure/records'
import { unfinishedWorkOrders, WORKORDERS } from './records'

export const countRunning = async (reading: InCompany) =>
  (await openWork(reading)).filter(({ status }) => WO_STATES[status].begun).length

/** Those of the chain, but for those that were closed with their sales order. */
const chainStates = CHAIN_WORK.derived(({ status }) => (status === WO.closed ? undefined : WO_STATES[status]))

export const countMadeInChain = async (reading: InCompany) =>
  (await chainStates(reading)).filter(({ open }) => !open).length

/** How many there are, and how many of them are finished: production's own, and those of the chain. */
export async function countWorkOrders(reading: InCompany) {
  const [total, open] = [await WORKORDERS.count(reading), await WORKORDERS.open(reading)]
  const finished = total - open.length + (await countMadeInChain(reading))
  return { total: total + (await chainStates(reading)).length, finished }
}

const dispatched = LINE_DISPATCHES.derived(({ wo, lineId, st }) =>
  wo && LINE_DISPATCH_STATES[st].open ? { wo, lineId } : undefined,
)

/** All that are unfinished, each with the line that makes it: first those of the chain. */
export async function openWork(reading: InCompany): Promise<WorkOrderSummary[]> {
  const lines = await LINES.all(reading)
  const lineIds = new Map((await dispatched(reading)).map(({ wo, lineId }) => [wo, lineId]))
  const lineOf = (no: string) => lines.find(({ id, wo }) => wo === no || id === lineIds.get(no))?.name
  const own = (await unfinishedWorkOrders(reading)).map((order) => asChained(order, lineOf(order.no)))
  return [...(await CHAIN_WORK.open(reading)).map(workSummary), ...own]
}

/** One of production's own in the chain's terms. It has no number in the chain, so its id is 0. */
export const asChained = (
  { no, prod, cus = '', plan, due, qty, done, unit, st }: WorkOrder,
  line_name = '',
): WorkOrderSummary => ({
  id: 0,
  wo_no: no,
  product_name: prod,
  customer_name: cus,
  ps: plan,
  pe: due,
  line_name,
  qty,
  done_qty: done,
  unit,
  // What is `making` counts among 在产工单 on every screen: a state in which work rests is `waiting`.
  status: ({ 待开工: WO.waiting, 生产中: WO.making, 已完工: WO.made } as const)[st],
})
