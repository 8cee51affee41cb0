/** A work order of the chain that ends early gives back the material that it has drawn and not begun to use. */
import { groupBy } from '../../../../api/groups'
import { round, sum, figureText, partsOf } from '../../../../api/money'
import type { ChainWorkOrder } from '../../../../api/sales/orders/chain'
import { leftOf } from '../../../../api/sales/orders/rules'
import { isDivisible } from '../../../../api/warehouse/units'
import type { InCompany } from '../../../base/lists'
import { dependOn } from '../../../org/endings'
import { heldFor } from '../../../production/orders/given-back'
import { PICKS } from '../../../production/orders/records'
import { PROCESS_LOGS } from '../../../production/structure/process-logs'
import { takeBackGoods } from '../../../warehouse/documents/wanted'
import { keepersOf, warehouseOf } from '../../../warehouse/masters/warehouses'
import { madeBy } from '../materials/product-bills'
import { orderOf } from './store'
import { productsIn } from './work'
import { CHAIN_WORK } from '../records'

export const materialOfChainWork = dependOn('workOrder', {
  async find(reading, no) {
    const work = (await CHAIN_WORK.open(reading)).find(({ wo_no }) => wo_no === no)
    const begun = work && (await begunOf(reading, work)) / work.qty
    const goods = []
    for (const need of work?.mats ?? []) goods.push(...(await unusedOf(reading, no, need, begun!)))
    if (!goods.length) return []
    const names = []
    const people = new Set<number>()
    for (const [wh, own] of groupBy(goods, (each) => each.wh)) {
      const store = await warehouseOf(reading, wh)
      const amounts = own.map(({ name, qty, unit }) => `${name} ${figureText(qty)}${unit}`)
      names.push(`${amounts.join('、')} 退回「${store.name}」`)
      for (const keeper of await keepersOf(reading, store)) people.add(keeper)
    }
    return [{ label: `${no} 没用的 ${names.join('，')}`, people: [...people], no, goods }]
  },

  async end(change, { no, goods }) {
    for (const each of goods)
      await takeBackGoods(change, no, { ...each, by: change.session.name, keeperKnows: true })
  },
})

/**
 * What the products that nobody has begun needed of a material, less what has come back already. It returns to the stores that
 * issued it. What was drawn besides may have replaced spoilt material, so only the storekeeper brings that back.
 */
async function unusedOf(
  reading: InCompany,
  no: string,
  { sku, need_qty }: ChainWorkOrder['mats'][number],
  begun: number,
) {
  const picks = (await PICKS.all(reading, { of: no })).flatMap(({ items }) => items)
  const issued = picks.flatMap((item) => (item.sku === sku && item.wh ? { ...item, wh: item.wh } : []))
  const { unit = '' } = issued[0] ?? {}
  const { qty: held, back } = await heldFor(reading, no, { sku, unit })
  const unused = round(Math.min(need_qty * (1 - begun) - back, held - need_qty * begun), 3)
  const stores = [...groupBy(issued, ({ wh }) => wh).values()].map((same) => ({
    ...same[0]!,
    qty: sum(same, (item) => item.qty),
  }))
  return partsOf(stores, Math.max(0, isDivisible(unit) ? unused : Math.floor(unused)))
}

/** How many products have been begun: those that are finished or spoilt, and those that any step has had in hand. */
async function begunOf(reading: InCompany, work: ChainWorkOrder) {
  const { unit } = madeBy(await orderOf(reading, work.order_id), work)
  const atStep = new Map<string, number>()
  for (const log of await PROCESS_LOGS.all(reading, { of: work.wo_no }))
    atStep.set(
      log.step,
      (atStep.get(log.step) ?? 0) + (await productsIn(reading, log, log.qty + log.bad, unit)),
    )
  return Math.min(work.qty, Math.max(work.qty - leftOf(work), ...atStep.values()))
}
