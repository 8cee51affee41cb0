/** Material that a work order of production's own has waited for. The chain tells of its work orders itself. */
import { round, sum } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { Hears } from '../../base/hears'
import { notifyThoseWho } from '../../messaging/notices'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { usableRowsOf } from '../../warehouse/stock/usable'
import { workOrdersMadeOf } from '../materials/recipes/recipes'

/** Whoever plans the work hears once all is there that a work order still needs. The older orders get theirs first. */
export const tellMaterialIsIn: Hears['goodsIn'] = async (change, arrivals) => {
  const left = new Map<string, number>()
  for (const { order, needs } of (await workOrdersMadeOf(change, arrivals)).toReversed()) {
    let [lacked, lacks] = [false, false]
    for (const { sku, need, unit } of needs) {
      if (!need) continue
      const rows = (await usableRowsOf(change, sku)).filter(({ wh }) => wh !== LINE_STORE)
      const needed = (await inStockUnitIfKnown(change, { qty: need, unit }, rows[0] ?? {})) ?? need
      const spare = round((left.get(sku) ?? sum(rows, ({ qty }) => qty)) - needed, 6)
      left.set(sku, spare)
      lacks ||= spare < 0
      lacked ||= round(spare - (arrivals.get(sku) ?? 0), 6) < 0
    }
    const text = `${order.no} ${order.prod}`
    if (lacked && !lacks)
      await notifyThoseWho(change, PLANNING, '📦 料已到齐，可以领料开工', text, '生产', order.no)
  }
}
