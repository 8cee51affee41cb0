/** What a work order has paid for its material turns out to have been more, or less. */
import { round, toYuan } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import type { Costing } from '../../warehouse/costs/document-costs'
import { ORDERS } from '../../sales/orders/orders'
import { CHAIN_ORDERS, chainOrderOf } from '../../sales/orders/records'
import { PICKS } from './records'

/** By the pick of that paper, or by another one of the same work order. */
export async function correctPicked(
  change: InCompany,
  {
    sku,
    no: paper,
    record,
    undo,
    cents,
  }: Pick<Costing, 'no' | 'record' | 'undo'> & { sku: string; cents: number },
) {
  const picks = record ? await PICKS.all(change, { of: record }) : []
  const own = picks.filter(
    ({ no, report }) => no === paper || (undo && [no, report].includes(undo.split(' ')[1])),
  )
  for (const pick of own.length ? own : picks) {
    const { items, costs = [] } = pick
    const at = items.findIndex((item, place) => item.sku === sku && place < costs.length)
    if (at < 0) continue
    await PICKS.put(change, { ...pick, costs: costs.with(at, round((costs[at] ?? 0) + toYuan(cents), 6)) })
    return
  }
}

/** Goods that have left their order, by the voucher that booked it or the shipment from which they came back, and whoever has picked them. */
export async function correctLost(change: InCompany, order_no: string, by: number | string, cents: number) {
  const { party } = (await ORDERS.get(change, order_no)) ?? {}
  const order = await chainOrderOf(change, { id: order_no, party })
  for (const [item, line] of order?.items.entries() ?? []) {
    const lost = line.lostBy?.find(({ no, voucher }) => by === no || by === voucher)
    if (!lost) continue
    const lostBy = line.lostBy!.with(line.lostBy!.indexOf(lost), { ...lost, cents: lost.cents + cents })
    await CHAIN_ORDERS.put(change, { ...order!, items: order!.items.with(item, { ...line, lostBy }) })
    const pick = await PICKS.get(change, lost.no)
    const sku = line.dispatched?.sku ?? line.product_code
    if (pick) await correctPicked(change, { sku, no: pick.no, record: pick.wo, undo: '', cents })
    return
  }
}
