/**
 * Goods that lie among good ones and mustn't be used: what came back and waits for its inspection, and what has failed one. The
 * inspection says how many, and in which store.
 */
import { madeIn } from '../../base/made-in'
import { round, sum, partsOf } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import type { StockRow } from '../../../api/warehouse/stock'
import type { InCompany } from '../../base/lists'
import { type Entering, isSame } from '../../base/same-event'
import { freeRowsOf } from './rows'

export const keptTables = madeIn(
  2,
  // `no` is the inspection's number, and `gone` that of the paper by which they have left `wh`. They are counted in the unit of the
  // code's oldest row.
  `create table kept_goods (
    company bigint not null, no text not null, sku text not null, wh text not null, batch_no text not null default '',
    gone text not null, why text not null, qty double precision not null, primary key (company, no, wh, batch_no, gone));
  create index goods_that_are_kept on kept_goods (company, sku, gone) where qty > 0`,
)

/** Where some goods lie, and of which batch they are, if any. */
export interface KeptShelf extends Pick<StockRow, 'wh' | 'qty'> {
  batch_no?: string
}

export interface Kept extends KeptShelf {
  no: string
  sku: string
  why: '待检' | '不合格'
}

/** What the stores keep of one code, or what has `gone` by a paper. What has failed leaves before what still waits. */
export const keptOf = ({ sql, session }: InCompany, sku: string, gone = '') => sql<Kept>`
  select no, sku, wh, batch_no, why, qty from kept_goods
  where company = ${session.company} and sku = ${sku} and gone = ${gone} and qty > 0
  order by case when why = '待检' then 1 else 0 end, no, wh, batch_no`

/**
 * So many are kept for this inspection from now on, those that have left included. More of them lie where the others do, or on these
 * `shelves`.
 */
export async function keep(
  change: InCompany,
  goods: Omit<Kept, keyof KeptShelf> & { qty: number },
  shelves: readonly KeptShelf[],
) {
  const { sql, session } = change
  const own = await sql<Kept & { gone: string }>`
    update kept_goods set why = ${goods.why} where company = ${session.company} and no = ${goods.no}
    returning no, sku, wh, batch_no, why, qty, gone`
  const all = sum(own, ({ qty }) => qty)
  const inTurn = own.toSorted((a, b) => a.gone.localeCompare(b.gone))
  for (const { gone, ...each } of partsOf(inTurn, rest(all, goods.qty)))
    await add(change, { ...each, qty: -each.qty }, gone)
  const there = own.filter(({ gone }) => !gone)
  const lying = shelves.length ? shelves : there.map((each) => ({ ...each, qty: Infinity }))
  const rows = await freeRowsOf(change, goods.sku)
  let missing = rest(goods.qty, all)
  for (const { wh, batch_no, qty: most } of lying) {
    // All inspections together can't keep more than the store has.
    const held = rows.find((row) => row.wh === wh)?.qty ?? 0
    const free = rest(held, keptIn(await keptOf(change, goods.sku), wh))
    const qty = Math.min(missing, most, free)
    missing = round(missing - qty, 6)
    if (qty) await add(change, { ...goods, wh, batch_no, qty })
  }
}

export const dropKept = ({ sql, session }: InCompany, no: string) =>
  sql`delete from kept_goods where company = ${session.company} and no = ${no}`

const add = ({ sql, session }: InCompany, { no, sku, wh, batch_no = '', why, qty }: Kept, gone = '') =>
  sql`insert into kept_goods (company, no, sku, wh, batch_no, gone, why, qty)
    values (${session.company}, ${no}, ${sku}, ${wh}, ${batch_no}, ${gone}, ${why}, ${qty})
    on conflict (company, no, wh, batch_no, gone) do update set qty = kept_goods.qty + excluded.qty`

/** How many of these a store keeps. */
export const keptIn = (kept: readonly Kept[], wh: string) =>
  sum(kept, (each) => (each.wh === wh ? each.qty : 0))

/** What has left by this paper is back, or so much of it. */
export const keepAgain = async (change: InCompany, sku: string, gone: string, most = Infinity) =>
  move(change, partsOf(await keptOf(change, sku, gone), most), gone, '')

async function move(change: InCompany, parts: readonly Kept[], from: string, to: string) {
  for (const each of parts) {
    await add(change, { ...each, qty: -each.qty }, from)
    await add(change, each, to)
  }
}

interface Leaving extends KeptShelf {
  left: number
  areThese?: boolean
}

/**
 * So many goods leave a store, or one of its batches, and so many are `left`. Where it keeps some beside good ones, whoever takes them
 * out, or misses them, says whether it is these, unless that is known. Answers those that have left.
 */
export async function keptLeave(
  change: Entering & InCompany,
  kept: readonly Kept[],
  { sku, name, unit }: StockRow,
  { wh, batch_no: batch, qty, left, areThese }: Leaving,
  gone: string,
) {
  const lying = kept.filter((each) => each.wh === wh)
  const known = lying.filter(({ batch_no }) => batch && batch_no === batch)
  const there = known.length ? known : lying.filter(({ batch_no }) => !batch || !batch_no)
  const bad = keptIn(there, wh)
  if (!bad) return []
  const question = `${name} 有 ${bad} ${unit} 待检或检验不合格。这次出库、调走或盘亏的是这些吗？`
  const found = {
    id: `kept ${sku} ${wh}`,
    question,
    same: '是这些',
    other: '不是，是好的',
    again: true,
  } as const
  const isMeant =
    areThese ?? (known.length > 0 || bad >= round(left + qty, 6) || (await isSame(change, found)))
  // A store can't keep more than it has.
  const away = partsOf(there, Math.max(isMeant ? qty : 0, round(bad - left, 6)))
  await move(change, away, '', gone)
  return away
}
