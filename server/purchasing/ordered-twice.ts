/**
 * Two offices keep a book of purchases each, and may order one shortage in both. A new order asks whether the other book
 * awaits the same already, and so does the first arrival.
 */
import { shortDay } from '../../api/times'
import type { InCompany } from '../base/lists'
import { isSame, isToldApart } from '../base/same-event'
import { stockRowOf } from '../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../warehouse/stock/units'

/** Goods that an order of the other book still awaits. */
export interface AwaitedGoods {
  no: string
  /** Missing where the stock doesn't know them. */
  sku?: string
  name: string
  qty: number
  unit: string
  /** Who has ordered them, and on which day. */
  by: string
  at: string
}

type Entering = Parameters<typeof isSame>[0] & InCompany
type Ordered = Pick<AwaitedGoods, 'sku' | 'name' | 'qty' | 'unit'>

async function isAlike(reading: InCompany, one: Ordered, other: Ordered) {
  if (one.sku && other.sku ? one.sku !== other.sku : one.name !== other.name) return false
  const row = await stockRowOf(reading, one.sku ?? other.sku ?? '')
  const [wanted, awaited] = [
    await inStockUnitIfKnown(reading, one, row ?? {}),
    await inStockUnitIfKnown(reading, other, row ?? {}),
  ]
  return wanted === awaited
}

/** Asks about the order of the other book that awaits just so much of the same. */
export async function askIfOrdered(change: Entering, goods: Ordered, awaited: readonly AwaitedGoods[]) {
  for (const other of awaited.toReversed()) {
    if (!(await isAlike(change, goods, other))) continue
    const { no, name, qty, unit, by, at } = other
    const question = `${by} 已下单 ${name} ${qty} ${unit}（采购单 ${no}，${shortDay(at)}），还没有到货。是同一笔采购吗？`
    await isSame(change, { id: `purchase ${no}`, question, same: '同一笔', drops: true })
    return
  }
}

/** The order of the other book that these goods serve as well, so that nobody waits for them any more. */
export async function servedToo<Row extends AwaitedGoods>(
  change: Entering,
  { no: own, ...goods }: Ordered & { no: string },
  awaited: readonly Row[],
) {
  if (await isToldApart(change, `purchase ${own}`)) return undefined
  for (const other of awaited) {
    if (!(await isAlike(change, goods, other))) continue
    const { no, name, qty, unit, by, at } = other
    const question = `${by} 也下过 ${name} ${qty} ${unit}（采购单 ${no}，${shortDay(at)}），还在等货。和 ${own} 是同一笔采购吗？`
    return (await isSame(change, { id: `purchase ${no}`, question, same: '同一笔' })) ? other : undefined
  }
  return undefined
}
