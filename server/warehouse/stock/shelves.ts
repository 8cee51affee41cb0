/** Where the goods of a code lie: in the stores, or on a transfer between two of them. */
import { round, sum } from '../../../api/money'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import type { InCompany } from '../../base/lists'
import { underway } from './in-transit'
import { inUnitOfRow } from './units'

/** In the unit of the code's oldest row, in which its batches and origins are kept. */
export interface Shelf {
  wh: string
  loc: string
  qty: number
}

export async function shelvesOf(reading: InCompany, rows: readonly StockRow[]) {
  const [oldest] = rows
  const shelves: Shelf[] = []
  // What lies at the line has left the stores.
  for (const row of rows.filter(({ wh }) => wh !== LINE_STORE))
    shelves.push({ ...row, qty: await inUnitOfRow(reading, row.qty, row, oldest) })
  // What is on its way lies at its transfer, so that it arrives with its own batches.
  for (const { no: wh, qty } of await underway(reading, oldest)) shelves.push({ wh, loc: '调拨在途', qty })
  return shelves
}

/** What all of them hold together. */
export const stored = async (reading: InCompany, rows: readonly StockRow[]) =>
  sum(await shelvesOf(reading, rows), ({ qty }) => qty)

/**
 * After goods have changed their warehouse, the first of the `held` ones that it can't hold any more lie in the warehouse
 * `to`. Whoever asks moves each part before the next one.
 */
export function* displaced<Each extends { wh: string; qty: number }>(
  held: readonly Each[],
  shelves: readonly Shelf[],
  to: string,
) {
  const room = new Map(shelves.map(({ wh, qty }) => [wh, qty]))
  const fill = (wh: string, qty: number) => room.set(wh, round((room.get(wh) ?? 0) - qty, 6))
  for (const { wh, qty } of held) if (wh) fill(wh, qty)
  const shelf = shelves.find(({ wh }) => wh === to)
  for (const each of shelf ? held : []) {
    const qty = Math.min(each.qty, -(room.get(each.wh) ?? 0), room.get(to)!)
    if (qty <= 0) continue
    fill(each.wh, -qty)
    fill(to, qty)
    yield { each, shelf: { ...shelf!, qty } }
  }
}
