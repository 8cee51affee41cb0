/** What products need of each material: those of a typed plan, or those that the open sales orders still ask for. */
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import { spoiltOf } from '../../../../api/production/orders/rules'
import type { MaterialPick } from '../../../../api/production/orders/work-orders'
import type { ChainOrder, ChainWorkOrder, OrderLine } from '../../../../api/sales/orders/chain'
import type { NamedLine, PlanLine } from '../../../../api/sales/orders/mrp'
import {
  isDispatched,
  leftOf,
  materialFor,
  undeliveredOf,
  unmadeOf,
} from '../../../../api/sales/orders/rules'
import { SO_STATES, WO_STATES } from '../../../../api/sales/orders/states'
import { asTyped } from '../../../../api/warehouse/units'
import type { InCompany } from '../../../base/lists'
import { PICKS, WORKORDERS } from '../../../production/orders/records'
import { stockRows } from '../../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { partsOf, withMade } from '../dispatch'
import { add, billsOf, madeBy, type Need, needsOf, type Quantities, withMaterials } from './product-bills'
import { CHAIN_ORDERS, CHAIN_WORK } from '../records'

type NeedsFor = Awaited<ReturnType<typeof needsOf>>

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

/**
 * Of each order, the materials for what is still to be made, less those that have been issued for it already. What the company
 * makes for its own stores needs its material, too, and isn't needed any more once it is there. Only orders that are `meant` count.
 */
export async function openDemand(
  reading: InCompany,
  meant: (order: ChainOrder) => boolean = () => true,
): Promise<Demand & { so_count: number }> {
  const open = (await CHAIN_ORDERS.open(reading)).filter(meant)
  const orders = open.filter(({ status }) => SO_STATES[status].unmade)
  const [bills, needsFor] = [await billsOf(reading), await needsOf(reading)]
  const work = await withMaterials(reading, await CHAIN_WORK.all(reading))
  const chainWork = groupBy(work, ({ order_id }) => order_id)
  const picked = await pickedGoods(reading)
  const inProduction = await productionOf(reading, orders, needsFor, picked)

  const materials: Quantities = new Map()
  /** In the stores, customers' goods are promised. Below 0 is what the company's own work orders will bring there. */
  const promised: Quantities = new Map()
  const promise = async (sku: string, qty: number, unit: string) =>
    qty && add(promised, sku, await picked.inStock({ sku, name: '', qty, unit }))
  const lines: (OrderLine & Pick<ChainOrder, 'dd'>)[] = []
  const unbilled: OrderLine[] = []
  let so_count = 0
  for (const order of open)
    for (const line of order.items)
      await promise(
        line.dispatched?.sku ?? line.product_code,
        order.own ? -unmadeOf(line) : undeliveredOf(line),
        line.unit,
      )
  for (const order of orders) {
    const works = chainWork.get(order.id) ?? []
    const progress = [inProduction.get(order.id) ?? [], await inChain(order, works, picked)].flat()
    const { unmade } = progress[0]!
    const own = order.items.flatMap((line, item) =>
      unmade[item] ? { ...line, dd: order.dd, qty: unmade[item] } : [],
    )
    const needs: Quantities = new Map()
    const unknown = own.filter((line) => !addAll(needs, needsFor(line, line.qty)))
    for (const each of works) {
      const left = each.part && WO_STATES[each.status].open ? leftOf(each) : 0
      if (!left) continue
      addAll(needs, needsFor(madeBy(order, each), left))
      await promise(each.part!, -left, each.unit)
    }
    const missing = [...needs].flatMap(([sku, qty]) => {
      const there = sum(progress, ({ atHand }) => atHand.get(sku) ?? 0)
      const rest = round(qty - Math.max(0, there), 6)
      return rest > 0 ? [[sku, rest] as const] : []
    })
    if (!missing.length && !unknown.length) continue
    for (const [sku, qty] of missing) add(materials, sku, qty)
    lines.push(...own)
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

/** How far an order is: what each of its lines still lacks, and the materials that lie ready for that. */
interface Progress {
  unmade: number[]
  atHand: Quantities
}

type Picked = Awaited<ReturnType<typeof pickedGoods>>

/** What was picked for work orders, by their numbers, and how to count it as the stock does. */
async function pickedGoods(reading: InCompany) {
  const byWork = groupBy(await PICKS.all(reading), ({ wo }) => wo)
  const stock = new Map((await stockRows(reading)).map((row) => [row.sku, row]))
  return {
    /** What stands for another material counts as that. */
    of: (wo: string) =>
      (byWork.get(wo) ?? []).flatMap(({ items }) =>
        items.map(({ instead, ...item }) => (instead ? { name: '', unit: '', ...instead } : item)),
      ),
    inStock: async (item: MaterialPick['items'][number]) =>
      (await inStockUnitIfKnown(reading, item, stock.get(item.sku) ?? {})) ?? 0,
  }
}

async function inChain(
  { items }: ChainOrder,
  work: readonly ChainWorkOrder[] = [],
  picked: Picked,
): Promise<Progress> {
  const atHand: Quantities = new Map()
  for (const each of work) {
    const left = leftOf(each) / each.qty
    if (!left) continue
    // Pieces that have only passed the first steps have their material already.
    const taken: Quantities = new Map()
    for (const item of picked.of(each.wo_no)) add(taken, item.sku, await picked.inStock(item))
    for (const { sku, need_qty } of each.mats)
      add(atHand, sku, Math.max(0, (taken.get(sku) ?? 0) - need_qty * (1 - left)))
  }
  return { unmade: items.map(unmadeOf), atHand }
}

const unreceived = WORKORDERS.derived((workOrder) => {
  const { no, order, item, done, inDone, receipt } = workOrder
  const received = Math.min(done, receipt?.qty ?? 0)
  return inDone ? undefined : { no, order, item, done, received, spoilt: spoiltOf(workOrder) }
})

/**
 * What is left to make of the orders that production makes, by their ids, and the materials that it has for them already. A work
 * order whose goods were received has nothing left of its materials, also where some of its pieces were spoilt.
 */
async function productionOf(
  reading: InCompany,
  orders: readonly ChainOrder[],
  needsFor: NeedsFor,
  picked: Picked,
) {
  const found = new Map<number, Progress>()
  const dispatched = orders.filter(isDispatched)
  if (!dispatched.length) return found
  const running = await unreceived(reading)
  const work = groupBy(running, ({ order }) => order)
  for (const order of dispatched) {
    const own = work.get(order.order_no) ?? []
    const atHand: Quantities = new Map()
    for (const item of own.flatMap(({ no }) => picked.of(no)))
      add(atHand, item.sku, await picked.inStock(item))
    let { items } = order
    for (const { item, done, received, spoilt } of own) {
      // What has been reported, but not received yet, needn't be made again.
      items = withMade(items, done - received, item)
      // Spoilt pieces have used up materials too.
      for (const [at, qty] of partsOf(order, done + spoilt, item).entries())
        for (const need of needsFor(order.items[at]!, qty) ?? []) add(atHand, need.sku, -need.qty)
    }
    found.set(order.id, { unmade: items.map(unmadeOf), atHand })
  }
  return found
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
