/**
 * What production has made comes into the stores at the cost of its material, whoever it is for, and leaves at the store's average. What it
 * has cost is a fact about its work order: what that has drawn for so many pieces. The work on it is kept beside.
 */
import { groupBy } from '../../../api/groups'
import { round, sum, toCents, toYuan } from '../../../api/money'
import { neededOf } from '../../../api/production/floor/needs'
import { operationsCost, pricedPieces } from '../../../api/production/orders/cost-rules'
import { spoiltOf } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { batchAt, inStepUnit, routingsOfOrder } from '../../../api/production/structure/routing-rules'
import { perPiece, undeliveredOf } from '../../../api/sales/orders/rules'
import type { Amount } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { madeBy, type Need, needsOf } from '../../sales/orders/materials/product-bills'
import { ORDERS } from '../../sales/orders/orders'
import { goodsOf } from '../../sales/orders/chain/store'
import { CHAIN_ORDERS, CHAIN_WORK, chainOrderOf } from '../../sales/orders/records'
import { type Costing, gainOf } from '../../warehouse/costs/document-costs'
import type { More } from '../../warehouse/costs/repriced'
import { valueOf } from '../../warehouse/costs/values'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { ROUTINGS } from '../structure/records'
import { asOwn, dispatchedFor, eitherWorkOrder } from './chained'
import { PICKS } from './records'

type Goods = Amount & { sku: string }

/** How much more, in cents, the papers say by which a work order's goods have come in, now that it has drawn what it has. */
export async function costOfMade(reading: InCompany, no: string): Promise<{ sku: string; more: More }> {
  const papers = await reading.sql<Costing & { sku: string }>`select * from stock_docs
    where company = ${reading.session.company} and record = ${no} and reason in ('issue', 'line', 'made') and moved <> 0 order by id`
  const came = papers.filter(({ reason }) => reason === 'made')
  const { sku = '' } = came[0] ?? {}
  const work = came.length ? await eitherWorkOrder(reading, no) : undefined
  // What of its own goods it has drawn again, as to mend them, it hasn't made.
  const made = sum(papers, (paper) => (paper.sku === sku ? paper.moved : 0))
  if (!work || made <= 0) return { sku, more: new Map() }
  const { qty, done, st, inDone, receipt: { qty: received = 0 } = {} } = work
  const isOpen = WORK_ORDER_STATES[st].open
  // Once no more of them come, they bear all of it.
  const all = inDone ? received : Math.max(received, isOpen ? qty - spoiltOf(work) : done)
  const needs = isOpen ? await needsFor(reading, work) : []
  let cents = (await feeFor(reading, work)) * Math.min(1, received / all)
  for (const [material, own] of groupBy(papers, (paper) => paper.sku)) {
    if (material === sku) continue
    const need = sum(needs, (each) => (each.sku === material ? each.qty : 0))
    // A part of the material is for as many pieces, and the others have taken none yet.
    const pieces = need ? all * Math.min(1, -sum(own, ({ moved }) => moved) / need) : all
    cents -= sum(own, gainOf) * Math.min(1, received / pieces)
  }
  const more = came.map(
    (paper) => [paper.id, Math.round((cents * paper.moved) / made - gainOf(paper))] as const,
  )
  return { sku, more: new Map(more.filter(([, own]) => own)) }
}

/** What others have done for the sales order, as their invoices tell, in cents. Its work orders share that by their pieces. */
async function feeFor(reading: InCompany, { no, order, part }: WorkOrder) {
  const [fees] = await reading.sql<{
    cents: number | null
  }>`select sum(debit - credit) as cents from fin_lines
    where company = ${reading.session.company} and code = '5001' and memo = ${order} and invoice <> 0`
  if (part || !order || !fees?.cents) return 0
  const sold = await ORDERS.get(reading, order)
  const id = sold && (await chainOrderOf(reading, sold))?.id
  const chained = id
    ? (await CHAIN_WORK.all(reading, { of: id })).filter((each) => !each.part).map(asOwn)
    : []
  const works = [...chained, ...(await dispatchedFor(reading, order))]
  return (Number(fees.cents) * works.find((each) => each.no === no)!.qty) / sum(works, ({ qty }) => qty)
}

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
    where company = ${session.company} and order_no = ${order} and reason in ('issue', 'line', 'made') and moved <> 0
      and record <> '' group by record`
  let cents = 0
  for (const { record, cost } of papers) {
    const work = await eitherWorkOrder({ sql, session }, record)
    if (work && !work.inDone) cents += toCents(cost)
  }
  return cents
}

/** What the work on what a work order brings into the stores now has cost, also that on the parts in it: by then, it has brought `all`. */
export async function workOnMade(reading: InCompany, workOrder: WorkOrder, all: number) {
  const { no, done } = workOrder
  const parts = sum(await PICKS.all(reading, { of: no }), ({ works = [] }) => sum(works))
  // Its parts were drawn for all that it is to make.
  const each = operationsCost(workOrder) / Math.max(done, all) + parts / pricedPieces(workOrder)
  const [before] = await reading.sql<{ work: number | null }>`select sum(work) as work from stock_docs
    where company = ${reading.session.company} and record = ${no} and reason = 'made' and moved > 0`
  return round(each * all - (before?.work ?? 0), 6)
}

const inStock = async (reading: InCompany, goods: Goods) =>
  (await inStockUnitIfKnown(reading, goods, (await stockRowOf(reading, goods.sku)) ?? {})) ?? 0

/** What is there for customers' orders and hasn't left yet. */
const awaited = CHAIN_ORDERS.derived((order) =>
  order.items.flatMap((line, item) => {
    const qty = order.own ? 0 : undeliveredOf(line)
    return qty ? { order: order.order_no, ...goodsOf(order, item, qty) } : []
  }),
)

/**
 * How much of what a work order has cost its sales order doesn't bear, in yuan. That bears the goods that have left for it by their papers,
 * and those that are there for it: the others lie in the stock, or whoever has taken them bears them.
 */
export async function costGivenUp(reading: InCompany, works: readonly Pick<WorkOrder, 'no' | 'part'>[]) {
  const { sql, session } = reading
  const moves = await sql<{ order: string; sku: string; maker: string; qty: number; cost: number }>`
    select order_no as "order", sku, case when reason = 'made' then record else '' end as maker,
      sum(case when reason = 'issue' then 0 else moved end) as qty,
      sum(case when moved < 0 then -cost - work else cost + work end) as cost from stock_docs
    where company = ${session.company} and order_no <> '' and moved <> 0
      and (reason in ('made', 'sale', 'sold') or (reason = 'issue' and (record = no or undo like 'outside %')))
    group by 1, 2, 3`
  for (const goods of (await awaited(reading)).flat()) {
    const { qty: held, cents, work } = await valueOf(reading, goods.sku)
    const qty = -(await inStock(reading, goods))
    moves.push({ ...goods, maker: '', qty, cost: held > 0 ? (toYuan(cents + work) / held) * qty : 0 })
  }
  const parts = new Set(works.flatMap(({ no, part }) => (part ? no : [])))
  const givenUp = new Map<string, number>()
  for (const goods of groupBy(moves, ({ order, sku, maker }) =>
    parts.has(maker) ? maker : `${order} ${sku}`,
  ).values()) {
    const total = (of: 'qty' | 'cost', isMade: boolean) =>
      Math.abs(sum(goods, (each) => (Boolean(each.maker) === isMade ? each[of] : 0)))
    // Some of what the order has got may have come from the stock.
    const borne = total('cost', false) * Math.min(1, total('qty', true) / total('qty', false))
    const made = total('cost', true)
    for (const { maker, cost } of goods) if (made) givenUp.set(maker, cost * (1 - borne / made))
  }
  return givenUp
}
