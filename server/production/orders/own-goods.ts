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
 * its goods is the company's own by now. Wages are booked by the month, so the stock's value holds no work. What that has cost for
 * one piece is kept beside it: the mean of the company's own, or that of the newest ones for a customer where there are no others.
 */
export async function withStored(
  change: InCompany,
  workOrder: WorkOrder,
  { sku, unit, qty }: Goods,
  cost?: number,
): Promise<OwnGoods | undefined> {
  const { no, done, stored: before = { qty: 0, cost: 0, work: 0 } } = workOrder
  const all = round(before.qty + qty, 6)
  const parts = sum(await PICKS.all(change, { of: no }), ({ works = [] }) => sum(works))
  // Its parts were drawn for all that it is to make.
  const each = operationsCost(workOrder) / Math.max(done, all) + parts / pricedPieces(workOrder)
  const work = all && round(each * all, 6)
  const { sql, session } = change
  const moved = await inStock(change, { sku, unit, qty })
  const [own, more] = cost === undefined ? ([0, 0] as const) : ([moved, work - (before.work ?? 0)] as const)
  const alone = moved > 0 ? (each * qty) / moved : null
  await sql`update stock_values set work = case when qty > made
      then (work * (qty - made - ${own}) + ${more}) / (qty - made) else coalesce(${alone}, work) end
    where company = ${session.company} and sku = ${sku}`
  return cost === undefined ? undefined : { sku, qty: all, cost: sum([before.cost, cost]), work }
}

/** The material in what has come into the stores turns out to have cost so much more. */
export async function correctStored(change: InCompany, no: string, more: number) {
  const [own, chained] = [await WORKORDERS.get(change, no), await chainedOf(change, no)]
  const corrected = (stored: OwnGoods) => ({ ...stored, cost: sum([stored.cost, more]) })
  if (own?.stored) await WORKORDERS.put(change, { ...own, stored: corrected(own.stored) })
  if (chained?.stored) await CHAIN_WORK.put(change, { ...chained, stored: corrected(chained.stored) })
}

/** What the work on so much of these goods has cost, where the company has made them. */
export async function workOn(reading: InCompany, goods: Goods) {
  const { sql, session } = reading
  const [made] = await sql<{ each: number }>`select work as each from stock_values
    where company = ${session.company} and sku = ${goods.sku} and work <> 0`
  return made ? round(made.each * (await inStock(reading, goods)), 6) : 0
}

const inStock = async (reading: InCompany, goods: Goods) =>
  (await inStockUnitIfKnown(reading, goods, (await stockRowOf(reading, goods.sku)) ?? {})) ?? 0
