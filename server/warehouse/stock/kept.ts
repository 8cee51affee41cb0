/**
 * Goods that lie among good ones and mustn't be used: what came back and waits for its inspection, and what has failed one. The
 * inspection says how many, and in which store.
 */
import { round, sum, partsOf } from '../../../api/money'
import type { StockRow } from '../../../api/warehouse/stock'
import type { InCompany } from '../../base/lists'
import { type Entering, isSame } from '../../base/twins'
import { rowsOf } from './rows'

export const keptTables = [
  // `no` is the inspection's number, and `gone` that of the paper by which they have left `wh`. They are counted in the unit of the
  // code's oldest row.
  `create table kept_goods (
    company bigint not null, no text not null, sku text not null, wh text not null, gone text not null, why text not null,
    qty double precision not null, primary key (company, no, wh, gone));
  create index goods_that_are_kept on kept_goods (company, sku) where gone = '' and qty > 0`,
]

type Shelf = Pick<StockRow, 'wh' | 'qty'>

export interface Kept extends Shelf {
  no: string
  sku: string
  why: '待检' | '不合格'
}

/** What the stores keep of one code. What has failed leaves before what still waits. */
export const keptOf = ({ sql, session }: InCompany, sku: string) => sql<Kept>`
  select no, sku, wh, why, qty from kept_goods
  where company = ${session.company} and sku = ${sku} and gone = '' and qty > 0
  order by case when why = '待检' then 1 else 0 end, no, wh`

/**
 * So many are kept for this inspection from now on, those that have left included. More of them lie where the others do, or on these
 * `shelves`.
 */
export async function keep(change: InCompany, goods: Omit<Kept, 'wh'>, shelves: readonly Shelf[]) {
  const { sql, session } = change
  const own = await sql<Kept & { gone: string }>`
    update kept_goods set why = ${goods.why} where company = ${session.company} and no = ${goods.no}
    returning no, sku, wh, why, qty, gone`
  let more = round(goods.qty - sum(own, ({ qty }) => qty), 6)
  for (const each of own.toSorted((a, b) => a.gone.localeCompare(b.gone))) {
    const fewer = Math.max(-each.qty, Math.min(0, more))
    more = round(more - fewer, 6)
    if (fewer) await add(change, { ...each, qty: fewer })
  }
  const there = own.filter(({ gone }) => !gone)
  const stores = there.map(({ wh }) => wh)
  const held = shelves.length ? [] : await rowsOf(change, goods.sku)
  for (const { wh, qty: most } of [...shelves, ...held.filter(({ wh }) => stores.includes(wh))]) {
    const qty = Math.min(more, round(most - keptIn(there, wh), 6))
    if (qty <= 0) continue
    more = round(more - qty, 6)
    await add(change, { ...goods, wh, qty })
  }
}

export const dropKept = ({ sql, session }: InCompany, no: string) =>
  sql`delete from kept_goods where company = ${session.company} and no = ${no}`

const add = ({ sql, session }: InCompany, { no, sku, wh, why, qty, gone = '' }: Kept & { gone?: string }) =>
  sql`insert into kept_goods (company, no, sku, wh, gone, why, qty)
    values (${session.company}, ${no}, ${sku}, ${wh}, ${gone}, ${why}, ${qty})
    on conflict (company, no, wh, gone) do update set qty = kept_goods.qty + excluded.qty`

/** How many of these a store keeps. */
export const keptIn = (kept: readonly Kept[], wh: string) =>
  sum(kept, (each) => (each.wh === wh ? each.qty : 0))

/** What has left by this paper is back, or so much of it. */
export async function keepAgain(change: InCompany, sku: string, gone: string, most = Infinity) {
  const { sql, session } = change
  const kept = await sql<Kept>`select no, sku, wh, why, qty from kept_goods
    where company = ${session.company} and sku = ${sku} and gone = ${gone} and qty > 0 order by no, wh`
  for (const each of partsOf(kept, most)) {
    await add(change, { ...each, qty: -each.qty, gone })
    await add(change, each)
  }
}

/**
 * So many goods leave a store, and so many are `left`. Where it keeps some beside good ones, whoever takes them out, or misses them, says
 * whether it is these, unless that is known.
 */
export async function keptLeave(
  change: Entering & InCompany,
  kept: readonly Kept[],
  { sku, name, unit }: StockRow,
  { wh, qty, left, areThese }: Shelf & { left: number; areThese?: boolean },
  gone: string,
) {
  const bad = keptIn(kept, wh)
  if (!bad) return
  const question = `${name} 有 ${bad} ${unit} 待检或检验不合格。这次出库、调走或盘亏的是这些吗？`
  const found = {
    id: `kept ${sku} ${wh}`,
    question,
    same: '是这些',
    other: '不是，是好的',
    again: true,
  } as const
  const isMeant = areThese ?? (bad >= round(left + qty, 6) || (await isSame(change, found)))
  // A store can't keep more than it has.
  const away = Math.max(isMeant ? qty : 0, round(bad - left, 6))
  const there = kept.filter((each) => each.wh === wh)
  for (const each of partsOf(there, away)) {
    await add(change, { ...each, qty: -each.qty })
    await add(change, { ...each, gone })
  }
}
