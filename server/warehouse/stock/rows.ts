/** The rows of the stock: their tables, the devices' copy, and the ways to find them. `bookStock` alone changes them. */
import { groupBy } from '../../../api/groups'
import { partsOf } from '../../../api/money'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { knownToChange, readOnce } from '../../base/held-rows'
import { type InCompany, nextVersion } from '../../base/lists'
import { theOneNamed } from '../../base/references'
import { reckonedFrom } from '../../base/reports'
import { madeIn } from '../../base/made-in'
import { freeFor } from './shares'
import { inUnitOfRow } from './units'

/** The columns `demo` hold nothing any more. They stay, since the marks of `demo-days.ts` are made of whole rows. */
export const stockTables = madeIn(
  7,
  // `undo` names by whom a document is taken back, with the record that it belongs to, and `cost` what its goods have cost, in yuan.
  // `moved` is what it has moved of the stock's value, by which price (`priced`), and for which `reason`; `order_no` bears that. `owed`
  // is what of a purchase's price has no invoice yet, in cents. `booking` is one call of `bookStock`, by that `road`.
  `create table stock (
    company bigint not null, sku text not null, wh text not null, name text not null, cat text not null,
    unit text not null, qty double precision not null check (qty >= 0), min double precision not null,
    loc text not null, upd text not null, demo bigint not null, place bigint not null, version bigint not null,
    primary key (company, sku, wh));
  create index stock_by_version on stock (company, version);
  create table stock_docs (
    company bigint not null, id bigint not null, no text not null, kind text not null, mat text not null,
    sku text not null, qty double precision not null check (qty >= 0), unit text not null, loc text not null,
    wh text not null, handler text not null, user_id bigint not null, rel text not null, at text not null,
    st text not null, demo bigint not null, vid text not null default '', undo text not null default '',
    cost double precision not null default 0, owed bigint not null default 0, moved double precision not null default 0,
    priced text not null default '', reason text not null default '', order_no text not null default '',
    record text not null default '', share double precision not null default 0, booking bigint not null default 0,
    road text not null default '', serves text not null default '', served text not null default '',
    party text not null default '', primary key (company, id));
  create index stock_docs_by_time on stock_docs (company, at, kind, sku, qty);
  create index stock_docs_owed on stock_docs (company, id) where owed <> 0;
  create index stock_docs_returned on stock_docs (company, order_no) where share <> 0;
  create index stock_docs_by_purchase on stock_docs (company, record) where reason = 'purchase';
  create index stock_docs_lately on stock_docs (company, wh, mat, booking, road, user_id)`,
  `create index stock_docs_by_supplier on stock_docs (company, vid, id) where vid <> ''`,
  // What concerns a warehouse is counted by this index alone.
  `create index stock_docs_by_sku on stock_docs (company, sku, id, loc, kind)`,
  // How many documents there are, so that nobody has to count them: without a count's own rows, 盘盈 and 盘亏.
  `create table stock_doc_counts (
    company bigint not null, sku text not null, wh text not null, loc text not null, documents bigint not null,
    primary key (company, sku, wh, loc))`,
)

type Columns = StockRow & { place: number; version: number }

/** At most so many rows that have changed since that version, by rising version. */
export const changedRows = ({ sql, session }: InCompany, since: number, most: number) =>
  sql<Columns>`
    select * from stock where company = ${session.company} and version > ${since} order by version limit ${most}`

/** The row of a code in a warehouse. */
export const stockAt = async (reading: InCompany, sku: string, wh: string) =>
  (await rowsOf(reading, sku)).find((row) => row.wh === wh)

/** The oldest row of a code, whatever its warehouse. */
export const stockRowOf = async (reading: InCompany, sku: string) => (await rowsOf(reading, sku))[0]

const idOf = ({ session }: InCompany, sku: string) => `stock ${session.company} ${sku}`

/** All rows of a code, oldest first. */
export const rowsOf = (reading: InCompany, sku: string) =>
  readOnce(reading.sql, idOf(reading, sku), async (): Promise<readonly Readonly<StockRow>[]> => {
    const { sql, session } = reading
    const rows =
      await sql<Columns>`select * from stock where company = ${session.company} and sku = ${sku} order by place`
    return rows.map(rowOf)
  })

/** Adds the row, or replaces the one of its store. */
export async function storeRow(change: InCompany, row: StockRow, given?: number) {
  const { sql, session } = change
  const version = given ?? (await nextVersion(change, 'stock'))
  const { sku, wh, name, cat, unit, qty, min, loc, upd } = row
  await sql`insert into stock (company, sku, wh, name, cat, unit, qty, min, loc, upd, demo, place, version)
    values (${session.company}, ${sku}, ${wh}, ${name}, ${cat}, ${unit}, ${qty}, ${min}, ${loc}, ${upd}, 0,
      ${version}, ${version})
    on conflict (company, sku, wh) do update set name = excluded.name, unit = excluded.unit, qty = excluded.qty,
      min = excluded.min, loc = excluded.loc, upd = excluded.upd, version = excluded.version`
  const [known, id] = [knownToChange(sql)?.rows, idOf(change, sku)]
  const rows = known?.get(id) as readonly StockRow[] | undefined
  const at = rows?.findIndex((each) => each.wh === wh) ?? -1
  if (rows) known!.set(id, at < 0 ? [...rows, row] : rows.with(at, row))
}

/** What anybody may take of a code: its rows, all in one unit, without what lies at the line for a work order. */
export async function freeRowsOf(reading: InCompany, sku: string) {
  const rows = await rowsOf(reading, sku)
  const free = []
  for (const row of rows) {
    const qty = row.wh === LINE_STORE ? await freeFor(reading, row) : row.qty
    free.push({ ...row, qty: await inUnitOfRow(reading, qty, row, rows[0]), unit: rows[0]!.unit })
  }
  return free
}

/** The warehouse `first`, unless it lacks some of the quantity and another one holds it all. */
export function storeFor(rows: readonly StockRow[], qty: number, first: string) {
  const whole = rows.filter((row) => row.wh !== LINE_STORE && row.qty >= qty)
  return whole.some(({ wh }) => wh === first) ? first : (whole[0]?.wh ?? first)
}

/** Lines that take the quantity from the warehouse `first`, then from the others, as far as these rows hold it. */
export function takenFrom(rows: readonly StockRow[], qty: number, first: string) {
  const inTurn = rows.toSorted((a, b) => Number(b.wh === first) - Number(a.wh === first))
  return partsOf(inTurn, qty).map(({ sku, wh, unit, qty }) => ({ sku, wh, unit, qty: -qty }))
}

/** The company's rows, oldest first. */
export const stockRows = reckonedFrom(['stock'], async ({ sql, session }): Promise<readonly StockRow[]> => {
  const rows = await sql<Columns>`select * from stock where company = ${session.company} order by place`
  return rows.map(rowOf)
})

/** What lies at the production line, oldest first. */
export async function lineStock({ sql, session }: InCompany) {
  const rows = await sql<Columns>`
    select * from stock where company = ${session.company} and wh = ${LINE_STORE} order by place`
  return rows.map(rowOf)
}

/** The rows of the codes that may be below their safety line: one of their rows is, or some goods lie at the line for a work order. */
export async function stockNearItsLine({ sql, session: { company } }: InCompany) {
  const rows = await sql<Columns>`
    select * from stock where company = ${company} and sku in (
        select sku from stock where company = ${company} and qty < min
        union select sku from stock_shares where company = ${company})
    order by place`
  return rows.map(rowOf)
}

/** The oldest row of each code that has this name now. */
export async function codesNamed(reading: InCompany, name: string) {
  const rows = await stockNamed(reading, { name })
  return [...groupBy(rows, ({ sku }) => sku).values()].map(([first]) => first!)
}

/**
 * What somebody typed for a code: the code itself, or the name of the goods that have it, with or without the 成品 of what
 * production has made. Unknown goods keep the text.
 */
export async function codeMeant(reading: InCompany, typed: string) {
  const text = typed.trim()
  if (await stockRowOf(reading, text)) return text
  const named = async (name: string) => theOneNamed(await codesNamed(reading, name), name, '种物料')
  return ((await named(text)) ?? (await named(`成品·${text}`)))?.sku ?? text
}

/** The rows that have this name or this code, oldest first. */
export async function stockNamed(
  { sql, session }: InCompany,
  { name, sku = '' }: { name: string; sku?: string },
) {
  const rows = await sql<Columns>`
    select * from stock where company = ${session.company} and (name = ${name} or sku = ${sku}) order by place`
  return rows.map(rowOf)
}

export function rowOf({ sku, name, cat, unit, qty, min, wh, loc, upd }: Columns): StockRow {
  return { sku, name, cat, unit, qty, min, wh, loc, upd }
}
