/** What products need of each material: those of a typed plan, or those that the open sales orders still ask for. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { spoiltOf } from '../../../api/production/orders/rules'
import type { ChainOrder, ChainWorkOrder, OrderLine } from '../../../api/sales/orders/chain'
import type { NamedLine, PlanLine } from '../../../api/sales/orders/mrp'
import { materialFor, unmadeOf } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { PICKS, WORKORDERS } from '../../production/orders/records'
import { stockRows, toldInStock } from '../../warehouse/stock'
import { leftOf } from './chain-making'
import { beforeThese, filled, lineMadeOf } from './dispatch'
import { billsOf } from './product-bills'
import { CHAIN_ORDERS, CHAIN_WORK } from './records'

type Bills = Awaited<ReturnType<typeof billsOf>>

/** Quantities of materials, by their code. */
type Quantities = Map<string, number>

export interface Demand {
  items: NamedLine[]
  /** The products that have no bill. */
  miss: string[]
  materials: Quantities
}

export async function typedDemand(reading: InCompany, lines: readonly PlanLine[]): Promise<Demand> {
  const bills = await billsOf(reading)
  const materials: Quantities = new Map()
  for (const [code, own] of groupBy(lines, ({ product_code }) => product_code)) {
    const products = sum(own, ({ qty }) => qty)
    addNeeds(materials, bills, code, products)
  }
  const items = lines.map((line) => ({ ...line, product_name: nameOf(line, bills) }))
  return { items, miss: withoutBill(items, bills), materials }
}

/**
 * Of each order, the materials for what is still to be made, less those that have been issued for it already. `closing` is
 * the number of an order that is about to end.
 */
export async function openDemand(
  reading: InCompany,
  closing?: string,
): Promise<Demand & { so_count: number }> {
  const open = await CHAIN_ORDERS.open(reading)
  const orders = open.filter(({ status, order_no }) => SO_STATES[status].unmade && order_no !== closing)
  const bills = await billsOf(reading)
  const chainWork = groupBy(await CHAIN_WORK.all(reading), ({ order_id }) => order_id)
  const inProduction = await productionOf(reading, orders, bills)

  const materials: Quantities = new Map()
  const lines: (OrderLine & Pick<ChainOrder, 'dd'>)[] = []
  let so_count = 0
  for (const order of orders) {
    const { unmade, atHand } = inProduction.get(order.id) ?? inChain(order, chainWork.get(order.id))
    const own = order.items.flatMap((line, item) =>
      unmade[item] ? { ...line, dd: order.dd, qty: unmade[item] } : [],
    )
    const needs: Quantities = new Map()
    for (const { product_code, qty } of own) addNeeds(needs, bills, product_code, qty)
    const missing = [...needs].flatMap(([sku, qty]) => {
      const rest = round(qty - Math.max(0, atHand.get(sku) ?? 0), 4)
      return rest > 0 ? [[sku, rest] as const] : []
    })
    if (!missing.length && own.every(({ product_code }) => bills.has(product_code))) continue
    for (const [sku, qty] of missing) add(materials, sku, qty)
    lines.push(...own)
    so_count++
  }

  const byProduct = groupBy(lines, ({ product_code, product_name }) => product_code || product_name)
  const items = [...byProduct.values()].map((own): NamedLine => {
    const [due_date = null] = own.flatMap(({ dd }) => dd || []).sort()
    const { product_code } = own[0]!
    return { product_code, product_name: nameOf(own[0]!, bills), qty: sum(own, ({ qty }) => qty), due_date }
  })
  return { items, miss: withoutBill(items, bills), materials, so_count }
}

/** How far an order is: what each of its lines still lacks, and the materials that lie ready for that. */
interface Progress {
  unmade: number[]
  atHand: Quantities
}

function inChain({ items }: ChainOrder, work: readonly ChainWorkOrder[] = []): Progress {
  const atHand: Quantities = new Map()
  for (const each of work)
    for (const { sku, issued_qty } of each.mats) add(atHand, sku, (issued_qty * leftOf(each)) / each.qty)
  return { unmade: items.map(unmadeOf), atHand }
}

const unreceived = WORKORDERS.telling((workOrder) => {
  const { no, order, done, inDone, receipt } = workOrder
  const received = Math.min(done, receipt?.qty ?? 0)
  return inDone ? undefined : { no, order, done, received, spoilt: spoiltOf(workOrder) }
})

/**
 * The same for the orders that production makes, by their ids. A work order whose goods were received has nothing left
 * of its materials, also where some of its pieces were spoilt.
 */
async function productionOf(reading: InCompany, orders: readonly ChainOrder[], bills: Bills) {
  const found = new Map<number, Progress>()
  const dispatched = orders.filter((order) => order.dispatched)
  if (!dispatched.length) return found
  const running = await unreceived(reading)
  const work = groupBy(running, ({ order }) => order)
  const picks = groupBy(await PICKS.all(reading), ({ wo }) => wo)
  const stock = new Map((await stockRows(reading)).map((row) => [row.sku, row]))
  for (const order of dispatched) {
    const own = work.get(order.order_no) ?? []
    const atHand: Quantities = new Map()
    for (const item of own.flatMap(({ no }) => picks.get(no) ?? []).flatMap(({ items }) => items))
      add(atHand, item.sku, (await toldInStock(reading, item, stock.get(item.sku) ?? {})) ?? item.qty)
    // A part of what these have made may have been received. It has used up materials of these picks, like the rest.
    const lines = new Map(own.map(({ no }) => [no, lineMadeOf(order, bills, picks.get(no) ?? [])]))
    const begun = own.reduce((was, { no, received }) => beforeThese(was, received, lines.get(no)), order)
    const after = (piecesOf: (each: (typeof own)[number]) => number) =>
      own.reduce((now, each) => ({ ...now, items: filled(now, piecesOf(each), lines.get(each.no)) }), begun)
        .items
    // Spoilt pieces have used up materials too.
    const used: Quantities = new Map()
    for (const [item, { product_code, produced_qty }] of after(({ done, spoilt }) => done + spoilt).entries())
      addNeeds(used, bills, product_code, produced_qty - begun.items[item]!.produced_qty)
    for (const [sku, qty] of used) add(atHand, sku, -qty)
    // What has been reported, but not received yet, needn't be made again.
    found.set(order.id, { unmade: after(({ done }) => done).map(unmadeOf), atHand })
  }
  return found
}

function add(quantities: Quantities, sku: string, qty: number) {
  quantities.set(sku, (quantities.get(sku) ?? 0) + qty)
}

function addNeeds(needs: Quantities, bills: Bills, code: string, products: number) {
  for (const each of bills.get(code) ?? []) add(needs, each.sku, materialFor(each, products))
}

const nameOf = (
  { product_code, product_name }: Pick<NamedLine, 'product_code'> & Partial<NamedLine>,
  bills: Bills,
) => product_name || bills.get(product_code)?.[0]?.product_name || product_code

const withoutBill = (items: readonly NamedLine[], bills: Bills) => [
  ...new Set(
    items.flatMap(({ product_code, product_name }) => (bills.has(product_code) ? [] : product_name || '—')),
  ),
]
