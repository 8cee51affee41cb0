/** Material that is issued for a work order, of production or of the chain, whichever screen it is issued on. */
import { round } from '../../../api/money'
import { pickedOf } from '../../../api/production/materials/recipes/rules'
import type { MaterialPick } from '../../../api/production/orders/work-orders'
import { after } from '../../../api/production/states'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { WO_STATES } from '../../../api/sales/orders/states'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { handedOut } from '../../../api/warehouse/units'
import type { WantedGoods } from '../../../api/warehouse/wanted'
import type { Hears } from '../../base/hears'
import { type Acting, type InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { needsOf as billedNeeds, withMaterials } from '../../sales/orders/materials/product-bills'
import { CHAIN_ORDERS, CHAIN_WORK } from '../../sales/orders/records'
import { bookStock, type StockLine } from '../../warehouse/stock/stock'
import { sharesFor } from '../../warehouse/stock/shares'
import { stockAt, stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../warehouse/stock/units'
import type { Papers } from '../../warehouse/costs/document-costs'
import { moveBack, onUndo, onWholeUndo, takenBackLately } from '../../warehouse/documents/undoing'
import { type Handed } from '../../warehouse/documents/wanted'
import { workOrdersMadeOf } from '../materials/recipes/recipes'
import { chainedOf, eitherWorkOrder, openOrders, workOrdersNamed } from './chained'
import { heldFor, refuseIfGivenBack } from './given-back'
import { bookPick, keepCosts, keepPick } from './progress'
import { PICKS, WORKORDERS } from './records'

/** Takes material out of a store for a work order, which bears its cost. */
export async function issueFor(
  change: Acting,
  no: string,
  {
    row,
    qty,
    by,
    short,
    instead,
  }: Handed & Pick<StockLine, 'short'> & Pick<MaterialPick['items'][number], 'instead'>,
) {
  const { sku, wh, name, unit } = row
  const { order } = (await eitherWorkOrder(change, no)) ?? refuse('工单不存在')
  const pick = await countPick(change, no, { items: [{ sku, name, qty, unit, instead }], by })
  const { lines } = await bookStock(change, [{ sku, wh, qty: -qty, unit, short }], {
    as: 'issue',
    order,
    no: pick.no,
    by: pick.by,
    rel: `${no} 生产领料`,
    serves: { kind: 'work', no },
    undo: `pick ${pick.no}`,
  })
  await keepCosts(change, pick, lines)
  return lines[0]!.row!
}

/** The work order has never had what was picked. */
export async function undoPick(change: Acting, pickNo: string, papers: Papers) {
  const { wo: no, items, laid } = (await PICKS.get(change, pickNo)) ?? refuse('领料单不存在')
  const { order } = (await eitherWorkOrder(change, no)) ?? refuse('工单不存在')
  await refuseIfGivenBack(change, no, items)
  await PICKS.remove(change, pickNo)
  await moveBack(change, papers, { as: 'issue', order, serves: { kind: 'work', no } })
  // It had come from the line, where it lies for the work order again.
  if (laid) {
    const back = { sku: papers[0].sku, wh: LINE_STORE, qty: laid, wo: no }
    await bookStock(change, [back], { as: 'line', order, rel: `撤回 ${pickNo}` })
  }
  const workOrder = await WORKORDERS.get(change, no)
  if (workOrder && !(await PICKS.count(change, no)))
    await WORKORDERS.put(change, { ...workOrder, matDone: false })
  const work = workOrder ? undefined : await chainedOf(change, no)
  if (!work?.mats.length) return
  let issued = true
  for (const { sku, unit, qty } of await toIssue(change, work)) {
    // What somebody has only given back needn't be drawn anew.
    if (qty > (await heldFor(change, no, { sku, unit })).back) issued = false
  }
  const isBegun = work.done_qty || (await PICKS.count(change, no))
  const status = isBegun ? work.status : after(WO_STATES, work.status, 'unbegun')
  await CHAIN_WORK.put(change, { ...work, issued, status })
}
/** Also what the work order has given back. */
export const pickUndo = onWholeUndo('pick', undoPick)

/** What was picked by recipe has gone to the line. It has to lie there still. */
export const laidUndo = onUndo('laid', async (change, pickNo, papers) => {
  const { wo, items } = (await PICKS.get(change, pickNo)) ?? refuse('领料单不存在')
  const shares = await sharesFor(change, wo)
  const lines: StockLine[] = []
  for (const item of items) {
    const { sku, name } = item
    const laid = await inStockUnit(change, item, (await stockAt(change, sku, LINE_STORE)) ?? {})
    if (!shares.some((share) => share.sku === sku && share.qty >= laid))
      refuse(`${name} 已有一部分用掉或退回，不能撤回领料\n没有用的，请开「入库单」退回`)
    lines.push({ sku, wh: LINE_STORE, qty: -laid, wo })
  }
  await bookStock(change, lines, { as: 'line', rel: `撤回 ${pickNo}` })
  await undoPick(change, pickNo, papers)
})

/** Counts what has left the stores as a pick of this work order, which has begun by now. */
export async function countPick(
  change: Acting,
  no: string,
  { items, by = change.session.name }: Parameters<typeof bookPick>[2],
) {
  if (await WORKORDERS.get(change, no)) return bookPick(change, no, { items, by })
  const chained = (await chainedOf(change, no)) ?? refuse('工单不存在')
  const work = (await withMaterials(change, [chained]))[0]!
  const pick = await keepPick(change, { no }, { items, by })
  const issued = work.issued || (await toIssue(change, work)).every(({ qty }) => !qty)
  await CHAIN_WORK.put(change, { ...work, issued, status: after(WO_STATES, work.status, 'begins') })
  return pick
}

/** What a chain's work order has got of its materials, and the `qty` that it still needs, in the unit of the stock. */
export async function toIssue(reading: InCompany, { wo_no, mats }: ChainWorkOrder) {
  const picks = (await PICKS.all(reading, { of: wo_no })).flatMap(({ items }) => items)
  const needs = []
  for (const { sku, mat_name, need_qty } of mats) {
    const row = await stockRowOf(reading, sku)
    let issued_qty = 0
    for (const item of pickedOf(picks, sku))
      issued_qty = round(issued_qty + ((await inStockUnitIfKnown(reading, item, row ?? {})) ?? 0), 6)
    const { name = mat_name || sku, unit = '' } = row ?? {}
    const qty = handedOut(Math.max(0, round(need_qty - issued_qty, 6)), unit)
    needs.push({ sku, name, unit, need_qty, issued_qty, qty })
  }
  return needs
}

export const wantedByWork: Hears['wanted'] = {
  wanting,
  handOut: async (change, no, handed) =>
    (await eitherWorkOrder(change, no)) ? issueFor(change, no, handed) : undefined,
}

async function wanting(
  reading: InCompany,
  goods: StockRow,
  numbers: readonly string[],
): Promise<WantedGoods[]> {
  const unknown = goods.cat === '成品' ? [] : await withoutBill(reading)
  const found = [...(await madeOf(reading, goods)), ...unknown]
  // Whoever names an order means it, also where it has ended or needs no more by its bill of materials.
  const named = goods.cat === '成品' ? [] : await workOrdersNamed(reading, numbers)
  const ended = []
  for (const each of await workOrdersNamed(reading, await takenBackLately(reading, goods.sku)))
    if (!(await heldFor(reading, each.no, goods)).qty) ended.push(each)
  const meant = new Map([...ended, ...named].map((each) => [each.no, each.prod]))
  return [
    ...[...meant].map(([no, whose]) => {
      const wanted = found.find((each) => each.no === no)
      const isNamed = named.some((each) => each.no === no) || undefined
      return { way: '领料' as const, unit: '', ...wanted, no, whose, named: isNamed }
    }),
    ...found.filter(({ no }) => !meant.has(no)),
  ]
}

/** The work orders whose product has no bill of materials, such as repairs: they may take anything. */
async function withoutBill(reading: InCompany): Promise<WantedGoods[]> {
  const orders = new Map((await CHAIN_ORDERS.open(reading)).map((order) => [order.order_no, order]))
  const billed = await billedNeeds(reading)
  return (await openOrders(reading)).flatMap(({ no, prod, order, item = 0 }) => {
    const line = orders.get(order)?.items[item]
    return line && !billed(line, line.qty) ? { no, whose: prod, way: '领料', unit: '' } : []
  })
}

/** The unfinished work orders whose products are made of these goods, and which haven't had them all. */
async function madeOf(reading: InCompany, goods: StockRow): Promise<WantedGoods[]> {
  const found = (await workOrdersMadeOf(reading, new Set([goods.sku]))).map(
    ({ order, needs }): WantedGoods => {
      const { need, unit } = needs.find(({ sku }) => sku === goods.sku)!
      return { no: order.no, whose: order.prod, way: '领料', qty: need, unit }
    },
  )
  for (const work of await withMaterials(reading, await CHAIN_WORK.open(reading))) {
    if (work.issued || !work.mats.some(({ sku }) => sku === goods.sku)) continue
    const need = (await toIssue(reading, work)).find(({ sku }) => sku === goods.sku)!
    found.push({ no: work.wo_no, whose: work.product_name, way: '领料', qty: need.qty, unit: goods.unit })
  }
  return found.filter(({ qty }) => qty)
}
