/**
 * What production's own work orders and the sales desk's shipments do to a sales order. An order is made either by
 * production or by the chain's work orders, never by both. Either way it is billed in the chain.
 */
import { round } from '../../../api/money'
import type { MaterialPick } from '../../../api/production/orders/work-orders'
import type { ChainOrder, OrderLine } from '../../../api/sales/orders/chain'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { perPiece, unmadeOf } from '../../../api/sales/orders/rules'
import { SO, SO_STATES, WO } from '../../../api/sales/orders/states'
import { clearerUnit, inUnit } from '../../../api/warehouse/units'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { PICKS } from '../../production/orders/records'
import { goodsOf, storeOrder, withProduced } from './chain-store'
import { ORDERS } from './orders'
import { billsOf } from './product-bills'
import { CHAIN_WORK, chainOrderOf } from './records'

/** The chain's order, and those of its work orders that nobody has begun. Refuses where production can't make it. */
export async function dispatchable(reading: InCompany, row: SalesOrder) {
  const order = await chainOrderOf(reading, row)
  if (!order) return { idle: [] }
  const { name, open } = SO_STATES[order.status]
  if (!open) refuse(`该订单${name}，不能再派工`)
  const work = order.dispatched ? [] : await CHAIN_WORK.all(reading, { of: order.id })
  if (work.some(({ issued, status }) => issued || status !== WO.waiting))
    refuse('该订单已在「业务全链路」转生产并开工，不能再派工')
  return { order, idle: work }
}

/**
 * Production has dispatched a work order that counts in `unit`. It takes over what the chain hasn't begun. A refusal here
 * undoes the dispatch.
 */
export async function orderDispatched(change: InCompany, row: SalesOrder, unit: string) {
  const { order, idle } = await dispatchable(change, row)
  if (!order) return void (await ORDERS.put(change, { ...row, st: '生产中' }))
  for (const work of idle) await CHAIN_WORK.put(change, { ...work, status: WO.closed })
  const { status, dispatched = { unit } } = order
  if (unit !== dispatched.unit) refuse(`该订单已按「${dispatched.unit}」派工，单位要一致`)
  const units = new Set(order.items.map((line) => line.unit))
  if (order.items.some(({ unit: other }) => !inUnit(1, order.items[0]!.unit, other)))
    refuse(
      `订单按「${[...units].join('」「')}」分别计量，不能合并派工\n请在「业务全链路」点「转生产」，每种产品一张工单`,
    )
  const apart = order.items.find((line) => !inUnit(1, unit, line.unit))
  if (apart) refuse(`订单按「${apart.unit}」计量，无法换算成「${unit}」\n请按订单的单位派工`)
  // An order is taken without a unit, and production knows that chairs are counted in 把.
  const items = order.items.map((line) => ({ ...line, unit: clearerUnit(line.unit, unit) }))
  await storeOrder(change, { ...order, items, dispatched, status: status || SO.making })
}

/** Production has put goods into stock. An order that the chain doesn't know moves on by a quarter with each receipt. */
export async function orderReceived(
  change: InCompany,
  id: string,
  { wo, sku, qty }: { wo: string; sku: string; qty: number },
) {
  const row = await ORDERS.get(change, id)
  if (!row) return
  const order = await chainOrderOf(change, row)
  if (!order?.dispatched) {
    const pg = Math.min(row.pg + 25, 100)
    await ORDERS.put(change, pg < 100 ? { ...row, pg } : { ...row, pg, st: '已完成' })
    return
  }
  const dispatched = { ...order.dispatched, sku }
  const line = lineMadeOf(order, await billsOf(change), await PICKS.all(change, { of: wo }))
  await storeOrder(change, withProduced({ ...order, dispatched }, filled(order, qty, line)))
}

/** The order's only line that is made of what was picked. A work order for several lines makes them in turn. */
export function lineMadeOf(
  { items }: ChainOrder,
  bills: Awaited<ReturnType<typeof billsOf>>,
  picks: readonly Pick<MaterialPick, 'items'>[],
) {
  const picked = new Set(picks.flatMap((pick) => pick.items.map(({ sku }) => sku)))
  const isMade = ({ product_code }: OrderLine) =>
    bills.get(product_code)?.every(({ sku }) => picked.has(sku)) ?? false
  const [only, another] = items.flatMap((line, at) => (isMade(line) ? at : []))
  return another === undefined ? only : undefined
}

/**
 * The order's lines with so many more pieces of production. They fill the line for which they were made, then the others
 * in turn; the last takes what is over.
 */
export function filled(order: ChainOrder, pieces: number, made = 0) {
  const items = [...order.items]
  const turns = [...new Set([made, ...items.keys()])]
  let left = pieces
  for (const at of turns) {
    const line = items[at]!
    const factor = perPiece(order, line)
    const part = at === turns.at(-1) ? left : Math.min(left, unmadeOf(line) / factor)
    left -= part
    items[at] = { ...line, produced_qty: round(line.produced_qty + part * factor, 4) }
  }
  return items
}

/** The order as it was before so many pieces came: those of the line for which they were made, else the last ones. */
export function beforeThese(order: ChainOrder, pieces: number, made = order.items.length - 1): ChainOrder {
  const items = [...order.items]
  let left = pieces
  for (const at of new Set([made, ...[...items.keys()].toReversed()])) {
    const line = items[at]!
    const factor = perPiece(order, line)
    const part = Math.min(left, line.produced_qty / factor)
    left -= part
    items[at] = { ...line, produced_qty: round(line.produced_qty - part * factor, 4) }
  }
  return { ...order, items }
}

/**
 * The sales desk has shipped goods for the order. What wasn't made for it came out of the stock, and needn't be made
 * any more.
 */
export async function orderShipped(
  change: InCompany,
  row: SalesOrder,
  { sku, qty, unit }: { sku: string; qty: number; unit: string },
) {
  const order = await chainOrderOf(change, row)
  if (!order) return
  const { name, open } = SO_STATES[order.status]
  // Nobody could bill the goods any more.
  if (!open && order.status !== SO.sent) refuse(`订单 ${row.id} ${name}，不能再发货`)
  const named = order.items.findIndex((_, item) => goodsOf(order, item).sku === sku)
  // An order for one product is served by whatever is shipped for it, also under another code.
  const item = order.items.length > 1 ? named : 0
  const line = order.items[item]
  if (!line) return
  const delivered_qty = round(line.delivered_qty + (inUnit(qty, unit, line.unit) ?? qty), 4)
  const after = { ...line, delivered_qty, produced_qty: Math.max(line.produced_qty, delivered_qty) }
  await storeOrder(change, withProduced(order, order.items.with(item, after)))
}
