/** Goods that lie in the store before they are ordered: a company that sells from stock needn't make them once more. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import type { ChainOrder, Held } from '../../../api/sales/orders/chain'
import { undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { holdsGoods } from '../../../api/warehouse/rules'
import { inUnit } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { stockRows } from '../../warehouse/stock-rows'
import { WAREHOUSES } from '../../warehouse/warehouses'
import { weightOf } from '../../warehouse/weights'
import { goodsOf } from './chain-store'
import { CHAIN_ORDERS } from './records'

/**
 * What of this order's unmade goods is in the finished-goods stores, in their unit, and wasn't made for another order.
 * `promised` is what was, where there is nothing else, and names those orders.
 */
export async function atHandFor(reading: InCompany, order: ChainOrder) {
  const lines = order.items.flatMap((line, item) => {
    const more = unmadeOf(line)
    return more ? [{ ...goodsOf(order, item, more), worth: more * line.price }] : []
  })
  if (!lines.length) return { atHand: [], promised: [] }
  const made = (await CHAIN_ORDERS.open(reading)).flatMap((other) =>
    other.items.map((line, item) => ({
      ...goodsOf(other, item, undeliveredOf(line)),
      whose: `${other.order_no} ${other.customer_name}`.trim(),
    })),
  )
  const stores = (await WAREHOUSES.all(reading)).filter(holdsGoods).map(({ id }) => id)
  const rows = (await stockRows(reading)).filter(({ wh }) => stores.includes(wh))
  const [atHand, promised] = [[] as Held[], [] as (Held & { whose: string })[]]
  for (const [sku, wanted] of groupBy(lines, (line) => line.sku)) {
    const own = rows.filter((row) => row.sku === sku)
    if (!own.length) continue
    const { name, unit } = own[0]!
    const kg = await weightOf(reading, sku)
    const inStock = (goods: { qty: number; unit: string }) => inUnit(goods.qty, goods.unit, unit, kg) ?? 0
    const unmade = round(sum(wanted, inStock), 6)
    const others = made.filter((goods) => goods.sku === sku && goods.qty)
    const there = sum(own, (row) => row.qty)
    const free = round(there - sum(others, inStock), 6)
    const qty = free > 0 ? free : there
    if (qty <= 0 || !unmade) continue
    const sent = Math.min(qty, unmade)
    const worth = round((sum(wanted, (line) => line.worth) * sent) / unmade)
    const held = { sku, name, qty, unit, wanted: sent, worth }
    if (free > 0) atHand.push(held)
    else promised.push({ ...held, whose: [...new Set(others.map(({ whose }) => whose))].join('、') })
  }
  return { atHand, promised }
}
