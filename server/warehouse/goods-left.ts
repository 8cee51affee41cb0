/** Tells other subsystems of finished goods that have left the stores, for whatever reason. */
import { holdsGoods } from '../../api/warehouse/rules'
import type { Booked, Booker, Movement } from './stock'
import { WAREHOUSES } from './warehouses'

/** `record` is the order or the work order that they have left for, and `bearer` the sales order that bears their cost, if any. */
type Listener = (
  change: Booker,
  skus: readonly string[],
  left: { record?: string; bearer?: string },
) => Promise<unknown>

const listeners: Listener[] = []

/** `listener` hears of the goods by their codes, in the transaction that books them. */
export function onGoodsLeft(listener: Listener) {
  listeners.push(listener)
}

export async function tellGoodsLeft(change: Booker, booked: readonly Booked[], { serves, order }: Movement) {
  const left = booked.flatMap(({ row, moved }) => (row && moved < 0 ? row : []))
  if (!left.length) return
  const stores = new Set((await WAREHOUSES.all(change)).filter(holdsGoods).map(({ id }) => id))
  const skus = new Set(left.flatMap(({ sku, wh }) => (stores.has(wh) ? sku : [])))
  const bearer = order ?? (serves?.kind === 'sale' ? serves.no : undefined)
  if (skus.size)
    for (const listener of listeners) await listener(change, [...skus], { record: serves?.no, bearer })
}
