/** A work order of the chain that ends early gives back the material that it has drawn and not begun to use. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { figureText } from '../../../api/numbers'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { leftOf } from '../../../api/sales/orders/rules'
import type { InCompany } from '../../base/lists'
import { dependOn } from '../../org/endings'
import { PROCESS_LOGS } from '../../production/structure/process-logs'
import { returnToBatches } from '../../warehouse/batches'
import { documentsAbout } from '../../warehouse/document-log'
import { bookStock } from '../../warehouse/stock'
import { keepersOf, warehouseOf } from '../../warehouse/warehouses'
import { orderOf } from './chain-store'
import { productsIn } from './chain-work'
import { CHAIN_WORK, drawnFor } from './records'

dependOn('workOrder', {
  async find(reading, no) {
    const work = (await CHAIN_WORK.open(reading)).find(({ wo_no }) => wo_no === no)
    const share = work?.issued ? 1 - (await begunOf(reading, work)) / work.qty : 0
    if (!work || share <= 0) return []
    const drawn = await documentsAbout(reading, [...new Set(work.mats.map(({ sku }) => sku))], drawnFor(no))
    const names = []
    const people = new Set<number>()
    for (const [wh, own] of groupBy(drawn, (each) => each.wh)) {
      const store = await warehouseOf(reading, wh)
      const goods = own.map(({ mat, qty, unit }) => `${mat} ${figureText(round(qty * share, 3))}${unit}`)
      names.push(`${goods.join('、')} 退回「${store.name}」`)
      for (const keeper of await keepersOf(reading, store)) people.add(keeper)
    }
    if (!names.length) return []
    return [{ label: `${no} 没用的 ${names.join('，')}`, people: [...people], id: work.id, share, drawn }]
  },

  async end(change, { id, share, drawn }) {
    const work = (await CHAIN_WORK.get(change, id))!
    const { wo_no: no, mats, matCosts } = work
    const lines = drawn.map(({ sku, wh, qty, unit }) => {
      const part = qty / sum(drawn, (each) => (each.sku === sku ? each.qty : 0))
      const cost = matCosts && sum(mats, (mat) => (mat.sku === sku ? matCosts[mats.indexOf(mat)]! : 0))
      return { sku, wh, unit, qty: round(qty * share, 3), paid: cost && round(cost * part * share) }
    })
    await bookStock(change, lines, {
      as: 'issue',
      order: (await orderOf(change, work.order_id)).order_no,
      rel: `${no} 余料退回`,
      serves: { kind: 'work', no, rest: true },
      told: true,
    })
    for (const sku of new Set(drawn.map((each) => each.sku))) await returnToBatches(change, no, sku, share)
    await CHAIN_WORK.put(change, {
      ...work,
      mats: mats.map((mat) => ({ ...mat, issued_qty: round(mat.issued_qty * (1 - share), 6) })),
      matCosts: matCosts?.map((cost) => round(cost * (1 - share), 6)),
    })
  },
})

/** How many products have been begun: those that are finished or spoilt, and those that any step has had in hand. */
async function begunOf(reading: InCompany, work: ChainWorkOrder) {
  const { unit } = (await orderOf(reading, work.order_id)).items[work.item]!
  const atStep = new Map<string, number>()
  for (const log of await PROCESS_LOGS.all(reading, { of: work.wo_no }))
    atStep.set(
      log.step,
      (atStep.get(log.step) ?? 0) + (await productsIn(reading, log, log.qty + log.bad, unit)),
    )
  return Math.min(work.qty, Math.max(work.qty - leftOf(work), ...atStep.values()))
}
