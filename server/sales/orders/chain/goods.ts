/** The shipments of an order's goods. */
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import type { Shipment } from '../../../../api/sales/orders/desk'
import type { Acting, InCompany } from '../../../base/lists'
import { dayOf, FOUND } from '../../../base/same-event'
import { countFollows } from '../../../warehouse/documents/counts'
import { movedBefore, STOCK_COUNTS } from '../../../warehouse/stock/counted'
import type { Booker } from '../../../warehouse/stock/stock'
import { SHIPMENTS } from '../records'
import { goodsOf, orderOf } from './store'

export async function addShipment(change: Acting, shipment: Omit<Shipment, 'no' | 'at'>) {
  const no = await SHIPMENTS.newKey(change, (count) => `S-${2201 + count}`)
  return SHIPMENTS.put(change, { ...shipment, no, at: dayOf(change) })
}

/** What has given way to the goods that leave now was no shipment of its own. */
export async function dropShipments(change: InCompany, replaced: readonly string[]) {
  for (const movement of replaced) {
    const [name, no = ''] = movement.split(' ')
    if (name === 'shipment') await SHIPMENTS.remove(change, no)
  }
}

/**
 * What a stock count has missed of an order's goods may have left before it. Whoever sends so many is asked, and then they are there, to leave
 * in the place that this answers.
 */
export async function findMissed(
  change: Booker,
  { items }: ChainOrder,
  sent: readonly { sku: string; unit: string; qty: number }[],
  from?: string,
) {
  for (const { no } of items.flatMap(({ lostBy = [] }) => lostBy)) {
    const { wh } = (await STOCK_COUNTS.get(change, no)) ?? {}
    if (!wh || (from ?? wh) !== wh) continue
    const lines = sent.map(({ sku, unit, qty }) => ({ sku, wh, unit, qty: -qty }))
    const { place, before } = await movedBefore(change, lines, { as: 'sale', rel: '' })
    if (!before.length) continue
    for (const { sku } of before) change.entry!.own.add(`${FOUND} ${sku}`)
    await countFollows(change, place!, before)
    return place
  }
  return undefined
}

/** The order with all that is there for it, before so much of each line leaves. */
export async function orderToSend(change: Acting, id: number, goods: readonly number[] = []) {
  const order = await orderOf(change, id)
  const sent = order.items.flatMap((_, item) => (goods[item] ? goodsOf(order, item, goods[item]) : []))
  const place = await findMissed(change, order, sent)
  return { stored: place ? await orderOf(change, id) : order, place }
}
