/** A delivery costs what its own goods have taken in production, not its part of all that the order has taken so far. */
import { round, sum } from '../../../../api/money'
import { neededOf } from '../../../../api/production/floor/needs'
import { pricedPieces } from '../../../../api/production/orders/cost-rules'
import type { WorkOrder } from '../../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../../api/production/states'
import { batchAt, inStepUnit, routingsOfOrder } from '../../../../api/production/structure/routing-rules'
import type { ChainOrder, OrderLine } from '../../../../api/sales/orders/chain'
import { leftAfter, perPiece } from '../../../../api/sales/orders/rules'
import type { InCompany } from '../../../base/lists'
import { asOwn, dispatchedFor } from '../../../production/orders/chained'
import { heldFor } from '../../../production/orders/given-back'
import { workOnMade } from '../../../production/orders/own-goods'
import { PICKS } from '../../../production/orders/records'
import { ROUTINGS } from '../../../production/structure/records'
import { stockRowOf } from '../../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { billedOf } from '../dispatch'
import { type Need, needsOf } from '../materials/product-bills'
import { CHAIN_WORK } from '../records'

/**
 * The share of the order's material in production that leaves with the goods which are billed now. `sent` are its lines
 * after that. It is the `usual` one where no work order says what they have taken.
 */
export async function shareOfBill(
  change: InCompany,
  order: ChainOrder,
  sent: readonly OrderLine[],
  usual: number,
) {
  let [leaving, held] = [0, 0]
  for (const { item, pieces, perOne } of await costsOf(change, order)) {
    const { delivered_qty, lost_qty = 0 } = sent[item]!
    const billed_qty = billedOf(order, order.items[item]!)
    const left = Math.max(0, delivered_qty - billed_qty)
    const own = pieces - billed_qty - lost_qty
    // Others had made some of them, and what these have cost is in production for this order now.
    if (leftAfter(left, own)) return usual
    leaving += perOne * left
    held += perOne * own
  }
  return held ? leaving / held : usual
}

/** The share of what an order's billed goods have cost in production that so much of each line has taken. */
export async function shareOfSold(reading: InCompany, order: ChainOrder, goods: readonly number[]) {
  const billed = order.items.map((line) => billedOf(order, line))
  const cost = await costOfGoods(reading, order, billed)
  if (cost) return (await costOfGoods(reading, order, goods)) / cost
  const worth = (parts: readonly number[]) => sum(order.items.map(({ price }, item) => price * parts[item]!))
  return worth(billed) && worth(goods) / worth(billed)
}

/** What so much of each of the order's lines has taken in production, in yuan. */
export const costOfGoods = async (reading: InCompany, order: ChainOrder, goods: readonly number[]) =>
  sum(await costsOf(reading, order), ({ item, perOne }) => perOne * goods[item]!)

/** What the work on so much of a line has cost, like that on any other of its pieces. */
export async function workOnGoods(reading: InCompany, order: ChainOrder, item: number, qty: number) {
  let [made, cost] = [0, 0]
  for (const workOrder of await workFor(reading, order)) {
    if ((workOrder.item ?? 0) !== item || !workOrder.done) continue
    made += workOrder.done * perPiece(order.items[item]!)
    cost += await workOnMade(reading, workOrder, workOrder.done)
  }
  return made && round(cost * Math.min(1, qty / made), 6)
}

/** The work orders of either kind for the order's products. Parts have taken their cost into the store, from where the product gets them. */
async function workFor(reading: InCompany, { id, order_no }: ChainOrder) {
  const chained = (await CHAIN_WORK.all(reading, { of: id })).map(asOwn)
  return [...chained, ...(await dispatchedFor(reading, order_no))].filter(({ part }) => !part)
}

/** For each line and material, the pieces that the material is for, in the line's unit, and what it has cost for one of them. */
async function costsOf(reading: InCompany, order: ChainOrder) {
  const needsFor = await needsOf(reading)
  const drawn = new Map<string, { item: number; cost: number; pieces: number }>()
  for (const work of await workFor(reading, order)) {
    const { no, item = 0, st } = work
    const line = order.items[item]
    if (!line) continue
    const isOpen = WORK_ORDER_STATES[st].open
    const all = pricedPieces(work) * perPiece(line)
    const needs: Pick<Need, 'sku' | 'qty'>[] = isOpen
      ? (needsFor(line, all) ?? (await needsByRouting(reading, work)))
      : []
    const picked = (await PICKS.all(reading, { of: no })).flatMap((pick) => pick.items)
    for (const sku of new Set(picked.map((each) => each.sku))) {
      const { unit = '' } = (await stockRowOf(reading, sku)) ?? {}
      const { qty, cost } = await heldFor(reading, no, { sku, unit })
      const need = sum(needs, (each) => (each.sku === sku ? each.qty : 0))
      // A part of the material is for as many pieces, and the others have taken none yet.
      const pieces = need ? all * Math.min(1, qty / need) : all
      const before = drawn.get(`${item} ${sku}`) ?? { cost: 0, pieces: 0 }
      if (cost && pieces > 0)
        drawn.set(`${item} ${sku}`, { item, cost: before.cost + cost, pieces: before.pieces + pieces })
    }
  }
  return [...drawn.values()].map(({ item, cost, pieces: made }) => {
    const { qty, lost_qty = 0 } = order.items[item]!
    // What was made beyond the order costs those that are sent on it, unless it leaves for something else.
    const pieces = Math.min(made, qty + lost_qty)
    return { item, pieces, perOne: cost / pieces }
  })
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
