/** From which stores goods are taken where nobody has named one. */
import { round } from '../../api/money'
import type { StockRow } from '../../api/warehouse/stock'
import type { InCompany } from '../base/lists'
import { datedShelves } from './batches'
import { storeFor, takenFrom } from './stock-rows'

/**
 * Lines that take the quantity where its batches expire first. What has no date comes from the warehouse `first`, or one
 * that holds it all, then from the others, as far as these rows of one code hold it.
 */
export async function takenByDate(reading: InCompany, rows: readonly StockRow[], qty: number, first: string) {
  const left = rows.map((row) => ({ ...row }))
  let missing = qty
  for (const shelf of rows.length ? await datedShelves(reading, rows[0]!.sku) : []) {
    const row = left.find(({ wh }) => wh === shelf.wh)
    const taken = Math.min(row?.qty ?? 0, shelf.qty, missing)
    if (row) row.qty = round(row.qty - taken, 6)
    missing = round(missing - taken, 6)
  }
  for (const line of takenFrom(left, missing, storeFor(left, missing, first)))
    left.find(({ wh }) => wh === line.wh)!.qty += line.qty
  const inTurn = left.toSorted((a, b) => Number(b.wh === first) - Number(a.wh === first))
  return inTurn.flatMap(({ sku, wh, unit, qty: now }) => {
    const taken = round(rows.find((row) => row.wh === wh)!.qty - now, 6)
    return taken > 0 ? { sku, wh, unit, qty: -taken } : []
  })
}
