/** Material that a work order of production's own has waited for. The chain tells of its work orders itself. */
import { round, sum } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { Hears } from '../../base/hears'
import { notifyThoseWho } from '../../messaging/notices'
import { CHAIN_ORDERS } from '../../sales/orders/records'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { usableRowsOf } from '../../warehouse/stock/usable'
import { allRecipes, recipesOf } from '../materials/recipes/products'
import { needsOf } from '../materials/recipes/recipes'
import { unfinishedWorkOrders } from './records'

/** Whoever plans the work hears once all is there that a work order still needs. The older orders get theirs first. */
export const tellMaterialIsIn: Hears['goodsIn'] = async (change, arrivals) => {
  const isOfThese = ({ items }: { items: readonly { sku: string }[] }) =>
    items.some(({ sku }) => arrivals.has(sku))
  if (!(await allRecipes(change)).some(isOfThese)) return
  const sold = new Map((await CHAIN_ORDERS.open(change)).map((order) => [order.order_no, order]))
  const recipeFor = await recipesOf(change, sold)
  const left = new Map<string, number>()
  for (const order of await unfinishedWorkOrders(change)) {
    const recipe = await recipeFor(order)
    if (!recipe || !isOfThese(recipe)) continue
    let [lacked, lacks] = [false, false]
    for (const { sku, need, unit } of await needsOf(change, recipe, order)) {
      if (!need) continue
      const rows = (await usableRowsOf(change, sku)).filter(({ wh }) => wh !== LINE_STORE)
      const needed = (await inStockUnitIfKnown(change, { qty: need, unit }, rows[0] ?? {})) ?? need
      const spare = round((left.get(sku) ?? sum(rows, ({ qty }) => qty)) - needed, 6)
      left.set(sku, spare)
      lacks ||= spare < 0
      lacked ||= round(spare - (arrivals.get(sku) ?? 0), 6) < 0
    }
    if (lacked && !lacks)
      await notifyThoseWho(
        change,
        PLANNING,
        '📦 料已到齐，可以领料开工',
        `${order.no} ${order.prod}`,
        '生产',
        order.no,
      )
  }
}
