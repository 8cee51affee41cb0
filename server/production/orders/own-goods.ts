/**
 * What a company makes for its own stores, such as boards for its devices. It comes in at the cost of its material, so whoever uses it
 * bears that, and the work on it. Customers' goods lie there without a cost until they leave.
 */
import { round, sum, toYuan } from '../../../api/money'
import { operationsCost, pricedPieces } from '../../../api/production/orders/cost-rules'
import type { OwnGoods, WorkOrder } from '../../../api/production/orders/work-orders'
import type { Amount } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { heldInWork } from '../../finance/ledger/sale-vouchers'
import { CHAIN_WORK } from '../../sales/orders/records'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { chainedOf } from './chained'
import { PICKS, WORKORDERS } from './records'

type Goods = Amount & { sku: string }

/** What the material of a work order's next goods has cost, which still makes as many as are `left`, these too. */
export async function costOfNext(
  reading: InCompany,
  { no, order, stored }: Pick<WorkOrder, 'no' | 'order' | 'stored'>,
  qty: number,
  left: number,
) {
  const picked = sum(await PICKS.all(reading, { of: no }), ({ costs = [] }) =>
    sum(costs, (cost) => cost ?? 0),
  )
  const held = Math.min(picked - (stored?.cost ?? 0), toYuan(await heldInWork(reading, order)))
  return round(Math.max(0, held) * Math.min(1, qty / left))
}

/**
 * These goods of a work order have come into the stores, or, below 0, never had. Without a `cost`, they are a customer's. Answers what of
 * its goods is the company's own by now.
 */
export async function withStored(
  change: InCompany,
  workOrder: WorkOrder,
  goods: Goods,
  cost?: number,
): Promise<OwnGoods | undefined> {
  if (cost === undefined) return undefined
  const { stored: before = { qty: 0, cost: 0, work: 0 } } = workOrder
  const qty = round(before.qty + goods.qty, 6)
  const work = qty && (await workOnMade(change, workOrder, qty))
  await addWork(change, goods, work - (before.work ?? 0))
  return { sku: goods.sku, qty, cost: sum([before.cost, cost]), work }
}

/** What the work on so many pieces of a work order has cost, also that on the parts in them. */
export async function workOnMade(reading: InCompany, workOrder: WorkOrder, qty: number) {
  const parts = sum(await PICKS.all(reading, { of: workOrder.no }), ({ works = [] }) => sum(works))
  // Its parts were drawn for all that it is to make.
  const each = operationsCost(workOrder) / Math.max(workOrder.done, qty) + parts / pricedPieces(workOrder)
  return round(each * qty, 6)
}

/**
 * These goods have come in as the company's own, or, below 0, left, with what the work on them has cost; without that, they are like the
 * others. Wages are booked by the month, so the stock's value holds no work: the mean for one piece is kept beside it.
 */
export async function addWork(change: InCompany, goods: Goods, cost?: number) {
  if (cost === undefined) return
  const { sql, session } = change
  const moved = await inStock(change, goods)
  await sql`update stock_values set work = (work * (qty - made - ${moved}) + ${cost}) / (qty - made)
    where company = ${session.company} and sku = ${goods.sku} and qty > made`
}

/** The material in what has come into the stores turns out to have cost so much more. */
export async function correctStored(change: InCompany, no: string, more: number) {
  const [own, chained] = [await WORKORDERS.get(change, no), await chainedOf(change, no)]
  const corrected = (stored: OwnGoods) => ({ ...stored, cost: sum([stored.cost, more]) })
  if (own?.stored) await WORKORDERS.put(change, { ...own, stored: corrected(own.stored) })
  if (chained?.stored) await CHAIN_WORK.put(change, { ...chained, stored: corrected(chained.stored) })
}

/** What the work on so much of the company's own goods has cost. */
export async function workOn(reading: InCompany, goods: Goods) {
  const { sql, session } = reading
  const [made] = await sql<{ each: number }>`select work as each from stock_values
    where company = ${session.company} and sku = ${goods.sku} and work <> 0`
  return made ? round(made.each * (await inStock(reading, goods)), 6) : 0
}

const inStock = async (reading: InCompany, goods: Goods) =>
  (await inStockUnitIfKnown(reading, goods, (await stockRowOf(reading, goods.sku)) ?? {})) ?? 0
