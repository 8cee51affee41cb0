/** What work orders cost and earn. */
import { groupBy } from '../../../api/groups'
import { round, sum, toYuan } from '../../../api/money'
import type { Lists } from '../../../api/records'
import type { NamedGoods } from '../../../api/production/floor/needs'
import {
  enteredHours,
  itemsOf,
  marginOf,
  materialCost,
  operationsCost,
  overrunsOf,
  pricedPieces,
} from '../../../api/production/orders/cost-rules'
import type { CostsApi, FullCost, Margin } from '../../../api/production/orders/costs'
import { quantityOf } from '../../../api/production/orders/rules'
import { rest } from '../../../api/purchasing/amounts'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { currentQuotations } from '../../../api/purchasing/quotations/rules'
import { materialFor } from '../../../api/sales/orders/rules'
import { ORDER_STATES } from '../../../api/sales/orders/states'
import { asTyped, inUnit } from '../../../api/warehouse/units'
import { type Endpoints, refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { byOwnName } from '../../base/references'
import { reckonedFrom } from '../../base/reports'
import { isHeld, WORK_COSTS } from '../../finance/costing/records'
import { priceBook, SUPPLIER_QUOTATIONS } from '../../purchasing/quotations'
import { billsOf, withPartsOf } from '../../sales/orders/materials/product-bills'
import { ORDERS } from '../../sales/orders/orders'
import { CHAIN_WORK } from '../../sales/orders/records'
import { demoMaterials } from '../../warehouse/demo'
import { MATERIALS } from '../../warehouse/masters/materials'
import { unpricedWork } from '../structure/process-logs'
import { asOwn, eitherWorkOrder } from './chained'
import { costsOfOrders } from './costs-of-orders'
import { outsideFees } from './outside-fees'
import { forCaller, PICKS, WORKORDERS } from './records'

const read = { module: 'mes' } as const
const priced = { ...read, prices: true } as const
/** What the demonstration company pays for a material that nobody has quoted. */
const DEMO_PRICE = 80

/** What the margins need of each work order and sales order, and the operations over their hours. */
function workedOn(workOrder: WorkOrder) {
  const { no, prod, order, item, part, unit, at } = workOrder
  const [qty, operations] = [pricedPieces(workOrder), operationsCost(workOrder)]
  // Where hours stand, an operation costs those, and not the wages.
  const timed = workOrder.ops.flatMap((op) => (enteredHours(workOrder, op) ? op.name : []))
  return { no, prod, order, item, part, at, qty, unit, operations, timed }
}
const worked = WORKORDERS.derived(workedOn)
const chained = CHAIN_WORK.derived((work) => workedOn(asOwn(work)))
const sold = ORDERS.derived(({ id, amount = 0, qty: text, st, unmade = 0, sold: lines }) => {
  const { qty = 0, unit } = quantityOf(text)
  // An order that was closed early pays only for what was made by then.
  const { qty: missing = 0 } = quantityOf(text, ORDER_STATES[st].open ? 0 : unmade)
  return { id, amount, ordered: { qty: qty - missing, unit }, lines }
})
const fullCosts = WORK_COSTS.derived(({ detail: _detail, ...costed }) => costed)
const overrun = WORKORDERS.derived((workOrder) => {
  const overruns = overrunsOf(workOrder)
  return overruns.length ? overruns : undefined
})

export const costs: Endpoints<CostsApi> = {
  'GET /prod/wo/cost': {
    right: priced,
    async run(reading, { no }) {
      const workOrder = (await eitherWorkOrder(reading, no ?? '')) ?? refuse('工单不存在')
      const picks = await PICKS.all(reading, { of: workOrder.no })
      const priceOf = await materialPrices(reading)
      const { cost, detail } = materialCost(picks.toReversed().flatMap((pick) => itemsOf(pick, priceOf)))
      const full = await fullCostOf(reading, workOrder, cost)
      return { cost, detail, full, order: forCaller(reading, workOrder) }
    },
  },

  'GET /prod/wo/margins': {
    right: priced,
    async run(reading, query) {
      const { rows, low, ...all } = await margins(reading)
      const newest = limitOf(query.newest, Number.MAX_SAFE_INTEGER)
      return {
        ...all,
        rows: rows.slice(0, newest),
        more: rows.length > newest,
        low: low.length,
        warned: low.slice(0, newest),
      }
    },
  },

  'GET /prod/wo/overruns': {
    right: read,
    async run(reading, query) {
      const { seesPrices } = reading.session
      const all = (await overrun(reading)).toReversed().flat()
      const most = limitOf(query.most, Number.MAX_SAFE_INTEGER)
      const rows = all.toSorted((a, b) => b.percent - a.percent).slice(0, most)
      return {
        rows: rows.map((each) => (seesPrices ? each : { ...each, extra: undefined })),
        count: all.length,
        high: all.filter(({ level }) => level === '高').length,
        over: sum(all, ({ over }) => over),
        extra: seesPrices ? sum(all, ({ extra = 0 }) => extra) : undefined,
      }
    },
  },
}

async function fullCostOf(
  reading: InCompany,
  workOrder: WorkOrder,
  material: number,
): Promise<FullCost | undefined> {
  const costed = await WORK_COSTS.get(reading, workOrder.no)
  if (!costed || isOutdated(costed, material + operationsCost(workOrder))) return undefined
  const { mat_cost, labor_cost, energy_cost, oh_cost, total_cost } = costed
  return { mat_cost, labor_cost, energy_cost, oh_cost, total_cost }
}

/** Whether the work order has cost more, or less, since costing was last run. What a closed month's sheet holds stays. */
const isOutdated = (costed: Pick<Lists['workCosts'], 'direct' | 'settled' | 'summed'>, now: number) =>
  !isHeld(costed) && round(costed.direct ?? NaN) !== round(now)

/** All margins, newest first, and those that are low. */
const margins = reckonedFrom(
  [
    ...(['workOrders', 'chainWorkOrders', 'orders', 'chainOrders', 'picks', 'procLogs'] as const),
    ...(['materials', 'productBills', 'supplierQuotations', 'priceBook', 'workCosts', 'stock'] as const),
  ],
  async (reading) => {
    const [own, ofChain] = [await worked(reading), await chained(reading)]
    const { costs, unpriced } = await pickedCosts(reading)
    const fees = await outsideFees(reading)
    // Production may have taken over what nobody had begun.
    const begun = ofChain.filter(
      ({ no, qty, operations }) => qty || operations || costs.get(no) || fees.get(no),
    )
    const all = [...own, ...begun]
    const sharing = groupBy(all, lineServed)
    const { givenUp, fromStock } = await costsOfOrders(reading, all)
    const orders = new Map((await sold(reading)).map((order) => [order.id, order]))
    const full = new Map((await fullCosts(reading)).map((costed) => [costed.wo_no, costed]))
    const made = all.map((workOrder): Dated => {
      const { no, prod, order, item, part, operations, at } = workOrder
      const line = lineServed(workOrder)
      const paid = orders.get(order)
      // Where the order has several products, each earns its own price.
      const own = item === undefined ? undefined : paid?.lines?.[item]
      const sale = own ? { amount: own.amount, ordered: own } : paid
      const [picked, costed] = [costs.get(no) ?? 0, full.get(no)]
      const drawn = picked + toYuan(fees.get(no) ?? 0)
      const given = givenUp.get(no) ?? { material: 0, work: 0 }
      const [material, work] = [round(drawn - given.material, 6), round(operations - given.work, 6)]
      return {
        at,
        item,
        no,
        prod,
        order: paid ? order : '',
        revenue: sale && !part ? shareOf(workOrder, sharing.get(line)!, sale) : 0,
        material,
        operations: work,
        full:
          costed && !isOutdated(costed, picked + operations)
            ? round((costed.total_cost * (material + work)) / (drawn + operations || 1), 6)
            : undefined,
      }
    })
    const bought = fromStock.map(({ order, sku, items, share, material, work: operations, at }): Dated => {
      const lines = items.flatMap((item) => orders.get(order)?.lines?.[item] ?? [])
      const amount = sum(lines, (line) => line.amount)
      const earned = sum(made, (row) =>
        row.order === order && items.includes(row.item ?? 0) ? row.revenue : 0,
      )
      const revenue = Math.min(rest(amount, earned), round(amount * share))
      return { at, no: '', prod: lines[0]?.prod ?? sku, order, revenue, material, operations }
    })
    const rows = [...made, ...bought]
      .toSorted((a, b) => a.at.slice(0, 10).localeCompare(b.at.slice(0, 10)))
      .toReversed()
      .map(({ at: _at, item: _item, ...row }): Margin => row)
    // No piece price is missing where an operation costs its hours.
    const timed = new Map(all.map((workOrder) => [workOrder.no, workOrder.timed]))
    const unset = (await unpricedWork(reading)).filter(
      ({ wo, step, lacks }) => lacks === '单价' && timed.get(wo)?.includes(step) === false,
    )
    const totalOf = (part: 'revenue' | 'material' | 'operations') => sum(rows, (each) => each[part])
    return {
      rows,
      low: rows.filter((each) => marginOf(each).isLow),
      total: {
        revenue: totalOf('revenue'),
        material: totalOf('material'),
        operations: totalOf('operations'),
      },
      unpriced: all.some(({ no }) => unpriced.has(no)),
      unset: [...new Set(unset.map(({ step }) => step))],
    }
  },
)

/** What the picks of each work order cost, and for which of them a material without a price was picked. */
async function pickedCosts(reading: InCompany) {
  const priceOf = await materialPrices(reading)
  const costs = new Map<string, number>()
  const unpriced = new Set<string>()
  for (const pick of await PICKS.all(reading)) {
    const { wo } = pick
    for (const { price, amount } of itemsOf(pick, priceOf)) {
      costs.set(wo, round((costs.get(wo) ?? 0) + amount, 6))
      if (price === undefined) unpriced.add(wo)
    }
  }
  return { costs, unpriced }
}

type Dated = Margin & { at: string; item?: number }
type Made = Pick<WorkOrder, 'qty' | 'unit'>
type Sold = Pick<Awaited<ReturnType<typeof sold>>[number], 'amount' | 'ordered'>
type Worked = ReturnType<typeof workedOn>
/** Work orders for one product of an order share what that earns. Its parts earn nothing. */
const lineServed = ({ no, order, item, part }: Worked) => (part ? no : `${order} ${item ?? ''}`)

/** A work order's part of what its sales order earns: as much as it makes of the ordered quantity. */
function shareOf({ qty, unit }: Made, all: readonly Made[], { amount, ordered }: Sold) {
  if (!amount || !qty) return 0
  const quantities = all.flatMap((each) => inUnit(each.qty, each.unit, unit) ?? [])
  // Where their units can't be converted to each other, all work orders have equal parts.
  if (quantities.length < all.length) return round(amount / all.length)
  const wanted = ordered.qty ? (inUnit(ordered.qty, ordered.unit, unit) ?? 0) : 0
  // More may be made than was ordered, but no more is paid.
  return round((amount * qty) / Math.max(wanted, sum(quantities)))
}

/**
 * Finds the price of picked goods: the lowest quote that still holds, or else the material master's. Goods whose code the
 * master lacks cost what the master knows of their name. What has a bill of its own costs what its parts do.
 */
export async function materialPrices(reading: InCompany) {
  if (isDemoCompany(reading)) return demoPrices(reading)
  const masters = await MATERIALS.all(reading)
  const prices = new Map(masters.map(({ sku, price, supplied }) => [sku, supplied ? 0 : price || undefined]))
  for (const [sku, quotations] of currentQuotations(await SUPPLIER_QUOTATIONS.all(reading)))
    prices.set(sku, Math.min(...quotations.map(({ price }) => price)))
  const codes = byOwnName(masters)
  const bills = await billsOf(reading)
  return ({ sku: given = '', name }: NamedGoods) => {
    const sku = prices.has(given) || bills.has(given) ? given : (codes.get(name)?.sku ?? '')
    for (const made of withPartsOf(bills, [sku]).toReversed()) {
      const cost = sum(
        bills.get(made) ?? [],
        (part) => materialFor(part, asTyped(1)) * (prices.get(part.sku) ?? 0),
      )
      if (cost) prices.set(made, cost)
    }
    return prices.get(sku)
  }
}

/** The demonstration has a price book of its own, which goes by the names that its materials began with. */
async function demoPrices(reading: InCompany) {
  const names = new Map(demoMaterials().map(({ sku, name }) => [sku, name]))
  const book = new Map((await priceBook(reading)).map(({ mat, quotes }) => [mat, quotes.map(({ p }) => p)]))
  return ({ sku = '', name }: NamedGoods) => {
    const quoted = book.get(names.get(sku) ?? name)
    return quoted?.length ? Math.min(...quoted) : DEMO_PRICE
  }
}
