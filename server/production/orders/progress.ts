/** How the rest of production moves a work order on, within an action of its own. */
import { exact, round, sum } from '../../../api/money'
import { costOfItem } from '../../../api/production/orders/cost-rules'
import { madeInAll } from '../../../api/production/orders/rules'
import type { MaterialPick, WorkOrder } from '../../../api/production/orders/work-orders'
import { after, WORK_ORDER_STATES } from '../../../api/production/states'
import type { Counted } from '../../../api/production/structure/process-logs'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { ORDER_STATES, WO_STATES } from '../../../api/sales/orders/states'
import type { Stored } from '../../../api/records'
import { timeText } from '../../../api/times'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { dayOf, momentOf } from '../../base/same-event'
import { orderFollows } from '../../sales/orders/dispatch'
import { ORDERS } from '../../sales/orders/orders'
import { CHAIN_WORK } from '../../sales/orders/records'
import { useUp } from '../../warehouse/stock/line-store'
import type { Booked, Booker } from '../../warehouse/stock/stock'
import { costMade } from '../../finance/ledger/later-costs'
import { followOrder } from '../floor/progress'
import { afterReport, started } from './after-report'
import { chainedOf } from './chained'
import { materialPrices } from './costs'
import { PICKS, workOrderOf, WORKORDERS } from './records'

/** Goods for a work order, with what they cost as they left the stock, where that is told. */
type Picked = MaterialPick['items'][number] & Taken
type Taken = Pick<Booked, 'cost' | 'work'>

/**
 * Records a pick under the next number, and marks the work order as picked and started. The caller moves the stock by
 * `bookStock`, and writes the audit entry.
 */
export async function bookPick(
  change: Acting,
  no: string,
  { items, by = change.session.name }: { items: Picked[]; by?: string },
) {
  const workOrder = await workOrderOf(change, no)
  const { matDone, inDone, done, qty } = workOrder
  // Whoever picks for the first time after the operations were finished still has pieces to report, but not once the
  // sales order has ended.
  const resumes = !matDone && !inDone && done < qty && (await isWanted(change, workOrder))
  const st = resumes ? after(WORK_ORDER_STATES, workOrder.st, 'reopens') : workOrder.st
  await keepMoved(change, { ...started({ ...workOrder, st }), matDone: true })
  return keepPick(change, workOrder, { items, by })
}

/**
 * Records material of a work order under the next number; what it gives back is below 0. It costs what it cost that day,
 * whatever is quoted later.
 */
export async function keepPick(
  change: InCompany,
  { no: wo }: Pick<WorkOrder, 'no'>,
  { items, ...pick }: Pick<MaterialPick, 'by' | 'report'> & { items: Picked[] },
) {
  const no = await PICKS.newKey(change, (count) => `PL-${1101 + count}`)
  const priceOf = await materialPrices(change)
  const costs = items.map(({ cost, ...item }) => cost || costOfItem(item, priceOf(item)) || null)
  return PICKS.put(change, {
    no,
    wo,
    ...pick,
    items: items.map((item) => ({ ...item, cost: undefined, work: undefined })),
    costs: isDemoCompany(change) ? undefined : costs,
    works: worksOf(items),
    at: timeText(),
    st: '已领料',
  })
}

/** What a pick has cost is known only now that it has left the stock. The demonstration goes by its own price book. */
export const keepCosts = (change: Acting, pick: Stored<'picks'>, taken: readonly Taken[]) =>
  PICKS.put(change, {
    ...pick,
    at: momentOf(change),
    costs: pick.costs?.map((usual, at) => taken[at]?.cost || usual),
    works: worksOf(taken),
  })

const worksOf = (taken: readonly Taken[]) =>
  taken.some(({ work }) => work) ? taken.map(({ work = 0 }) => work) : undefined

/** Whether its customer's order, if any, still takes goods. */
export async function isWanted(reading: InCompany, workOrder: WorkOrder) {
  const order = await ORDERS.get(reading, workOrder.order)
  return !order || ORDER_STATES[order.st].open
}

/**
 * Stores a work order that has moved on. Once it is finished, all that was laid at the line for it has been used up, and
 * nothing more is awaited where its goods were received as they were made.
 */
export async function keepMoved(change: Booker, workOrder: WorkOrder) {
  const { st, no } = workOrder
  const kept = await WORKORDERS.put(
    change,
    WORK_ORDER_STATES[st].open ? workOrder : await finished(change, workOrder),
  )
  if (kept.receipt) await costMade(change, no, dayOf(change))
  await orderFollows(change, kept)
  return kept
}

async function finished(change: Booker, workOrder: WorkOrder) {
  const { no, receipt, inDone } = workOrder
  const usedUp = await useUp(change, no)
  const isReceived = inDone || Boolean(receipt && receipt.qty >= madeInAll(workOrder))
  const ended = { ...workOrder, inDone: isReceived, ...(usedUp.length && { usedUp }) }
  await followOrder(change, ended)
  return ended
}

/**
 * Counts a report's pieces on its operation, or on the work order as a whole. `bookWork` brings every report here, so all
 * screens show one progress. Answers how many pieces it has finished: none where the operation is gone.
 */
export async function countReport(change: Booker, no: string, { op: id, good, bad }: Counted, day: string) {
  const workOrder = await WORKORDERS.get(change, no)
  const op = workOrder?.ops.find((each) => each.id === id)
  if (!workOrder || (id && !op)) return 0
  const month = day.slice(0, 7)
  const now = await keepMoved(change, {
    ...started(afterReport(workOrder, op, good, bad)),
    reported: { ...workOrder.reported, [month]: sum([workOrder.reported?.[month] ?? 0, good, bad]) },
    last: day,
  })
  return exact(now.done - workOrder.done)
}

/**
 * Adds what a report has earned its worker, and in how many hours: it is a cost of the work order. One of the chain keeps that
 * by the step's name. Answers whether all of its goods have come in before, so that they bear this, too.
 */
export async function payOnOrder(
  change: InCompany,
  no: string,
  { op, step = '', wage, hours }: { op: number; step?: string; wage: number; hours: number },
) {
  if (!no || (!wage && !hours)) return false
  const paid = (before: Pick<WorkOrder | ChainWorkOrder, 'wages' | 'hours'>, at: number | string) => ({
    wages: addedTo(before.wages, at, wage),
    hours: addedTo(before.hours, at, hours),
  })
  const [order, chained] = [await WORKORDERS.get(change, no), await chainedOf(change, no)]
  if (order) await WORKORDERS.put(change, { ...order, ...paid(order, op) })
  if (chained) await CHAIN_WORK.put(change, { ...chained, ...paid(chained, step) })
  return Boolean(order?.inDone || (chained && !WO_STATES[chained.status].open))
}

/** The sums by operation, with what a report adds to one of them. */
export const addedTo = (sums: Record<string, number> | undefined, at: number | string, more = 0) =>
  more ? { ...sums, [at]: round((sums?.[at] ?? 0) + more) } : sums
