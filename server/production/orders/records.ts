/** The work orders and their picks, as every part of production reads them. */
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { OPERATION_STATES, WORK_ORDER_STATES, type WorkOrderState } from '../../../api/production/states'
import { refuse } from '../../base/endpoints'
import { type Acting, type InCompany, list, shownTo, type Sights } from '../../base/lists'
import { demoPicks, demoWorkOrders } from './demo'

const SIGHTS: Sights<WorkOrder> = {
  read: { module: 'mes' },
  hidden: (caller) => (caller.seesPrices ? [] : ['price', 'rates', 'wages']),
}

export const WORKORDERS = list('workOrders', {
  key: 'no',
  ...SIGHTS,
  of: ({ st }) => st,
  at: ({ at }) => at,
  open: ({ st }) => WORK_ORDER_STATES[st].open === true,
  demo: demoWorkOrders,
})

export const PICKS = list('picks', {
  key: 'no',
  held: true,
  read: { module: 'mes' },
  of: ({ wo }) => wo,
  at: ({ at }) => at,
  demo: demoPicks,
})

const STATES = Object.keys(WORK_ORDER_STATES) as WorkOrderState[]

export async function workOrderOf(reading: InCompany, no = '') {
  return (await WORKORDERS.get(reading, no)) ?? refuse('工单不存在')
}

/** A work order as it goes into a reply: without prices for who may not see them. */
export function forCaller<Row extends WorkOrder>({ session }: Acting, workOrder: Row) {
  return shownTo(session, SIGHTS, undefined)(workOrder)!
}

const unfinished = WORKORDERS.telling((order) => (WORK_ORDER_STATES[order.st].open ? order : undefined))

/** The work orders that are not finished, newest first. */
export const unfinishedWorkOrders = async (reading: InCompany) => newestFirst(await unfinished(reading))

const inWork = WORKORDERS.telling((order) => {
  const isLeft = !order.inDone && order.ops.some(({ st }) => OPERATION_STATES[st].open)
  return isLeft || WORK_ORDER_STATES[order.st].open ? order : undefined
})

/** Beside them, those that are finished but not received, and have operations on which nobody has reported all. */
export const workOrdersInWork = async (reading: InCompany) => newestFirst(await inWork(reading))

const newestFirst = <Row extends WorkOrder>(orders: readonly Row[]) =>
  orders.toSorted((a, b) => (since(a) < since(b) ? 1 : -1))

/** Two that were made in the same second go by their numbers. */
const since = ({ at, no }: WorkOrder) => at + no.padStart(12)

export async function workOrderCounts(reading: InCompany) {
  const counts = { total: 0 } as Record<WorkOrderState | 'total', number>
  for (const st of STATES) counts.total += counts[st] = await WORKORDERS.count(reading, st)
  return counts
}
