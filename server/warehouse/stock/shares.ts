/**
 * What lies at the line for a work order. It has been charged to that order already, so nobody else uses it, and it
 * isn't worth anything in the stock's books. Only `bookStock` changes it.
 */
import { round, sum } from '../../../api/money'
import type { InCompany } from '../../base/lists'

export const shareTables = [
  `create table stock_shares (
    company bigint not null, sku text not null, wo text not null, qty double precision not null,
    order_no text not null, primary key (company, sku, wo));
  create index stock_shares_by_work_order on stock_shares (company, wo)`,
]

export interface Share {
  sku: string
  wo: string
  /** In the unit of the line-side row. */
  qty: number
  /** The sales order that bears the cost, if any. */
  order_no: string
}

/** Of one work order. */
export const sharesFor = ({ sql, session }: InCompany, wo: string) =>
  sql<Share>`select sku, wo, qty, order_no from stock_shares where company = ${session.company} and wo = ${wo}`

/** Of one material. */
export const sharesOf = ({ sql, session }: InCompany, sku: string) =>
  sql<Share>`select sku, wo, qty, order_no from stock_shares where company = ${session.company} and sku = ${sku}`

/** What lies at the line for any work order, by code. */
export async function sharedInAll({ sql, session }: InCompany) {
  const rows = await sql<Pick<Share, 'sku' | 'qty'>>`
    select sku, sum(qty) as qty from stock_shares where company = ${session.company} group by sku`
  return new Map(rows.map(({ sku, qty }) => [sku, qty]))
}

/** How much of a line-side row the work order may take; without one, what lies there for nobody. */
export async function freeFor(reading: InCompany, { sku, qty }: { sku: string; qty: number }, wo = '') {
  const shares = await sharesOf(reading, sku)
  if (wo) return shares.find((share) => share.wo === wo)?.qty ?? 0
  return Math.max(0, round(qty - sum(shares, (share) => share.qty), 6))
}

export async function moveShare({ sql, session }: InCompany, { sku, wo, qty, order_no }: Share) {
  const { company } = session
  await sql`insert into stock_shares (company, sku, wo, qty, order_no)
    values (${company}, ${sku}, ${wo}, ${qty}, ${order_no})
    on conflict (company, sku, wo) do update set qty = stock_shares.qty + excluded.qty`
  await sql`delete from stock_shares where company = ${company} and sku = ${sku} and wo = ${wo} and qty < 0.000001`
}
