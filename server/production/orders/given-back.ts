/**
 * Material that a work order has got and doesn't need comes back into a store, also after the order has ended. The order
 * no longer bears its cost.
 */
import { round, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { DOCUMENT_KINDS, type DocumentKind } from '../../../api/warehouse/states'
import { type GoodsOut, numbersIn } from '../../../api/warehouse/wanted'
import type { StockRow } from '../../../api/warehouse/stock'
import { states } from '../../base/database'
import type { Hears } from '../../base/hears'
import type { InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { atOwnCost } from '../../warehouse/documents/wanted'
import { sharesFor } from '../../warehouse/stock/shares'
import { bookStock } from '../../warehouse/stock/stock'
import { stockAt } from '../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../warehouse/stock/units'
import { eitherWorkOrder, workOrdersNamed } from './chained'
import { keepCosts, keepPick } from './progress'
import { PICKS } from './records'

/** How much of a material the work order has got and not given `back`, in that unit. */
export async function heldFor(reading: InCompany, no: string, { sku, unit }: { sku: string; unit: string }) {
  const held = { qty: 0, back: 0 }
  for (const { items } of await PICKS.all(reading, { of: no }))
    for (const item of items) {
      if (item.sku !== sku) continue
      const qty = (await inStockUnitIfKnown(reading, item, { sku, unit })) ?? 0
      held.qty += qty
      held.back -= Math.min(0, qty)
    }
  return { ...held, qty: round(held.qty, 6) }
}

/** What has partly come back from a work order can't be taken back from it whole. */
export async function refuseIfGivenBack(
  reading: InCompany,
  no: string,
  goods: readonly Pick<StockRow, 'sku' | 'name' | 'qty' | 'unit'>[],
) {
  for (const { sku, name, unit } of goods) {
    const picked = sum(goods, (each) => (each.sku === sku ? each.qty : 0))
    if (picked > (await heldFor(reading, no, { sku, unit })).qty)
      refuse(`${name} 已有一部分退回仓库，不能撤回领料\n退料也登记错了的，请先撤回那张入库单`)
  }
}

export const pickedGoods: Hears['handedOut'] = {
  async holding(reading, { sku, unit }, numbers) {
    const named = await workOrdersNamed(reading, numbers)
    const since = dayText(-60)
    // What a report has taken was used up at once, as far as anybody knows.
    const picked = (await PICKS.all(reading)).filter(
      ({ report, at, items }) => !report && at >= since && items.some((item) => item.sku === sku),
    )
    const last = new Map(picked.map(({ wo, at }) => [wo, at.slice(0, 10)]))
    const found: GoodsOut[] = []
    for (const no of new Set([...named.map((each) => each.no), ...[...last.keys()].toReversed()])) {
      const { qty } = await heldFor(reading, no, { sku, unit })
      const order = await eitherWorkOrder(reading, no)
      if (qty <= 0 || !order) continue
      const isNamed = named.some((each) => each.no === no) || undefined
      const at = last.get(no) ?? ''
      found.push({ no, order: order.order, whose: order.prod, way: '退料', qty, unit, at, named: isNamed })
    }
    return found
  },

  async takeBack(change, no, { sku, name, qty, unit, wh, loc, by, keeperKnows }) {
    const workOrder = await eitherWorkOrder(change, no)
    if (!workOrder) return undefined
    const returns = { by, rel: `${no} 余料退回`, back: no }
    const freed = Math.min(qty, await takenOffLine(change, no, sku))
    if (freed) {
      const back = [{ sku, wh, loc, qty: freed, unit }]
      const { lines } = await bookStock(change, back, { ...returns, as: 'hand', undo: 'hand' })
      const rest = round(qty - freed, 6)
      return rest
        ? this.takeBack(change, no, { sku, name, qty: rest, unit, wh, loc, by, keeperKnows })
        : lines[0]!.row
    }
    const held = await heldFor(change, no, { sku, unit })
    if (qty > held.qty) refuse(`${no} 领用的 ${name} 只有 ${held.qty} ${unit}，退回的不能更多`)
    const pick = await keepPick(change, { no }, { items: [asReturned({ sku, name, qty, unit })], by })
    const back = await atOwnCost(change, no, { sku, wh, loc, qty, unit })
    const laid = await fromLine(change, no, back)
    const { lines } = await bookStock(change, [...laid, back], {
      ...returns,
      as: 'issue',
      order: workOrder.order,
      no: pick.no,
      by: pick.by,
      serves: { kind: 'work', no, rest: keeperKnows },
      keeperKnows,
      undo: `pick ${pick.no}`,
    })
    await keepCosts(change, { ...pick, laid: laid[0] && -laid[0].qty }, lines.slice(-1))
    return lines.at(-1)!.row
  },
}

/** What somebody took off the line by a paper that names the work order, which has let it go, and hasn't brought back yet. */
async function takenOffLine({ sql, session }: InCompany, no: string, sku: string) {
  const papers = await sql<{ kind: DocumentKind; wh: string; qty: number; rel: string }>`
    select kind, wh, qty, rel from stock_docs
    where company = ${session.company} and sku = ${sku} and replace(rel, ${no}, '') <> rel
      and ((kind in ${states(DOCUMENT_KINDS, 'out')} and wh = ${LINE_STORE})
        or (kind in ${states(DOCUMENT_KINDS, 'in')} and undo = 'hand'))`
  const own = papers.filter(({ rel }) => numbersIn(rel).includes(no))
  const left = sum(own, ({ kind, qty }) => (DOCUMENT_KINDS[kind].out ? qty : -qty))
  return Math.max(0, left)
}

export const keepGivenBack: Hears['givenBack'] = (change, no, goods) =>
  keepPick(change, { no }, { by: change.session.name, items: goods.map(asReturned) })

const asReturned = <Goods extends { qty: number; cost?: number; work?: number }>(goods: Goods) => ({
  ...goods,
  qty: -goods.qty,
  cost: goods.cost && -goods.cost,
  work: goods.work && -goods.work,
})

/** What lies at the line for the work order comes from there. The rest is in the workshop's hands. */
async function fromLine(change: InCompany, no: string, goods: { sku: string; qty: number; unit: string }) {
  const { sku } = goods
  const row = await stockAt(change, sku, LINE_STORE)
  const laid = sum(await sharesFor(change, no), (share) => (share.sku === sku ? share.qty : 0))
  const qty = row && laid ? Math.min(laid, await inStockUnit(change, goods, row)) : 0
  return qty ? [{ sku, wh: LINE_STORE, qty: -qty, wo: no }] : []
}
