/** Who hears that goods have moved: the keepers of their stores, and subsystems whose finished goods have left. */
import { groupBy } from '../../../api/groups'
import { mayUse } from '../../../api/rights'
import { holdsGoods, LINE_STORE } from '../../../api/warehouse/rules'
import { heard } from '../../base/hears'
import type { Caller } from '../../base/caller'
import { notify } from '../../messaging/notices'
import { holdersIn, seeingTo } from '../../org/people'
import type { Booked, Booker, Movement } from './movement'
import type { Paper } from '../costs/document-costs'
import { KEEPING, keepersAmong, WAREHOUSES } from '../masters/warehouses'

type Back = Pick<Paper, 'no' | 'sku' | 'qty' | 'unit'>

declare module '../../base/hears' {
  interface Hears {
    /**
     * Goods of these codes have left their stores by the paper `no`. `record` is the order or the work order that they have left
     * for.
     */
    goodsLeft(
      change: Booker,
      skus: readonly string[],
      left: Pick<Movement, 'as' | 'rel' | 'record'> & { no: string; lines: readonly Booked[] },
    ): Promise<unknown>
    /** So much hadn't left by these papers, or a count had missed it only because it had left before. */
    goodsBack(change: Booker, papers: readonly Back[]): Promise<unknown>
    /** Goods have come in that weren't in any store before: how much of each code, in the unit of its oldest row. */
    goodsIn(change: Booker, arrivals: ReadonlyMap<string, number>): Promise<unknown>
  }
}

export async function tellGoodsLeft(
  change: Booker,
  booked: readonly Booked[],
  { as, no, rel, serves }: Movement & { no: string },
) {
  const left = booked.flatMap(({ row, moved }) => (row && moved < 0 ? row : []))
  if (!left.length) return
  const stores = new Set((await WAREHOUSES.all(change)).filter(holdsGoods).map(({ id }) => id))
  const skus = new Set(left.flatMap(({ sku, wh }) => (stores.has(wh) ? sku : [])))
  const told = { no, as, rel, record: serves?.no, lines: booked }
  if (skus.size) for (const listener of heard('goodsLeft')) await listener(change, [...skus], told)
}

export async function tellGoodsIn(change: Booker, booked: readonly Booked[]) {
  const arrivals = new Map<string, number>()
  for (const { row, converted } of booked)
    if (row && converted > 0) arrivals.set(row.sku, converted + (arrivals.get(row.sku) ?? 0))
  if (arrivals.size) for (const listener of heard('goodsIn')) await listener(change, arrivals)
}

/** Notifies a store's keeper when somebody who doesn't keep the stores takes something out or brings something in. */
export async function tellKeepers(
  change: Booker,
  moves: readonly Booked[],
  { rel, no, undoes }: Pick<Movement, 'rel' | 'no' | 'undoes'>,
) {
  const { user, name, role } = change.session
  // Who keeps the stores, and isn't of 管理层, needs no look at the others.
  if (role && role !== 'admin' && mayUse(change.session as Caller, KEEPING)) return
  const stores = groupBy(moves, ({ row }) => row!.wh)
  stores.delete(LINE_STORE)
  if (!stores.size || !user) return
  const members = await holdersIn(change)
  if (seeingTo(members, KEEPING).includes(user)) return
  const warehouses = await WAREHOUSES.all(change)
  for (const [id, own] of stores) {
    const warehouse = warehouses.find((each) => each.id === id)!
    const goods = own.map(({ row, moved }) => `${row!.name} ${Math.abs(moved)} ${row!.unit}`).join('、')
    const title = undoes ? '↩ 出入库单已撤回' : own[0]!.moved > 0 ? '📥 有货入库' : '📤 有货出库'
    const keepers = keepersAmong(members, warehouse).filter((keeper) => keeper !== user)
    await notify(change, keepers, title, `${warehouse.name} ${goods} · ${rel} · ${name}`, '仓储', no)
  }
}
