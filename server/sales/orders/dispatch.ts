/**
 * What production's own work orders do to a sales order. An order is made either by them or by the chain's work
 * orders, never by both. Either way it is delivered, and billed, in the chain.
 */
import { round } from '../../../api/money'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { perPiece } from '../../../api/sales/orders/rules'
import { SO, SO_STATES } from '../../../api/sales/orders/states'
import { inUnit } from '../../../api/warehouse/units'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { storeOrder, withProduced } from './chain-orders'
import { ORDERS } from './orders'
import { CHAIN_ORDERS } from './records'

/** Production has dispatched a work order that counts in `unit`. A refusal here undoes the dispatch. */
export async function orderDispatched(change: InCompany, row: SalesOrder, unit: string) {
  const order = await chainOrderOf(change, row)
  if (!order) return void (await ORDERS.put(change, { ...row, st: '生产中' }))
  const { status, dispatched = { unit } } = order
  if (!SO_STATES[status].open) refuse('该订单已发货，不能再派工')
  if (status !== SO.taken && !order.dispatched) refuse('该订单已在「业务全链路」转生产，不能再派工')
  if (unit !== dispatched.unit) refuse(`该订单已按「${dispatched.unit}」派工，单位要一致`)
  const apart = order.items.find((line) => !inUnit(1, unit, line.unit))
  if (apart) refuse(`订单按「${apart.unit}」计量，无法换算成「${unit}」\n请按订单的单位派工`)
  await storeOrder(change, { ...order, dispatched, status: status || SO.making })
}

/** Production has put goods into stock. An order that the chain doesn't know moves on by a quarter with each receipt. */
export async function orderReceived(
  change: InCompany,
  id: string,
  { sku, qty }: { sku: string; qty: number },
) {
  const row = await ORDERS.get(change, id)
  if (!row) return
  const order = await chainOrderOf(change, row)
  if (!order?.dispatched) {
    const pg = Math.min(row.pg + 25, 100)
    await ORDERS.put(change, pg < 100 ? { ...row, pg } : { ...row, pg, st: '已完成' })
    return
  }
  const { dispatched } = order
  // The goods fill the lines in their order, and the last line takes what is over.
  let left = qty
  const items = order.items.map((line, at, all) => {
    const factor = perPiece(order, line)
    const part = at === all.length - 1 ? left : Math.min(left, (line.qty - line.produced_qty) / factor)
    left -= part
    return { ...line, produced_qty: round(line.produced_qty + part * factor, 4) }
  })
  await storeOrder(change, withProduced({ ...order, dispatched: { ...dispatched, sku } }, items))
}

async function chainOrderOf(at: InCompany, { id, party = '' }: SalesOrder) {
  return (await CHAIN_ORDERS.all(at, { of: party })).find(({ order_no }) => order_no === id)
}
