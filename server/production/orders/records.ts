/** The work orders and their picks, as every part of production reads them. */
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { refuse } from '../../base/endpoints'
import { type Acting, type InCompany, list, shownTo, type Sights } from '../../base/lists'
import { demoPicks, demoWorkOrders } from './demo'

const SIGHTS: Sights<WorkOrder> = {
  read: { module: 'mes' },
  hidden: (caller) => (caller.seesPrices ? [] : ['price', 'rates']),
}

export const WORKORDERS = list('workOrders', {
  key: 'no',
  held: true,
  ...SIGHTS,
  of: ({ st }) => st,
  at: ({ at }) => at,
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

export async function workOrderOf(reading: InCompany, no = '') {
  return (await WORKORDERS.get(reading, no)) ?? refuse('工单不存在')
}

/** A work order as it goes into a reply: without prices for who may not see them. */
export function forCaller<Row extends WorkOrder>({ session }: Acting, workOrder: Row) {
  return shownTo(session, SIGHTS, undefined)(workOrder)!
}

/** The work orders that are not finished, newest first. */
export async function unfinishedWorkOrders(reading: InCompany) {
  const waiting = await WORKORDERS.all(reading, { of: '待开工' })
  const running = await WORKORDERS.all(reading, { of: '生产中' })
  return [...running, ...waiting].toSorted((a, b) => a.at.localeCompare(b.at)).toReversed()
}

export async function workOrderCounts(reading: InCompany) {
  const 待开工 = await WORKORDERS.count(reading, '待开工')
  const 生产中 = await WORKORDERS.count(reading, '生产中')
  const 已完工 = await WORKORDERS.count(reading, '已完工')
  return { 待开工, 生产中, 已完工, total: 待开工 + 生产中 + 已完工 }
}
