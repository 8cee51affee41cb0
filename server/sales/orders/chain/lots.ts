/** Where the goods of one code lie, and what keeps them there. */
import { round, takenInTurn } from '../../../../api/money'
import type { Fitting } from '../../../../api/sales/orders/chain'
import { GOODS_STORE, holdsGoods } from '../../../../api/warehouse/rules'
import type { InCompany } from '../../../base/lists'
import { WAREHOUSES } from '../../../warehouse/masters/warehouses'
import { underway } from '../../../warehouse/stock/in-transit'
import { conditionOf, keptFresh, usableRowsOf } from '../../../warehouse/stock/usable'

/** Goods that lie together. */
export type Lot = Omit<Fitting, 'item' | 'ordered'>

/** Those that can leave first, and of these the ones in 成品仓. What lies in a store for bad goods is nobody's. */
export async function lotsOf(reading: InCompany, sku: string): Promise<Lot[]> {
  const stores = new Map((await WAREHOUSES.all(reading)).map((store) => [store.id, store]))
  const condition = await conditionOf(reading, sku)
  const rows = await usableRowsOf(reading, sku, condition)
  const [oldest] = rows
  if (!oldest) return []
  const { name, unit } = oldest
  const lots: Lot[] = []
  function lie(wh: string, qty: number, heldBack?: Fitting['heldBack'], place?: string) {
    const store = stores.get(wh)!
    if (!store.bad) lots.push({ sku, name, unit, wh, store: place ?? store.name, qty, heldBack })
  }
  const inTurn = rows.toSorted((a, b) => Number(b.wh === GOODS_STORE) - Number(a.wh === GOODS_STORE))
  for (const { wh, qty } of inTurn) lie(wh, qty, holdsGoods(stores.get(wh)!) ? undefined : '非成品仓')
  for (const { toWh, qty, sent, carrier } of await underway(reading, oldest))
    lie(toWh, qty, '在途', sent ? carrier : '路上')
  for (const { wh, qty, why } of keptFresh(condition)) lie(wh, qty, why)
  return lots.toSorted((a, b) => Number(!!a.heldBack) - Number(!!b.heldBack))
}

/** So much of the goods, the first of them first, and what is left of them. */
export function parted(lots: readonly Lot[], wanted = 0, isMeant: (lot: Lot) => boolean = () => true) {
  const taken = takenInTurn(
    wanted,
    lots.map((lot) => (isMeant(lot) ? lot.qty : 0)),
  )
  const first = lots.map((lot, at) => ({ ...lot, qty: taken[at]! }))
  const rest = lots.map((lot, at) => ({ ...lot, qty: round(lot.qty - taken[at]!, 6) }))
  return [first.filter(({ qty }) => qty), rest] as const
}
