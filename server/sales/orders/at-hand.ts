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
  const wanted = new Map<string, number>()
  for (const [item, line] of order.items.entries()) {
    const { sku } = goodsOf(order, item)
    if (unmadeOf(line)) wanted.set(sku, round((wanted.get(sku) ?? 0) + unmadeOf(line), 6))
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
  return [...wanted].flatMap(([sku, unmade]) => {
    const own = rows.filter((row) => row.sku === sku)
    const qty = round(sum(own, (row) => row.qty) - (made.get(sku) ?? 0), 6)
    return qty > 0 ? { sku, name: own[0]!.name, qty, unit: own[0]!.unit, wanted: Math.min(qty, unmade) } : []
  })
}
