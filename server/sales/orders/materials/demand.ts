/** What products need of each material: those of a typed plan, or those that the open sales orders still ask for. */
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import { spoiltOf } from '../../../../api/production/orders/rules'
import type { ChainOrder, OrderLine } from '../../../../api/sales/orders/chain'
import type { NamedLine, PlanLine } from '../../../../api/sales/orders/mrp'
import { leftAfter, leftOf, materialFor, undeliveredOf, unmadeOf } from '../../../../api/sales/orders/rules'
import { SO, SO_STATES } from '../../../../api/sales/orders/states'
import { asTyped } from '../../../../api/warehouse/units'
import type { InCompany } from '../../../base/lists'
import { PICKS, WORKORDERS } from '../../../production/orders/records'
import { usableLevels } from '../../../warehouse/stock/levels'
import { stockRows } from '../../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { codesFor } from '../chain/goods-for'
import { goodsOf } from '../chain/store'
import { partsOf, withMade } from '../dispatch'
import { CHAIN_ORDERS, CHAIN_WORK } from '../records'
import { add, billsOf, madeBy, type Need, needsOf, type Quantities } from './product-bills'

export interface Demand {
  items: NamedLine[]
  /** The products that have no bill. */
  miss: string[]
  materials: Quantities
  /** The goods in the stores that customers still get; below 0 for what will come from production. */
  promised?: Quantities
}

export async function typedDemand(reading: InCompany, lines: readonly PlanLine[]): Promise<Demand> {
  const bills = await billsOf(reading)
  const materials: Quantities = new Map()
  for (const [code, own] of groupBy(lines, ({ product_code }) => product_code)) {
    // A plan speaks of the product as its bill does.
    const products = asTyped(sum(own, ({ qty }) => qty))
    for (const each of bills.get(code) ?? []) add(materials, each.sku, materialFor(each, products))
  }
  const items = lines.map((line) => ({ ...line, product_name: nameOf(line, bills) }))
  const missing = items.filter(({ product_code }) => !bills.has(product_code))
  return { items, miss: namesOf(missing), materials }
}

const unreceived = WORKORDERS.derived((workOrder) => {
  const { no, order, item, done, inDone, receipt } = workOrder
  const received = receipt?.qty ?? 0
  const used = Math.max(done, received) + spoiltOf(workOrder)
  return inDone ? undefined : { no, order, item, ready: Math.max(0, done - received), used }
})

/**
 * Of each order, the materials for what is still to be made, less those that its work orders have got for that. What the company makes
 * for its own stores needs its material, too, and isn't needed any more once it is there. Only orders that are `meant` count.
 */
export async function openDemand(
  reading: InCompany,
  meant: (order: ChainOrder) => boolean = () => true,
): Promise<Demand & { so_count: number }> {
  const [bills, needsFor] = [await billsOf(reading), await needsOf(reading)]
  const workOfChain = groupBy(await CHAIN_WORK.open(reading), ({ order_id }) => order_id)
  const ownWork = groupBy(await unreceived(reading), ({ order }) => order)
  const picks = groupBy(await PICKS.all(reading), ({ wo }) => wo)
  const addTo = await inStockUnits(reading)
  /** Takes off what a work order has got, and hasn't `used` for what it has made. */
  async function takeOff(needs: Quantities, no: string, used: readonly Need[] = []) {
    const left: Quantities = new Map()
    for (const { sku, qty, unit, instead } of (picks.get(no) ?? []).flatMap(({ items }) => items))
      await (instead ? addTo(left, instead.sku, instead.qty, '') : addTo(left, sku, qty, unit))
    for (const { sku, qty } of used) add(left, sku, -qty)
    for (const [sku, qty] of left) add(needs, sku, -Math.max(0, qty))
  }

  const materials: Quantities = new Map()
  const lines: (OrderLine & Pick<ChainOrder, 'dd'>)[] = []
  const unbilled: OrderLine[] = []
  let so_count = 0
  const orders = (await CHAIN_ORDERS.open(reading)).filter(meant)
  const promised = await promisedTo(reading, orders)
  const missingOf = orders.some(isWaiting) ? await stockTaken(reading, promised) : undefined
  for (const order of orders) {
    if (!SO_STATES[order.status].unmade) continue
    const own = ownWork.get(order.order_no) ?? []
    // What has been reported, but not received yet, needn't be made again.
    const items = own.reduce((made, { ready, item }) => withMade(made, ready, item), order.items)
    const unmade = items.map((line) => ({ ...line, dd: order.dd, qty: unmadeOf(line) }))
    const needs: Quantities = new Map()
    const unknown: OrderLine[] = []
    let isStocked = false
    for (const [item, line] of unmade.entries()) {
      const toMake = missingOf && isWaiting(order) ? await missingOf(order, item, line.qty) : line.qty
      isStocked ||= toMake < line.qty
      if (toMake && !addAll(needs, needsFor(line, toMake))) unknown.push(line)
    }
    for (const work of workOfChain.get(order.id) ?? []) {
      const [made, left] = [madeBy(order, work), leftOf(work)]
      await takeOff(needs, work.wo_no, needsFor(made, work.qty - left))
      if (!work.part) continue
      addAll(needs, needsFor(made, left))
      await addTo(promised, work.part, -left, work.unit)
    }
    for (const { no, used, item } of own) {
      const parts = partsOf(order, used, item)
      await takeOff(
        needs,
        no,
        order.items.flatMap((line, at) => needsFor(line, parts[at]!) ?? []),
      )
    }
    const missing = [...needs].filter(([, qty]) => round(qty, 6) > 0)
    if (!missing.length && !unknown.length && !isStocked) continue
    for (const [sku, qty] of missing) add(materials, sku, round(qty, 6))
    lines.push(...unmade.filter(({ qty }) => qty))
    unbilled.push(...unknown)
    so_count++
  }

  const byProduct = groupBy(lines, ({ product_code, product_name }) => product_code || product_name)
  const items = [...byProduct.values()].map((own): NamedLine => {
    const [due_date = null] = own.flatMap(({ dd }) => dd || []).sort()
    const { product_code } = own[0]!
    return { product_code, product_name: nameOf(own[0]!, bills), qty: sum(own, ({ qty }) => qty), due_date }
  })
  return { items, miss: namesOf(unbilled), materials, promised, so_count }
}

/** The orders that can get some of their goods out of the stores, in place of having them made. */
export async function stockedOrders(reading: InCompany): Promise<ReadonlySet<number>> {
  const orders = await CHAIN_ORDERS.open(reading)
  const waiting = orders.filter(isWaiting)
  const stocked = new Set<number>()
  if (!waiting.length) return stocked
  const missingOf = await stockTaken(reading, await promisedTo(reading, orders))
  for (const order of waiting)
    for (const [item, line] of order.items.entries()) {
      const unmade = unmadeOf(line)
      if ((await missingOf(order, item, unmade)) < unmade) stocked.add(order.id)
    }
  return stocked
}

/** What somebody has put into production needs its material, though as many may lie in a store. */
const isWaiting = ({ own, status }: ChainOrder) => !own && status === SO.taken

/** Adds so much of some goods, in the unit in which the stock keeps them. */
async function inStockUnits(reading: InCompany) {
  const stock = new Map((await stockRows(reading)).toReversed().map((row) => [row.sku, row]))
  return async (quantities: Quantities, sku: string, qty: number, unit: string) =>
    add(quantities, sku, (await inStockUnitIfKnown(reading, { qty, unit }, stock.get(sku) ?? {})) ?? 0)
}

/** In the stores, customers' goods are promised. Below 0 is what the company's own work orders will bring there. */
async function promisedTo(reading: InCompany, orders: readonly ChainOrder[]) {
  const promised: Quantities = new Map()
  const addTo = await inStockUnits(reading)
  for (const { own, items } of orders)
    for (const line of items) {
      const waiting = own ? -unmadeOf(line) : undeliveredOf(line)
      if (waiting) await addTo(promised, line.dispatched?.sku ?? line.product_code, waiting, line.unit)
    }
  return promised
}

/** Finds how much of an order's line is to be made, once it has taken what lies in the stores and isn't `promised` to others. */
async function stockTaken(reading: InCompany, promised: Quantities) {
  const levels = await usableLevels(reading)
  const named = groupBy([...levels.values()], ({ name }) => name)
  return async (order: ChainOrder, item: number, unmade: number) => {
    let left = unmade
    for (const [sku, whose] of await codesFor(reading, order, item, async (name) => named.get(name) ?? [])) {
      const level = levels.get(sku)
      const needed = level && !whose && (await inStockUnitIfKnown(reading, goodsOf(order, item, left), level))
      if (!needed) continue
      const taken = Math.min(needed, Math.max(0, level.qty - (promised.get(sku) ?? 0)))
      add(promised, sku, taken)
      left = leftAfter(left, left * (taken / needed))
    }
    return left
  }
}

/** Adds what a line needs. Answers whether anybody knows it. */
function addAll(needs: Quantities, known: readonly Need[] | undefined) {
  for (const { sku, qty } of known ?? []) add(needs, sku, qty)
  return known !== undefined
}

const nameOf = (
  { product_code, product_name }: Pick<NamedLine, 'product_code'> & Partial<NamedLine>,
  bills: Awaited<ReturnType<typeof billsOf>>,
) => product_name || bills.get(product_code)?.[0]?.product_name || product_code

const namesOf = (lines: readonly Pick<NamedLine, 'product_name'>[]) => [
  ...new Set(lines.map(({ product_name }) => product_name || '—')),
]
