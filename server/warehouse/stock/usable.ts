/** What may be used of some goods, and from which stores it is taken where nobody has named one. */
import { round, sum } from '../../../api/money'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import type { InCompany } from '../../base/lists'
import { batchesOf } from './batches'
import { freeRowsOf, storeFor, takenFrom } from './rows'

/** A row whose `qty` leaves out what has expired; that is `spoilt`. */
type UsableRow = StockRow & { spoilt: number }

/** What anybody may use of a code: its free rows, all in one unit, without what has expired. */
export async function usableRowsOf(reading: InCompany, sku: string): Promise<UsableRow[]> {
  const rows = await freeRowsOf(reading, sku)
  const shelves = rows.some(({ qty }) => qty) ? await spoiltShelves(reading, sku) : []
  return rows.map((row) => {
    const spoilt = spoiltIn(shelves, rows, row)
    return { ...row, qty: round(row.qty - spoilt, 6), spoilt }
  })
}

/** How much has expired of what this row holds. Batches of which nobody told the place lie elsewhere, as far as they can. */
export function spoiltIn(
  shelves: readonly Pick<StockRow, 'wh' | 'qty'>[],
  rows: readonly Pick<StockRow, 'wh' | 'qty'>[],
  { wh, qty }: Pick<StockRow, 'wh' | 'qty'>,
) {
  if (wh === LINE_STORE) return 0
  const lying = (place: string) => sum(shelves, (shelf) => (shelf.wh === place ? shelf.qty : 0))
  const elsewhere = sum(rows, (row) => (row.wh === wh || row.wh === LINE_STORE ? 0 : row.qty))
  return Math.min(qty, lying(wh) + Math.max(0, round(lying('') - elsewhere, 6)))
}

/** What a refusal adds where there would be enough if some hadn't expired. */
export const spoiltNote = (qty: number, unit = '') =>
  qty ? `（另有 ${qty}${unit && ` ${unit}`} 已过期，先到「原料保质期预警」处置）` : ''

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

/** Where the batches lie that expire, in the order in which they are to be used. */
const datedShelves = async (reading: InCompany, sku: string) =>
  (await batchesOf(reading, sku)).filter(({ wh, exp_date, spoilt }) => wh && exp_date && !spoilt)

/** Where the batches lie that have expired: they are sent back or scrapped, unless somebody decides otherwise. */
const spoiltShelves = async (reading: InCompany, sku: string) =>
  (await batchesOf(reading, sku)).filter(({ spoilt }) => spoilt)
