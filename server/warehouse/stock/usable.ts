/** What may be used of some goods, and from which stores it is taken where nobody has named one. */
import { round, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { readOnce } from '../../base/held-rows'
import type { InCompany } from '../../base/lists'
import { WAREHOUSES } from '../masters/warehouses'
import { batchesOf } from './batches'
import { type Kept, keptOf } from './kept'
import { freeRowsOf, stockNamed, stockRows, storeFor, takenFrom } from './rows'

/** A row whose `qty` leaves out what nobody may use; that is `spoilt`. */
type UsableRow = StockRow & { spoilt: number }

/** What anybody may use of a code: its free rows, all in one unit, without what has expired or is bad. */
export async function usableRowsOf(reading: InCompany, sku: string): Promise<UsableRow[]> {
  const rows = await freeRowsOf(reading, sku)
  const isThere = rows.some(({ qty }) => qty)
  const shelves = isThere
    ? await spoiltShelves(reading, rows, await batchesOf(reading, sku), await keptOf(reading, sku))
    : []
  return rows.map((row) => {
    const spoilt = spoiltIn(shelves, rows, row)
    return { ...row, qty: round(row.qty - spoilt, 6), spoilt }
  })
}

/** How much of what this row holds is on those shelves. Batches of which nobody told the place lie elsewhere, as far as they can. */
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

/** What a refusal adds where there would be enough if some weren't spoilt. */
export const spoiltNote = (qty: number, unit = '') =>
  qty ? `（另有 ${qty}${unit && ` ${unit}`} 已过期、不合格或待检，不能用）` : ''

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

/** Where those of a code lie that nobody may use: they have expired, an inspection keeps them, or their store is for bad ones. */
export async function spoiltShelves(
  reading: InCompany,
  rows: readonly StockRow[],
  batches: Awaited<ReturnType<typeof batchesOf>>,
  kept: readonly Kept[],
) {
  const bad = await badStores(reading)
  return [...batches.filter(({ spoilt }) => spoilt), ...kept, ...rows.filter(({ wh }) => bad.has(wh))]
}

export const badStores = (reading: InCompany) =>
  readOnce(reading.sql, `bad stores ${reading.session.company}`, async () => {
    return new Set((await WAREHOUSES.all(reading)).flatMap(({ id, bad }) => (bad ? id : [])))
  })

/** As `stockNamed`, in the stores from which goods are used, with what may be used of each. */
export async function usableNamed(reading: InCompany, goods: Parameters<typeof stockNamed>[1]) {
  const [bad, rows] = [await badStores(reading), await stockNamed(reading, goods)]
  const own = rows.filter(({ wh }) => !bad.has(wh))
  return usableOf(reading, own, new Set(own.map(({ sku }) => sku)))
}

/** The company's rows, oldest first, with what may be used of each. */
export const usableStock = async (reading: InCompany) =>
  usableOf(reading, await stockRows(reading), await spoiltCodes(reading))

/** What lies at the line may be a work order's own. */
async function usableOf(reading: InCompany, rows: readonly StockRow[], codes: ReadonlySet<string>) {
  const usable = new Map<string, StockRow>()
  for (const sku of codes)
    for (const row of await usableRowsOf(reading, sku))
      if (row.wh !== LINE_STORE) usable.set(`${sku} ${row.wh}`, row)
  return rows.map((row) => usable.get(`${row.sku} ${row.wh}`) ?? row)
}

/** The codes of which some are spoilt. */
export async function spoiltCodes(reading: InCompany) {
  const { sql, session } = reading
  const codes = await sql<{ sku: string }>`
    select sku from kept_goods where company = ${session.company} and gone = '' and qty > 0
    union select sku from batches
      where company = ${session.company} and qty > 0 and exp_date <> '' and exp_date < ${dayText()} and disposal = ''`
  const bad = await badStores(reading)
  const apart = bad.size ? (await stockRows(reading)).filter(({ wh, qty }) => qty && bad.has(wh)) : []
  return new Set([...codes, ...apart].map(({ sku }) => sku))
}
