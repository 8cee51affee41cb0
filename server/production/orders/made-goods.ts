/**
 * What production has made comes into the stores at the cost of its material, whoever it is for, and leaves at the store's average. What it
 * has cost is a fact about its work order: what that has drawn for so many pieces. The work on it is kept beside.
 */
import { groupBy } from '../../../api/groups'
import { round, sharedBy, sum, toCents } from '../../../api/money'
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
import { type Costing, type Figure, gainOf } from '../../warehouse/costs/document-costs'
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
  const { sku = '' } = papers.find(({ reason }) => reason === 'made') ?? {}
  const workOrder = sku ? await eitherWorkOrder(reading, no) : undefined
  if (!workOrder) return { sku, more: NOTHING, work: NOTHING }
  const { st, done, inDone, receipt: { qty = 0 } = {} } = workOrder
  const material = groupBy(papers, (paper) => paper.sku)
  const own = material.get(sku)!
  material.delete(sku)
  const came = besideMended(own, inDone)
  // Where it has only mended goods, they bear what that has taken.
  const bears = came.some(({ made }) => made) ? 'made' : 'moved'
  const received = (qty * sum(came, (paper) => paper[bears])) / sum(came, ({ moved }) => moved)
  const isOpen = WORK_ORDER_STATES[st].open
  // Once no more of them come, they bear all of it.
  const all = inDone ? received : Math.max(received, madeInAll(workOrder))
  const needs = isOpen ? await needsFor(reading, workOrder) : []
  const fee = workOrder.order && (await outsideFees(reading, workOrder.order)).get(no)
  let cents = (fee || 0) * Math.min(1, received / all)
  const hours = toCents(operationsCost(workOrder))
  let parts = 0
  for (const [name, drawn] of material) {
    const need = sum(needs, (each) => (each.sku === name ? each.qty : 0))
    // A part of the material is for as many pieces, and the others have taken none yet.
    const pieces = need ? all * Math.min(1, -sum(drawn, ({ moved }) => moved) / need) : all
    cents -= sum(drawn, gainOf) * Math.min(1, received / pieces)
    parts -= sum(drawn, (paper) => gainOf(paper, 'work'))
  }
  const more = sharedBy(cents, came, (paper) => paper[bears]).map((cost, at) => cost - came[at]!.cents)
  const worked = besideMended(own, inDone, 'work')
  // Below 0, the mended ones among them still lack some of theirs.
  const told = sum(worked, (paper) => Math.max(0, paper.cents))
  // While more of them are to come, what has just come in bears the work on so many. What is told later is the next ones'.
  const last = worked.at(-1)!
  const share = (received / Math.max(done, received)) * hours + (received / pricedPieces(workOrder)) * parts
  const due = last.work ? told : Math.max(told, share)
  const untold = Math.round((inDone ? hours + parts : Math.min(hours + parts, due)) - told)
  // What turns out to be less was told of those that bear it.
  const late = sharedBy(untold, worked, (paper) => {
    if (untold < 0) return Math.max(0, paper.cents)
    return last.work ? paper[bears] : Number(paper === last)
  }).map((cents, at) => cents + Math.max(0, -worked[at]!.cents))
  return { sku, more: moreOf(came, more), work: moreOf(worked, late) }
}

/**
 * What a work order draws of its own goods, as to mend them, comes in again at what it left with. Answers by which papers its goods came, how
 * many of them were newly `made`, and the `cents` of these. Once that `isAll`, the last paper also bears what was drawn and never came.
 */
function besideMended(papers: readonly PaperOfWork[], isAll = false, of?: Figure) {
  let [out, worth] = [0, 0]
  return papers.flatMap((paper) => {
    const { reason, moved } = paper
    const gained = gainOf(paper, of)
    if (reason !== 'made') {
      out -= moved
      worth -= gained
      return []
    }
    const again = Math.min(out, moved)
    const cents = isAll && paper === papers.at(-1) ? worth : Math.round(again && (worth * again) / out)
    out = round(out - again, 6)
    worth -= cents
    return { ...paper, made: round(moved - again, 6), cents: gained - cents }
  })
}

const moreOf = (papers: readonly PaperOfWork[], cents: readonly number[]): More =>
  new Map(papers.map(({ id }, at) => [id, cents[at]!] as const).filter(([, more]) => more))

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
