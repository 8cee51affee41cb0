/** A work order of the chain that ends early gives back the material that it has drawn and not begun to use. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { figureText } from '../../../api/numbers'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { leftOf } from '../../../api/sales/orders/rules'
import { isDivisible } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { dependOn } from '../../org/endings'
import { heldFor } from '../../production/orders/given-back'
import { PROCESS_LOGS } from '../../production/structure/process-logs'
import { returnToBatches } from '../../warehouse/batches'
import { bookStock } from '../../warehouse/stock'
import { keepersOf, warehouseOf } from '../../warehouse/warehouses'
import { orderOf } from './chain-store'
import { productsIn } from './chain-work'
import { CHAIN_WORK, issuedFor } from './records'

dependOn('workOrder', {
  async find(reading, no) {
    const work = (await CHAIN_WORK.open(reading)).find(({ wo_no }) => wo_no === no)
    // The part of the work order that nobody has begun: with 40 of 100 begun, 0.6. Before any
    // material is issued it is 0, as there is nothing to give back.
    const share = work?.issued ? 1 - (await begunOf(reading, work)) / work.qty : 0
    if (!work || share <= 0) return []
    const materials = []
    // A material can stand on several lines of the work order. It is reckoned once per code, or
    // the same leftovers would return twice.
    for (const sku of new Set(work.mats.map((mat) => mat.sku))) {
      const unused = await unusedOf(reading, work, sku, share)
      if (unused.lines.length) materials.push(unused)
    }
    if (!materials.length) return []
    const names = []
    const people = new Set<number>()
    for (const [wh, own] of groupBy(
      materials.flatMap(({ lines }) => lines),
      (line) => line.wh,
    )) {
      const store = await warehouseOf(reading, wh)
      const goods = own.map(({ mat, qty, unit }) => `${mat} ${figureText(qty)}${unit}`)
      names.push(`${goods.join('、')} 退回「${store.name}」`)
      for (const keeper of await keepersOf(reading, store)) people.add(keeper)
    }
    // The id and the materials travel on to end, which books exactly what was found here and
    // doesn't reckon it again.
    return [{ label: `${no} 没用的 ${names.join('，')}`, people: [...people], id: work.id, materials }]
  },

  async end(change, { id, materials }) {
    const work = (await CHAIN_WORK.get(change, id))!
    const { wo_no: no, mats, matCosts } = work
    const back = materials.flatMap(({ lines }) =>
      lines.map(({ sku, wh, unit, qty, paid }) => ({ sku, wh, unit, qty, paid })),
    )
    await bookStock(change, back, {
      as: 'issue',
      order: work.order_no,
      rel: `${no} 余料退回`,
      serves: { kind: 'work', no, rest: true },
      told: true,
    })
    for (const { sku, ofHeld } of materials) await returnToBatches(change, { no, sku }, ofHeld)
    // The share of each line that stays with the work order, in the order of mats, and 1 where
    // nothing returns. If 120 of 200 come back, 0.4 stays, and both the issued quantity and its
    // cost shrink by that factor.
    const kept = mats.map(({ sku }) => 1 - (materials.find((each) => each.sku === sku)?.ofIssued ?? 0))
    await CHAIN_WORK.put(change, {
      ...work,
      mats: mats.map((mat, at) => ({ ...mat, issued_qty: round(mat.issued_qty * kept[at]!, 6) })),
      matCosts: matCosts?.map((cost, at) => round(cost * kept[at]!, 6)),
    })
  },
})

/**
 * What the products that nobody has begun needed of a material, less what has come back already. It returns to the stores that
 * issued it. What was drawn besides may have replaced spoilt material, so only the storekeeper brings that back.
 */
async function unusedOf(reading: InCompany, work: ChainWorkOrder, sku: string, share: number) {
  const { wo_no: no, matCosts } = work
  // Costs are matched to lines by position, so they must be joined before the filter shifts the
  // positions.
  const own = work.mats
    .map((mat, at) => ({ ...mat, cost: matCosts?.[at] ?? 0 }))
    .filter((mat) => mat.sku === sku)
  const [issued, cost] = [sum(own, (mat) => mat.issued_qty), sum(own, (mat) => mat.cost)]
  const papers = await issuedFor(reading, work, [sku])
  const unit = papers[0]?.unit ?? ''
  const held = await heldFor(reading, no, { sku, unit })
  // It starts from what the bill needed, not from what was issued: 200 needed × 0.6 unbegun, less
  // 20 already back, gives 100.
  const unused = round(sum(own, (mat) => mat.need_qty) * share - held.back, 3)
  // Goods that can't be divided are rounded down, so 2.4 cartons return as 2. The result is kept
  // from falling below 0 when more has come back than was left unused.
  let left = Math.max(0, isDivisible(unit) ? unused : Math.floor(unused))
  // Each store takes back at most what it issued, and left carries the rest on to the next. Of
  // 100, a store that issued 70 gets 70 and the next one 30.
  const lines = [...groupBy(papers, (paper) => paper.wh).values()].flatMap((drawn) => {
    const qty = Math.min(
      sum(drawn, (paper) => paper.qty),
      left,
    )
    left = round(left - qty, 6)
    return qty ? { ...drawn[0]!, qty, paid: matCosts && round((cost * qty) / issued) } : []
  })
  const returned = sum(lines, ({ qty }) => qty)
  // The same quantity as a share of two totals: what the lines say was issued, and what the work
  // order still holds.
  return { sku, lines, ofIssued: returned / issued, ofHeld: returned / held.qty }
}

/** How many products have been begun: those that are finished or spoilt, and those that any step has had in hand. */
async function begunOf(reading: InCompany, work: ChainWorkOrder) {
  const { unit } = (await orderOf(reading, work.order_id)).items[work.item]!
  const atStep = new Map<string, number>()
  // The earlier sum is read before the await, so the logs have to be counted one after another; in
  // parallel, some would be lost.
  for (const log of await PROCESS_LOGS.all(reading, { of: work.wo_no }))
    atStep.set(
      log.step,
      (atStep.get(log.step) ?? 0) + (await productsIn(reading, log, log.qty + log.bad, unit)),
    )
  // The same products pass through several steps, so the largest step counts, not their sum. With
  // 30 finished, 60 at one step and 35 at another, 60 are begun. The cap keeps the unbegun share
  // from turning negative.
  return Math.min(work.qty, Math.max(work.qty - leftOf(work), ...atStep.values()))
}
