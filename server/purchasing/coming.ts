/** What both books of purchase orders will still bring. */
import { round } from '../../api/money'
import { stillToCome } from '../../api/purchasing/legacy/states'
import type { InCompany } from '../base/lists'
import { byOwnName } from '../base/references'
import { stockRows, toldInStock } from '../warehouse/stock'
import { awaitedLines } from './hub/records'
import { PURCHASES } from './legacy/orders'

/** By code, in the unit of the stock. Goods that no code names count for the one that has their name. */
export async function goodsToCome(at: InCompany) {
  const coming = new Map<string, number>()
  const add = (sku: string, qty: number) => coming.set(sku, round((coming.get(sku) ?? 0) + qty, 6))
  for (const line of await PURCHASES.all(at)) add(line.sku, stillToCome(line))

  const awaited = await awaitedLines(at)
  const known = new Map(awaited.length ? (await stockRows(at)).toReversed().map((row) => [row.sku, row]) : [])
  const named = byOwnName([...known.values()])
  for (const { sku, name, unit, toReceive: qty } of awaited) {
    const goods = sku ? known.get(sku) : named.get(name)
    const told = goods && (await toldInStock(at, { qty, unit }, goods))
    if (told) add(goods.sku, told)
  }
  return coming
}
