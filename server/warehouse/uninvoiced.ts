/**
 * Bought goods whose invoice hasn't come: what they cost, by their supplier, and where they are by now. Whoever holds them then
 * bears what the invoice changes, see `invoiced.ts`.
 */
import { sum } from '../../api/money'
import { monthBefore, thisMonth } from '../../api/times'
import type { InCompany } from '../base/lists'
import { pruning } from '../base/jobs'
import { valueOf } from './values'

/**
 * A place is the stock, the month in which the goods were sold or used, or the sales order for which production has them: an
 * empty one where they are for none.
 */
export const STOCK = 'stock'
export const GONE = 'gone'
const goneIn = (month: string) => `${GONE} ${month}`
export const isGone = ({ place }: Uninvoiced) => place.startsWith(GONE)

export const IN_STOCK = { place: STOCK, drawn: '' }
/** Where a material lies in the stock as a product, its code and its order follow the papers, after this. */
const AS_PRODUCT = '|'

/** Of goods that left before this month, nobody expects an invoice any more. */
const firstExpected = () => goneIn(monthBefore(thisMonth(), 3))

export const pruneUninvoiced = pruning(
  (sql) => sql`delete from stock_uninvoiced
    where abs(cents) < 0.5 or (place like ${goneIn('%')} and place < ${firstExpected()})`,
)

export const uninvoicedTables = [
  // Of what was there before this table, `supplyGoods` finds the suppliers.
  `create table stock_uninvoiced (
    company bigint not null, vid text not null, sku text not null, place text not null, cents double precision not null,
    primary key (company, sku, place, vid));
  create index stock_uninvoiced_by_supplier on stock_uninvoiced (company, vid);
  create index stock_uninvoiced_by_place on stock_uninvoiced (company, place);
  create table stock_corrected (
    company bigint not null, id bigint not null, voucher bigint not null, vid text not null, sku text not null,
    place text not null, bought double precision not null, cents bigint not null, primary key (company, id));
  create index stock_corrected_by_voucher on stock_corrected (company, voucher);
  insert into stock_uninvoiced (company, vid, sku, place, cents)
    select company, '', sku, 'stock', cents from stock_values where cents > 0;
  insert into stock_uninvoiced (company, vid, sku, place, cents)
    select company, '', sku, order_no, cents from stock_at_work where cents > 0 and order_no <> '';
  drop table stock_at_work;
  insert into stock_corrected (company, id, voucher, vid, sku, place, bought, cents)
    select company, voucher, voucher, '', '', 'gone', 0, in_stock + gone from stock_corrections;
  drop table stock_corrections`,
  `create index stock_corrected_by_goods on stock_corrected (company, place, sku, vid)`,
  `alter table stock_corrected add column wo text not null default '';
  alter table stock_uninvoiced rename to uninvoiced_before;
  create table stock_uninvoiced (
    company bigint not null, vid text not null, sku text not null, place text not null,
    wo text not null default '', cents double precision not null, primary key (company, sku, place, vid, wo));
  insert into stock_uninvoiced (company, vid, sku, place, wo, cents)
    select company, vid, sku, place, '', cents from uninvoiced_before;
  drop table uninvoiced_before;
  create index stock_uninvoiced_by_supplier on stock_uninvoiced (company, vid);
  create index stock_uninvoiced_by_place on stock_uninvoiced (company, place)`,
  `alter table stock_uninvoiced rename column wo to drawn; alter table stock_corrected rename column wo to drawn`,
]

export interface Uninvoiced {
  vid: string
  sku: string
  place: string
  /** The work order that has drawn them and its paper, such as "GD-12 PL-1101", wherever its products are by now. */
  drawn?: string
  cents: number
}

export const costOf = (rows: readonly Uninvoiced[]) => sum(rows, ({ cents }) => cents)

export const uninvoicedOf = ({ sql, session }: InCompany, sku: string) =>
  sql<Uninvoiced>`select * from stock_uninvoiced where company = ${session.company} and sku = ${sku}`

/** All whose invoice may still come, from one of these suppliers where they are named. */
export async function expectedFrom({ sql, session }: InCompany, vids?: readonly string[]) {
  const rows = await sql<Uninvoiced>`select * from stock_uninvoiced
    where company = ${session.company} and cents >= 0.5 and (place not like ${goneIn('%')} or place >= ${firstExpected()})
    order by sku, place, vid`
  return vids ? rows.filter(({ vid }) => vids.includes(vid)) : rows
}

/** By supplier: what accepted goods have cost whose invoice hasn't come, wherever they are by now. */
export async function uninvoicedGoods({ sql, session }: InCompany) {
  const rows = await sql<{ vid: string; cents: number }>`select vid, sum(cents) as cents from stock_uninvoiced
    where company = ${session.company} group by vid`
  return new Map(rows.map(({ vid, cents }) => [vid, cents]))
}

export interface DrawnBy {
  /** The sales order for which production has drawn them; none for what was sold or used. */
  order?: string
  wo?: string
  /** Without it, all that the work order has drawn. */
  paper?: string
}

/** Who has drawn these goods, as which material, and the order that has sold them, also if its products have come back. */
export function drawnOf({ place, sku, drawn = '' }: Uninvoiced) {
  const [papers = '', material = sku, returnedBy = ''] = drawn.split(AS_PRODUCT)
  const [wo = '', paper = ''] = papers.split(' ')
  const soldBy = place.startsWith(GONE) ? place.split(' ').slice(2).join(' ') : returnedBy
  return { papers, wo, paper, material, soldBy }
}

/** Where the work order of either isn't known, its sales order tells. */
export function isDrawnBy(row: Uninvoiced, { order, wo, paper }: DrawnBy) {
  if (order === undefined) return isGone(row) && !row.drawn
  const own = drawnOf(row)
  if (paper) return paper === own.paper
  return wo && own.wo ? wo === own.wo : row.place === order
}

/** Goods of this cost have left the stock, or came back below 0: for an order's production, or sold and used. */
export async function noteLeft(change: InCompany, sku: string, cents: number, drawnBy: DrawnBy = {}) {
  const { order, wo = '', paper = '' } = drawnBy
  const rows = (await uninvoicedOf(change, sku)).filter((row) => row.cents > 0)
  if (cents <= 0) {
    const drawn = rows.filter((row) => isDrawnBy(row, { order, wo }))
    return moveUninvoiced(change, drawn, -cents / costOf(drawn), IN_STOCK)
  }
  const inStock = rows.filter(({ place }) => place === STOCK)
  if (!inStock.length) return
  // Goods whose invoice has come lie among them.
  const left = (await valueOf(change, sku))?.cents ?? 0
  const to = { place: order ?? goneIn(thisMonth()), drawn: `${wo} ${paper}`.trimEnd() }
  return moveUninvoiced(change, inStock, cents / (cents + left), (row) =>
    order === undefined && drawnOf(row).soldBy ? soldAgain(row) : to,
  )
}

/** Products that had come back are gone again, and so is their material. */
function soldAgain(row: Uninvoiced) {
  const { papers, material, soldBy } = drawnOf(row)
  return { sku: material, place: `${goneIn(thisMonth())} ${soldBy}`, drawn: papers }
}

/** So much of an order has been delivered, or has gone to the order `to`. */
export async function leaveWork(change: InCompany, order: string, share: number, to?: string) {
  const rows = await change.sql<Uninvoiced>`select * from stock_uninvoiced
    where company = ${change.session.company} and place = ${order}`
  await moveUninvoiced(change, rows, share, { place: to ?? `${goneIn(thisMonth())} ${order}` })
}

/** So much of what an order has delivered had been sold by mistake: its production has that again. */
export async function returnToWork(change: InCompany, order: string, share: number) {
  await moveUninvoiced(change, await soldFor(change, order), share, { place: order })
}

/** So much of what an order's production has made and sold lies in the stock again, as `sku`, and so does its material. */
export async function returnProducts(change: InCompany, order: string, share: number, sku: string) {
  await moveDrawn(change, await soldFor(change, order), share, (row) => {
    return { sku, place: STOCK, drawn: asProduct(row) + order }
  })
}

const soldFor = ({ sql, session }: InCompany, order: string) =>
  sql<Uninvoiced>`select * from stock_uninvoiced
    where company = ${session.company} and place like ${`${goneIn('%')} ${order}`}`

const asProduct = ({ drawn, sku }: Uninvoiced) => [drawn, sku, ''].join(AS_PRODUCT)

/** The share is one of all that these rows had. What of it lies in the stock as products stays there. */
export async function moveDrawn(change: InCompany, rows: readonly Uninvoiced[], share: number, to: To) {
  const products = [...new Set(rows.map(asProduct))]
  const inStock = await change.sql<Uninvoiced>`select * from stock_uninvoiced
    where company = ${change.session.company} and place = ${STOCK} and drawn <> ''`
  const kept = costOf(inStock.filter(({ drawn }) => products.some((papers) => drawn?.startsWith(papers))))
  await moveUninvoiced(change, rows, share * (1 + kept / (costOf(rows) || 1)), to)
}

/** The price of a supplier's goods was mistyped, so their invoice will tell so much more. */
export async function repriceUninvoiced(change: InCompany, vid: string, sku: string, cents: number) {
  const rows = (await uninvoicedOf(change, sku)).filter((row) => row.vid === vid && row.cents > 0)
  const held = costOf(rows)
  for (const row of rows)
    await addUninvoiced(change, { ...row, cents: (row.cents / held) * Math.max(cents, -held) })
}

type To = Partial<Uninvoiced> | ((row: Uninvoiced) => Partial<Uninvoiced>)

/** Such a share of these goods, and never more than all, is elsewhere now. */
export async function moveUninvoiced(change: InCompany, rows: readonly Uninvoiced[], share: number, to: To) {
  for (const row of rows) {
    const cents = row.cents * Math.min(1, share)
    await addUninvoiced(change, { ...row, cents: -cents })
    await addUninvoiced(change, { ...row, ...(typeof to === 'function' ? to(row) : to), cents })
  }
}

export const addUninvoiced = ({ sql, session }: InCompany, row: Uninvoiced) => sql`
  insert into stock_uninvoiced (company, vid, sku, place, drawn, cents)
  values (${session.company}, ${row.vid}, ${row.sku}, ${row.place}, ${row.drawn ?? ''}, ${row.cents})
  on conflict (company, sku, place, vid, drawn) do update set cents = stock_uninvoiced.cents + excluded.cents`
