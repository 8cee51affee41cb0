/** Where the goods of one code lie, which work orders have made them, and what keeps them there. */
import { round } from '../../../../api/money'
import type { Fitting } from '../../../../api/sales/orders/chain'
import { GOODS_STORE, holdsGoods } from '../../../../api/warehouse/rules'
import type { StockRow } from '../../../../api/warehouse/stock'
import type { InCompany } from '../../../base/lists'
import { doubtfulGoods } from '../../../equipment/quality/door'
import { STOCK_TRANSFERS } from '../../../warehouse/stock/in-transit'
import { originsLeft } from '../../../warehouse/stock/origins'
import { inUnitOfRow } from '../../../warehouse/stock/units'
import { usableRowsOf } from '../../../warehouse/stock/usable'
import { WAREHOUSES } from '../../../warehouse/masters/warehouses'

/** Goods that lie together, and the work order that has made them. Those in 别仓 may be `doubtful` as well. */
export type Lot = Omit<Fitting, 'item' | 'ordered'> & { work?: string; doubtful?: Fitting['heldBack'] }

/** Those that can leave first, and of these the ones in 成品仓. */
export async function lotsOf(reading: InCompany, sku: string): Promise<Lot[]> {
  const stores = new Map((await WAREHOUSES.all(reading)).map((store) => [store.id, store]))
  const rows = await usableRowsOf(reading, sku)
  const origins = rows.length ? await originsLeft(reading, sku) : []
  /** What lies at one place, by the work orders that have made it. What is missing there has left by its age. */
  function lying(place: string, { name, unit, wh, qty }: StockRow, heldBack?: Fitting['heldBack']) {
    const lot = { sku, name, unit, wh, store: heldBack === '在途' ? '路上' : stores.get(wh)!.name, heldBack }
    let left = qty
    const made = origins.flatMap((part): Lot[] => {
      const own = part.wh === place ? Math.min(part.qty, left) : 0
      left = round(left - own, 6)
      return own ? [{ ...lot, work: part.origin, qty: own }] : []
    })
    return left || !made.length ? [...made, { ...lot, qty: left }] : made
  }
  const isSold = ({ wh }: StockRow) => holdsGoods(stores.get(wh)!)
  let good = rows.filter(isSold).flatMap((row) => lying(row.wh, row))
  const kept = rows.flatMap((row) => (isSold(row) ? [] : lying(row.wh, row, '非成品仓')))
  for (const { left, waiting, source_type, source_no } of await doubtfulGoods(reading, sku)) {
    // Whoever has a store for rejected goods keeps them there, and not in 成品仓.
    const inTurn = good.toSorted((a, b) => near(a) - near(b))
    const isMeant = ({ work }: Lot) => source_type === 'return' || work === source_no
    const [doubtful, others] = parted(inTurn, left, isMeant)
    kept.push(...doubtful.map((lot) => ({ ...lot, heldBack: waiting ? '待检' : '不合格' }) as const))
    good = others
  }
  for (const transfer of rows[0] ? await STOCK_TRANSFERS.open(reading) : []) {
    if (transfer.sku !== sku) continue
    const qty = await inUnitOfRow(reading, transfer.qty, transfer, rows[0])
    kept.push(...lying(transfer.no, { ...rows[0]!, wh: transfer.toWh, qty }, '在途'))
  }
  return [...good.toSorted((a, b) => near(b) - near(a)), ...kept]
}

const near = ({ wh }: Lot) => Number(wh === GOODS_STORE)

/** So many of the goods, the first of them first, and what is left of them. */
export function parted(lots: readonly Lot[], wanted = 0, isMeant?: (lot: Lot) => boolean) {
  const [first, rest] = [[] as Lot[], [] as Lot[]]
  for (const lot of lots) {
    const qty = isMeant?.(lot) === false ? 0 : Math.min(lot.qty, wanted)
    wanted = round(wanted - qty, 6)
    if (qty) first.push({ ...lot, qty })
    rest.push({ ...lot, qty: round(lot.qty - qty, 6) })
  }
  return [first, rest] as const
}
