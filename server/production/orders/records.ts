/** The work orders and their picks, as every part of production reads them. */
import { bareName } from '../../../api/names'
import { isOpen } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES, type WorkOrderState } from '../../../api/production/states'
import { statesWith } from '../../../api/states'
import { refuse } from '../../base/endpoints'
import { sortedOut } from '../../base/list-memory'
import { type Acting, type InCompany, list, shownTo, sources } from '../../base/lists'
import { demoPicks, demoWorkOrders } from './demo'

export const WORKORDERS = list('workOrders', {
  key: 'no',
  read: { module: 'mes' },
  seesAll: ({ seesPrices }) => seesPrices,
  othersSee:
    'no order cus item prod rt qty done bad reported last unit machine team plan due st matDone inDone usedUp receipt ops whole at hours',
  of: ({ st }) => st,
  at: ({ at }) => at,
  open: ({ st }) => WORK_ORDER_STATES[st].open === true,
  demo: demoWorkOrders,
})

export const PICKS = list('picks', {
  key: 'no',
  held: true,
  read: { module: 'mes' },
  seesAll: ({ seesPrices }) => seesPrices,
  othersSee: 'no wo items by at st report laid',
  of: ({ wo }) => wo,
  at: ({ at }) => at,
  demo: demoPicks,
})

export async function workOrderOf(reading: InCompany, no = '') {
  return (await WORKORDERS.get(reading, no)) ?? refuse('工单不存在')
}

/** A work order as it goes into a reply: without prices for who may not see them. */
export function forCaller<Row extends WorkOrder>({ session }: Acting, workOrder: Row) {
  return shownTo<WorkOrder>(session, sources.get('workOrders')!, undefined)(workOrder)!
}

/** The work orders that are not finished, newest first. */
export const unfinishedWorkOrders = async (reading: InCompany) => newestFirst(await WORKORDERS.open(reading))

/** The newest of the finished work orders, newest first. */
export async function lastFinished(reading: InCompany, newest: number) {
  // Only what is finished can reopen.
  const states = statesWith(WORK_ORDER_STATES, 'reopens')
  const found = await Promise.all(states.map((of) => WORKORDERS.all(reading, { of, newest })))
  return newestFirst(found.flat())
}

/** One for each person with an operation left on the order: their id, or the name of somebody who has none. */
const inWork = WORKORDERS.derived((order) => {
  const left = order.ops.filter(isOpen)
  const isInWork = !order.inDone || WORK_ORDER_STATES[order.st].open
  const crew = new Set(left.map(({ owner, ownerId }) => ownerId || bareName(owner)))
  return left.length && isInWork ? { crew: [...crew], order } : undefined
})

const ofPerson = sortedOut(({ crew }: { crew: (number | string)[]; order: WorkOrder }) => crew)

/**
 * The work orders with an operation left for this user, newest first. An order that is finished may still have one, until its
 * goods are received.
 */
export async function workOrdersFor(reading: InCompany, user: { id: number; name: string }) {
  const all = await inWork(reading)
  const own = [user.id, bareName(user.name)].flatMap((person) => ofPerson(all, person))
  return newestFirst([...new Set(own.map(({ order }) => order))])
}

/** Two that were made in the same second go by their numbers. */
const newestFirst = <Row extends WorkOrder>(orders: readonly Row[]) =>
  orders.toSorted((a, b) => {
    if (a.at !== b.at) return a.at < b.at ? 1 : -1
    return a.no.padStart(12) < b.no.padStart(12) ? 1 : -1
  })

const states = WORKORDERS.derived(({ st }) => st)

export async function workOrderCounts(reading: InCompany) {
  const all = await states(reading)
  const counts: Record<WorkOrderState | 'total', number> = {
    total: all.length,
    待开工: 0,
    生产中: 0,
    已完工: 0,
  }
  for (const st of all) counts[st]++
  return counts
}
