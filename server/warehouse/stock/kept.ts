/**
 * Goods that lie among good ones and mustn't be used: what came back and waits for its inspection, and what has failed one. The
 * inspection says how many, and in which store.
 */
import { round, sum } from '../../../api/money'
import type { StockRow } from '../../../api/warehouse/stock'
import type { InCompany } from '../../base/lists'
import { type Entering, isSame } from '../../base/twins'

export const keptTables = [
  // `no` is the inspection's number. What it keeps is counted in the unit of the code's oldest row.
  `create table kept_goods (
    company bigint not null, no text not null, sku text not null, wh text not null, why text not null,
    qty double precision not null, primary key (company, no));
  create index goods_that_are_kept on kept_goods (company, sku) where qty > 0`,
]

export interface Kept extends Pick<StockRow, 'sku' | 'wh' | 'qty'> {
  no: string
  why: '待检' | '不合格'
}

/** Of one code. */
export const keptOf = ({ sql, session }: InCompany, sku: string) => sql<Kept>`
  select no, sku, wh, why, qty from kept_goods
  where company = ${session.company} and sku = ${sku} and qty > 0 order by no`

/** So many more are kept for this inspection, or fewer where that is below 0. */
export async function keep({ sql, session }: InCompany, { no, sku, wh, why, qty }: Kept) {
  await sql`insert into kept_goods (company, no, sku, wh, why, qty)
    values (${session.company}, ${no}, ${sku}, ${wh}, ${why}, ${qty})
    on conflict (company, no) do update set why = excluded.why, qty = kept_goods.qty + excluded.qty`
}

/** Only so many of those that were `entered` have really come. */
export const keepRight = ({ sql, session }: InCompany, no: string, right: number, entered: number) =>
  sql`update kept_goods set qty = qty * ${right} / ${entered} where company = ${session.company} and no = ${no}`

export const dropKept = ({ sql, session }: InCompany, no: string) =>
  sql`delete from kept_goods where company = ${session.company} and no = ${no}`

type Shelf = Pick<StockRow, 'sku' | 'wh'>

export const keptAt = async (reading: InCompany, { sku, wh }: Shelf) =>
  sum(await keptOf(reading, sku), (each) => (each.wh === wh ? each.qty : 0))

/** So many of them have left that store. */
export async function letGo(change: InCompany, { sku, wh }: Shelf, gone: number) {
  for (const each of await keptOf(change, sku)) {
    const qty = each.wh === wh ? Math.min(each.qty, Math.max(0, gone)) : 0
    gone = round(gone - qty, 6)
    if (qty) await keep(change, { ...each, qty: -qty })
  }
}

/** Whoever takes some out by hand says whether it is these, where good ones lie beside them. */
export async function askWhichLeave(change: InCompany & Entering, row: StockRow, qty: number) {
  const { sku, wh, name, unit } = row
  const kept = await keptAt(change, row)
  if (!kept || kept >= row.qty) return
  const question = `${name} 有 ${kept} ${unit} 待检或检验不合格。这次出库的是这些吗？`
  const answers = { same: '是这些', other: '不是，是好的', again: true } as const
  if (await isSame(change, { id: `kept ${sku} ${wh}`, question, ...answers })) await letGo(change, row, qty)
}
