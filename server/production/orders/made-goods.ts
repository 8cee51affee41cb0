/**
 * What production has made comes into the stores at the cost of its material, whoever it is for, and leaves at the store's average. What it
 * has cost is a fact about its work order: what that has drawn for so many pieces. The work on it is kept beside.
 */
import { groupBy } from '../../../api/groups'
import { sharedBy, sum, toCents } from '../../../api/money'
import { neededOf } from '../../../api/production/floor/needs'
import { operationsCost, pricedPieces } from '../../../api/production/orders/cost-rules'
import { madeInAll } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { batchAt, inStepUnit, routingsOfOrder } from '../../../api/production/structure/routing-rules'
import { perPiece } from '../../../api/sales/orders/rules'
import type { InCompany } from '../../base/lists'
import { madeBy, type Need, needsOf } from '../../sales/orders/materials/product-bills'
import { ORDERS } from '../../sales/orders/orders'
import { chainOrderOf } from '../../sales/orders/records'
import { type Costing, gainOf } from '../../warehouse/costs/document-costs'
import type { More } from '../../warehouse/costs/repriced'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { ROUTINGS } from '../structure/records'
import { eitherWorkOrder } from './chained'
import { outsideFees } from './outside-fees'

/**
 * How much more, in cents, the papers have to say by which a work order's goods have come in, now that it has drawn what it has: of their
 * material, and of the `work` on them.
 */
export async function costOfMade(reading: InCompany, no: string) {
  const papers = await papersOfWork(reading, no)
  const came = papers.filter(({ reason }) => reason === 'made')
  const { sku = '' } = came[0] ?? {}
  const workOrder = came.length ? await eitherWorkOrder(reading, no) : undefined
  // What of its own goods it has drawn again, as to mend them, it hasn't made.
  const made = sum(papers, (paper) => (paper.sku === sku ? paper.moved : 0))
  if (!workOrder || made <= 0) return { sku, more: NOTHING, work: NOTHING }
  const { st, done, inDone, receipt: { qty: received = 0 } = {} } = workOrder
  const isOpen = WORK_ORDER_STATES[st].open
  // Once no more of them come, they bear all of it.
  const all = inDone ? received : Math.max(received, madeInAll(workOrder))
  const needs = isOpen ? await needsFor(reading, workOrder) : []
  const fee = workOrder.order && (await outsideFees(reading, workOrder.order)).get(no)
  let cents = (fee || 0) * Math.min(1, received / all)
  for (const [material, drawn] of groupBy(papers, (paper) => paper.sku)) {
    if (material === sku) continue
    const need = sum(needs, (each) => (each.sku === material ? each.qty : 0))
    // A part of the material is for as many pieces, and the others have taken none yet.
    const pieces = need ? all * Math.min(1, -sum(drawn, ({ moved }) => moved) / need) : all
    cents -= sum(drawn, gainOf) * Math.min(1, received / pieces)
  }
  const own = toCents(operationsCost(workOrder))
  const parts = sum(papers, (paper) => (paper.reason === 'made' ? 0 : -gainOf(paper, 'work')))
  const told = sum(came, (paper) => gainOf(paper, 'work'))
  // While more of them are to come, what has just come in bears the work on so many. What is told later is the next ones'.
  const fresh = came.slice(-1).filter(({ work }) => !work)
  const share = (received / Math.max(done, received)) * own + (received / pricedPieces(workOrder)) * parts
  const due = fresh.length ? Math.max(told, share) : told
  const untold = Math.round((inDone ? own + parts : Math.min(own + parts, due)) - told)
  const bearing = fresh.length && untold > 0 ? fresh : came
  // What turns out to be less was told of those that bear it.
  const late = sharedBy(untold, bearing, ({ moved, work }) => (untold < 0 ? work : moved))
  return {
    sku,
    more: moreOf(came, (paper) => Math.round((cents * paper.moved) / made - gainOf(paper))),
    work: moreOf(bearing, (_, at) => late[at]!),
  }
}

const moreOf = (papers: readonly PaperOfWork[], of: (paper: PaperOfWork, at: number) => number): More =>
  new Map(papers.map((paper, at) => [paper.id, of(paper, at)] as const).filter(([, cents]) => cents))

const NOTHING: More = new Map()

type PaperOfWork = Costing & { sku: string }

/** By which a work order has got its material, and its goods have come in. */
const papersOfWork = ({ sql, session }: InCompany, no: string) => sql<PaperOfWork>`select * from stock_docs
  where company = ${session.company} and record = ${no} and reason in ('issue', 'line', 'made') and moved <> 0 order by id`

/** What all that it is to make takes of each material, by its bill or else by its routing. */
async function needsFor(reading: InCompany, work: WorkOrder): Promise<Pick<Need, 'sku' | 'qty'>[]> {
  const { order: id, item = 0, part, prod: product_name, qty, unit } = work
  const sold = await ORDERS.get(reading, id)
  const order = sold && (await chainOrderOf(reading, sold))
  const line = order?.items[item]
  const made = line && madeBy(order!, { item, part, product_name, unit })
  const billed = made && (await needsOf(reading))(made, part ? qty : qty * perPiece(line))
  return billed ?? needsByRouting(reading, work)
}

/** What the steps of its routing use for a whole work order, as far as they name goods of the stock. */
async function needsByRouting(reading: InCompany, work: WorkOrder) {
  const [routing] = routingsOfOrder(await ROUTINGS.all(reading), work)
  const needs = []
  for (const step of routing?.steps ?? []) {
    const at = { routing: routing!, step }
    const made = inStepUnit(at, work.qty, work.unit)
    for (const input of step.ins) {
      const row = input.kind === '半成品' || !input.sku ? undefined : await stockRowOf(reading, input.sku)
      const qty = row && made && neededOf(input, batchAt(at), { qty: made })
      const needed = qty && (await inStockUnitIfKnown(reading, { ...input, qty }, row))
      if (needed) needs.push({ sku: input.sku, qty: needed })
    }
  }
  return needs
}

/** What production still holds for an order that has ended: what its open work orders have drawn and not made anything of yet. */
export async function heldByWork({ sql, session }: InCompany, order: string) {
  const papers = await sql<{ record: string; cost: number }>`
    select record, sum(case when moved < 0 then cost else -cost end) as cost from stock_docs
    where company = ${session.company} and order_no = ${order} and order_no <> '' and reason in ('issue', 'line', 'made')
      and moved <> 0 and record <> '' group by record`
  let cents = 0
  for (const { record, cost } of papers) {
    const work = await eitherWorkOrder({ sql, session }, record)
    if (work && !work.inDone) cents += toCents(cost)
  }
  return cents
}

/**
 * What lies in the stores without a cost, though its material had one: it was made for an order that had borne all of that, and had ended,
 * before made goods had a cost of their own.
 */
export async function madeWithoutCost({ sql, session: { company } }: InCompany) {
  // Few goods cost nothing, so it begins with these. The reasons are those of an index.
  const rows = await sql<{ name: string }>`select distinct mat as name
    from stock_values as held cross join stock_docs as made
    where held.company = ${company} and held.qty > 0 and held.cents = 0
      and made.company = held.company and made.sku = held.sku and made.reason = 'made' and made.moved > 0 and made.cost = 0
      and exists (select 1 from stock_docs as drawn where drawn.company = made.company and drawn.record = made.record
        and drawn.reason in ('issue', 'line', 'made') and drawn.reason <> 'made' and drawn.moved < 0 and drawn.cost > 0)
    order by mat`
  return rows.map(({ name }) => name)
}
