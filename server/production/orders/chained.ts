/**
 * The chain's work orders, as production sees them. The chain counts their goods when these are stored, so a report at a step
 * moves none of them. It pays its worker, and leaves in the store what was issued for the order already.
 */
import { sum } from '../../../api/money'
import { labourOf } from '../../../api/production/orders/cost-rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { WO_STATES } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { CHAIN_WORK } from '../../sales/orders/records'
import { unfinishedWorkOrders, workOrderOf, WORKORDERS } from './records'

/** A paper may name an order that is finished, but not long after that. */
const LATELY = 200

/** The chain's work order of that number, unless it is one of production's own. */
export async function chainedOf(reading: InCompany, no = '') {
  if (!no || (await WORKORDERS.get(reading, no))) return undefined
  // Its number ends with its id.
  const work = await CHAIN_WORK.get(reading, Number(no.split('-').at(-1)) || 0)
  return work?.wo_no === no ? work : undefined
}

/** One of the chain's work orders in the form of production's own. It has no operations: its steps only pay their workers. */
export function asOwn(work: ChainWorkOrder): WorkOrder {
  const { item, part, qty, unit, whole, rates, done_qty: done } = work
  const shared = { item, part, qty, unit, whole, rates }
  const labour = labourAtSteps(work)
  const { open, begun } = WO_STATES[work.status]
  return {
    ...shared,
    no: work.wo_no,
    order: work.order_no,
    cus: work.customer_name,
    prod: work.product_name,
    done,
    bad: sum(work.reports, ({ bad_qty }) => bad_qty) || undefined,
    receipt: done ? { no: '', sku: '', mat: '', loc: '', qty: done, unit } : undefined,
    plan: work.ps,
    due: work.pe,
    matDone: work.issued,
    inDone: !open,
    machine: '—',
    team: '—',
    st: !open ? '已完工' : begun ? '生产中' : '待开工',
    ops: [],
    at: work.ps,
    wages: { 0: sum(labour, ({ amount }) => amount) },
    hours: { 0: sum(labour, ({ hours }) => hours) },
  }
}

/** What its people have cost at each step, and how long they took. */
export function labourAtSteps({ wages = {}, hours = {}, rates }: ChainWorkOrder) {
  return Object.keys({ ...wages, ...hours }).map((name) => {
    const at = { rates, wages: { 0: wages[name] ?? 0 }, hours: { 0: hours[name] ?? 0 } }
    return { name, ...labourOf(at, { id: 0 }) }
  })
}

/** A work order of either kind. */
export async function eitherWorkOrder(reading: InCompany, no: string) {
  const chained = await chainedOf(reading, no)
  return chained ? asOwn(chained) : WORKORDERS.get(reading, no)
}

/** All that are unfinished, of either kind: first production's own, the newest first. */
export const openOrders = async (reading: InCompany) => [
  ...(await unfinishedWorkOrders(reading)),
  ...(await CHAIN_WORK.open(reading)).map(asOwn),
]

const numbered = WORKORDERS.derived(({ no, prod, order }) => ({ no, prod, order }))

/** Production's own work orders for a sales order, oldest first. */
export async function dispatchedFor(reading: InCompany, order_no: string) {
  const own = (await numbered(reading)).filter(({ order }) => order === order_no)
  return Promise.all(own.map(({ no }) => workOrderOf(reading, no)))
}

/** The work orders of either kind that bear one of these numbers, or whose sales order does. They may have ended. */
export async function workOrdersNamed(reading: InCompany, numbers: readonly string[]) {
  if (!numbers.length) return []
  const chained = (await CHAIN_WORK.newestAndOpen(reading, LATELY)).map(asOwn)
  const all = [...(await numbered(reading)), ...chained]
  return all.filter(({ no, order }) => numbers.includes(no) || numbers.includes(order))
}
