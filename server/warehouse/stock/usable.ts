/** What may be used of some goods, and from which stores it is taken where nobody has named one. */
import { round, sum } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { dayText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { type InCompany, mirrored } from '../../base/lists'
import { WAREHOUSES } from '../masters/warehouses'
import { batchesOf } from './batches'
import { type Kept, keptOf } from './kept'
import { changedRows, freeRowsOf, rowOf, stockNamed, stockRows, storeFor, takenFrom } from './rows'
import { inUnitOfRow } from './units'

/** A row whose `qty` leaves out what nobody may use; that is `spoilt`. */
type UsableRow = StockRow & { spoilt: number }

type Condition = Awaited<ReturnType<typeof conditionOf>>

/** The batches of a code, and what inspections keep of it. */
export async function conditionOf(reading: InCompany, sku: string) {
  const [batches, kept] = await Promise.all([batchesOf(reading, sku), keptOf(reading, sku)])
  return { batches, kept }
}

/** What inspections keep beside what has expired. */
export function keptFresh({ batches, kept }: Condition) {
  const expired = ({ wh, batch_no }: Kept) =>
    sum(batches, (own) =>
      own.spoilt && own.batch_no === batch_no && [wh, ''].includes(own.wh) ? own.qty : 0,
    )
  return kept.map((each) => ({ ...each, qty: rest(each.qty, expired(each)) }))
}

/**
 * What anybody may use of a code: its free rows, all in one unit, without what has expired, what an inspection keeps, and what lies in a
 * store for bad goods.
 */
export async function usableRowsOf(reading: InCompany, sku: string, known?: Condition): Promise<UsableRow[]> {
  const condition = known ?? (await conditionOf(reading, sku))
  const [rows, bad] = [await freeRowsOf(reading, sku), await badStores(reading)]
  const expired = condition.batches.filter(({ spoilt }) => spoilt)
  const shelves = [...expired, ...keptFresh(condition), ...rows.filter(({ wh }) => bad.includes(wh))]
  return rows.map((row) => {
    const spoilt = spoiltIn(shelves, rows, row)
    return { ...row, qty: round(row.qty - spoilt, 6), spoilt }
  })
}

/** How much of what this row holds is on those shelves. Batches of which nobody told the place lie elsewhere, as far as they can. */
function spoiltIn(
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

/** The stores for bad goods. */
export const badStores = WAREHOUSES.derived(({ id, bad }) => (bad ? id : undefined))

/** As `stockNamed`, in the stores from which goods are used, with what may be used of each. */
export async function usableNamed(reading: InCompany, goods: Parameters<typeof stockNamed>[1]) {
  const bad = await badStores(reading)
  const rows = (await stockNamed(reading, goods)).filter(({ wh }) => !bad.includes(wh))
  return usableOf(reading, rows)
}

/** The company's rows, oldest first, with what may be used of each. */
export const usableStock = async (reading: InCompany) =>
  usableOf(reading, await stockRows(reading), await spoiltCodes(reading))

/** These rows, with what may be used of each. Only the `spoilt` codes need a look. What lies at the line may be a work order's own. */
export async function usableOf(reading: InCompany, rows: readonly StockRow[], spoilt?: ReadonlySet<string>) {
  const usable = new Map<string, StockRow>()
  const codes = new Set(rows.map(({ sku }) => sku))
  for (const sku of spoilt ? [...codes].filter((each) => spoilt.has(each)) : codes)
    for (const row of await usableRowsOf(reading, sku))
      if (row.wh !== LINE_STORE) usable.set(`${sku} ${row.wh}`, row)
  return rows.map((row) => usable.get(`${row.sku} ${row.wh}`) ?? row)
}

/** The codes of which some are spoilt. */
export async function spoiltCodes(reading: InCompany) {
  const bad = await badStores(reading)
  const apart = bad.length ? (await stockRows(reading)).filter(({ wh, qty }) => qty && bad.includes(wh)) : []
  return new Set([...(await spoiltParts(reading)), ...apart].map(({ sku }) => sku))
}

/** What inspections keep, and what has expired in a store or on its way to one. */
export const spoiltParts = ({ sql, session: { company } }: InCompany) => sql<
  Pick<StockRow, 'sku' | 'wh' | 'qty'>
>`
  select sku, wh, qty from kept_goods where company = ${company} and gone = '' and qty > 0
  union all select sku, wh, qty from batches
    where company = ${company} and qty > 0 and exp_date <> '' and exp_date < ${dayText()} and disposal = ''
  order by sku, wh, qty`

// Production, purchasing and sales all draw from the stock, so every member reads it. It holds no prices.
mirrored('stock', {
  read: 'member',
  sight: async (reading) => [await spoiltParts(reading), ...(await badStores(reading))],
  async changes(reading, since, most) {
    const rows = await changedRows(reading, since, most)
    const usable = await usableOf(reading, rows, await spoiltCodes(reading))
    return Promise.all(
      rows.map(async (row, at) => {
        const { place, version: rev } = row
        const left = await inUnitOfRow(reading, usable[at]!.qty, usable[at], row)
        const data = { ...rowOf(row), usable: left === row.qty ? undefined : left, rev }
        return { place, version: rev, data: JSON.stringify(data) }
      }),
    )
  },
})
