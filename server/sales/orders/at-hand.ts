/** Goods that lie in the store before they are ordered: a company that sells from stock needn't make them once more. */
import { round, sum } from '../../../api/money'
import type { ChainOrder } from '../../../api/sales/orders/chain'
import { undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { holdsGoods } from '../../../api/warehouse/rules'
import type { InCompany } from '../../base/lists'
import { stockRows } from '../../warehouse/stock-rows'
import { WAREHOUSES } from '../../warehouse/warehouses'
import { goodsOf } from './chain-store'
import { CHAIN_ORDERS } from './records'

/** What of this order's unmade goods is in the finished-goods stores, and wasn't made for another order. */
export async function atHandFor(reading: InCompany, order: ChainOrder) {
  const wanted = new Map<string, { unmade: number; worth: number }>()
  for (const [item, line] of order.items.entries()) {
    const { sku } = goodsOf(order, item)
    const { unmade, worth } = wanted.get(sku) ?? { unmade: 0, worth: 0 }
    const more = unmadeOf(line)
    if (more) wanted.set(sku, { unmade: round(unmade + more, 6), worth: worth + more * line.price })
  }
  if (!wanted.size) return []
  const made = new Map<string, number>()
  for (const other of await CHAIN_ORDERS.open(reading))
    for (const [item, line] of other.items.entries()) {
      const { sku } = goodsOf(other, item)
      made.set(sku, (made.get(sku) ?? 0) + undeliveredOf(line))
    }
  const stores = (await WAREHOUSES.all(reading)).filter(holdsGoods).map(({ id }) => id)
  const rows = (await stockRows(reading)).filter(({ wh }) => stores.includes(wh))
  return [...wanted].flatMap(([sku, { unmade, worth }]) => {
    const own = rows.filter((row) => row.sku === sku)
    const qty = round(sum(own, (row) => row.qty) - (made.get(sku) ?? 0), 6)
    if (qty <= 0) return []
    const { name, unit } = own[0]!
    const sent = Math.min(qty, unmade)
    return { sku, name, qty, unit, wanted: sent, worth: round((worth * sent) / unmade) }
  })
}
