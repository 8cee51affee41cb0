/** Material that a work order has waited for. */
import { round, sum } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { Hears } from '../../base/hears'
import type { InCompany } from '../../base/lists'
import { notifyThoseWho } from '../../messaging/notices'
import { withMaterials } from '../../sales/orders/materials/product-bills'
import { CHAIN_WORK } from '../../sales/orders/records'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { usableRowsOf } from '../../warehouse/stock/usable'
import { workOrdersMadeOf } from '../materials/recipes/recipes'
import { toIssue } from './picks'

/** Whoever plans the work hears once all is there that a work order still needs. The older orders get theirs first. */
export const tellMaterialIsIn: Hears['goodsIn'] = async (change, arrivals) => {
  const left = new Map<string, number>()
  for (const { no, prod, needs } of await waitingFor(change, arrivals)) {
    let [lacked, lacks] = [false, false]
    for (const { sku, qty, unit } of needs) {
      if (!qty) continue
      const rows = (await usableRowsOf(change, sku)).filter(({ wh }) => wh !== LINE_STORE)
      const needed = (await inStockUnitIfKnown(change, { qty, unit }, rows[0] ?? {})) ?? qty
      const spare = round((left.get(sku) ?? sum(rows, (row) => row.qty)) - needed, 6)
      left.set(sku, spare)
      lacks ||= spare < 0
      lacked ||= round(spare - (arrivals.get(sku) ?? 0), 6) < 0
    }
    if (lacked && !lacks)
      await notifyThoseWho(change, PLANNING, '📦 料已到齐，可以领料开工', `${no} ${prod}`, '生产', no)
  }
}

/** The work orders of production and of the chain that may wait for these goods, with what each needs; oldest first. */
async function waitingFor(reading: InCompany, goods: ReadonlyMap<string, number>) {
  const found = (await workOrdersMadeOf(reading, goods))
    .toReversed()
    .map(({ order: { no, prod, at }, needs }) => {
      return { no, prod, at, needs: needs.map(({ sku, need: qty, unit }) => ({ sku, qty, unit })) }
    })
  const isOfThese = ({ sku }: { sku: string }) => goods.has(sku)
  const drawing = (await CHAIN_WORK.open(reading)).filter(({ issued }) => !issued)
  // The bill of a product may have been entered since.
  if (!drawing.some(({ mats }) => !mats.length || mats.some(isOfThese))) return found
  const waiting = await withMaterials(reading, drawing)
  if (waiting.some(({ mats }) => mats.some(isOfThese)))
    for (const work of waiting)
      found.push({
        no: work.wo_no,
        prod: work.product_name,
        at: work.ps,
        needs: await toIssue(reading, work),
      })
  return found.toSorted((a, b) => a.at.localeCompare(b.at))
}
