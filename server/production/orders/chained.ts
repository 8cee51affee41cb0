/**
 * The chain's work orders, as a step sees them. The chain counts their goods when these are stored, so a report at a step
 * moves none of them. It pays its worker, and leaves in the store what was issued for the order already.
 */
import { routingsOf } from '../../../api/production/structure/routing-rules'
import type { Routing } from '../../../api/production/structure/routings'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import type { InCompany } from '../../base/lists'
import { CHAIN_ORDERS, CHAIN_WORK } from '../../sales/orders/records'
import { ROUTINGS } from '../structure/records'
import { addedTo } from './progress'
import { WORKORDERS } from './records'

/** A report may come in after the order was finished, but not much later. */
export const LATELY = 200

/** The chain's open work orders whose product this routing makes, newest first. */
export async function chainedAt(reading: InCompany, routing: Routing) {
  const open = (await CHAIN_WORK.open(reading)).toReversed()
  const routings = open.length ? await ROUTINGS.all(reading) : []
  return open.filter((work) => isMadeBy(work, routing, routings))
}

export const isMadeBy = ({ product_name }: ChainWorkOrder, { code }: Routing, routings: readonly Routing[]) =>
  routingsOf(routings, product_name).some((each) => each.code === code)

/** The chain's work order of that number, unless it is one of production's own. */
export async function chainedOf(reading: InCompany, no = '') {
  if (!no || (await WORKORDERS.get(reading, no))) return undefined
  return (await CHAIN_WORK.newestAndOpen(reading, LATELY)).find(({ wo_no }) => wo_no === no)
}

/** Adds what a worker has earned at a step, and in how many hours: it is a cost of the order. */
export async function payOn(
  change: InCompany,
  work: ChainWorkOrder,
  step: string,
  wage: number,
  minutes: number,
) {
  const [wages, hours] = [addedTo(work.wages, step, wage), addedTo(work.hours, step, minutes)]
  if (wage || minutes) await CHAIN_WORK.put(change, { ...work, wages, hours })
}

/** A work order of either kind, with its product and the number of the sales order that it serves. */
export async function eitherWorkOrder(reading: InCompany, no: string) {
  const own = await WORKORDERS.get(reading, no)
  const chained = own ? undefined : await chainedOf(reading, no)
  return chained ? asOwn(reading, chained) : own
}

async function asOwn(reading: InCompany, { wo_no: no, product_name: prod, order_id }: ChainWorkOrder) {
  return { no, prod, order: (await CHAIN_ORDERS.get(reading, order_id))?.order_no ?? '' }
}

const numbered = WORKORDERS.derived(({ no, prod, order }) => ({ no, prod, order }))

/** The work orders of either kind that bear one of these numbers, or whose sales order does. They may have ended. */
export async function workOrdersNamed(reading: InCompany, numbers: readonly string[]) {
  if (!numbers.length) return []
  const all = new Map((await numbered(reading)).map((each) => [each.no, each]))
  for (const work of await CHAIN_WORK.newestAndOpen(reading, LATELY))
    if (!all.has(work.wo_no)) all.set(work.wo_no, await asOwn(reading, work))
  return [...all.values()].filter(({ no, order }) => numbers.includes(no) || numbers.includes(order))
}
