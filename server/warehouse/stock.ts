/** The one stock and the log of its documents. Every subsystem that moves goods does it by `bookStock`. */
import { DEMO_COMPANY } from '../../api/demo'
import { groupBy } from '../../api/groups'
import { round } from '../../api/money'
import { timeText } from '../../api/times'
import type { StockDocument, StockRow } from '../../api/warehouse/stock'
import { LINE_STORE, UNPLACED } from '../../api/warehouse/rules'
import { inUnit } from '../../api/warehouse/units'
import type { Caller } from '../base/caller'
import { refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import { type InCompany, mirrored, nextVersion } from '../base/lists'
import { nextCount } from '../base/numbers'
import { WAREHOUSES } from './warehouses'
import { weightOf } from './weights'

export const stockTables = [
  `create table stock (
    company bigint not null, sku text not null, wh text not null, name text not null, cat text not null,
    unit text not null, qty double precision not null check (qty >= 0), min double precision not null,
    loc text not null, upd text not null, demo bigint not null, place bigint not null, version bigint not null,
    primary key (company, sku, wh));
  create index stock_by_version on stock (company, version);
  create index stock_that_is_low on stock (company, place) where qty < min;
  create table stock_docs (
    company bigint not null, id bigint not null, no text not null, kind text not null, mat text not null,
    sku text not null, qty double precision not null check (qty >= 0), unit text not null, loc text not null,
    wh text not null, handler text not null, user_id bigint not null, rel text not null, at text not null,
    st text not null, demo bigint not null, primary key (company, id));
  create index stock_docs_by_time on stock_docs (company, at, kind, sku, qty);
  create index stock_docs_by_sku on stock_docs (company, sku, id)`,
  `alter table stock_docs add column vid text not null default '';
  create index stock_docs_by_supplier on stock_docs (company, vid, id) where vid <> ''`,
  // What concerns a warehouse is counted by this index alone.
  `drop index stock_docs_by_sku;
  create index stock_docs_by_sku on stock_docs (company, sku, id, loc)`,
]

type Columns = Omit<StockRow, 'demo'> & { demo: number; place: number; version: number }

// Production, purchasing and sales all draw from the stock, so every member reads it. It holds no prices.
mirrored('stock', {
  read: 'member',
  async changes({ sql, session }, since, most) {
    const rows = await sql<Columns>`
      select * from stock where company = ${session.company} and version > ${since} order by version limit ${most}`
    return rows.map((row) => ({
      place: row.place,
      version: row.version,
      data: JSON.stringify({ ...rowOf(row), rev: row.version }),
    }))
  },
})

/** One change of one row. */
export interface StockLine {
  sku: string
  wh: string
  /** Comes in when positive, goes out when negative; 0 only makes or relocates the row. */
  qty: number
  /**
   * The unit in which the quantity was ordered, used or typed; the stock's own where nobody could name another. One
   * that can't be told in the stock's unit refuses the action.
   */
  unit?: string
  /** Puts the whole row at this location. Leave it out where nobody has named one: the row then stays where it lies. */
  loc?: string
  /** For a warehouse that has no row of the code yet. What is missing here is taken from the code's first row. */
  fresh?: Partial<Pick<StockRow, 'name' | 'unit' | 'cat' | 'min' | 'demo'>>
  /** When less is there than should go out: the words of the refusal, or 'takeAll' for what has been used up already. */
  short?: 'takeAll' | ((held: number) => string)
}

export interface Booked {
  /** The row as it stands after the line; none when 'takeAll' found no row. */
  row: StockRow | undefined
  /** What really came in or went out, with its sign, in the row's unit. */
  moved: number
}

/** A document for the log. Without a number it gets the next "W-" one, and without a handler the caller's name. */
export type NewDocument = Omit<StockDocument, 'id' | 'no' | 'wh' | 'by' | 'at' | 'demo'> &
  Partial<Pick<StockDocument, 'no' | 'wh' | 'by' | 'at'>> & {
    /** The supplier that delivered the goods. */
    vid?: string
  }

export interface Booker extends InCompany {
  session: Pick<Caller, 'company' | 'user' | 'name'>
}

/**
 * Books the lines one after the other, and logs their documents. A line that can't be served refuses the whole action,
 * so two lines on one row never take more than it holds together. Answers what became of each line.
 */
export async function bookStock(
  change: Booker,
  lines: readonly StockLine[],
  ...documents: NewDocument[]
): Promise<Booked[]> {
  const booked = []
  for (const line of lines) booked.push(await bookLine(change, line))
  const rows = new Map(booked.flatMap(({ row }) => (row ? [[row.sku, row] as const] : [])))
  for (const document of documents) await logDocument(change, document, rows.get(document.sku))
  return booked
}

async function bookLine(change: InCompany, line: StockLine): Promise<Booked> {
  const { sku, wh, short } = line
  if (!Number.isFinite(line.qty)) refuse('请输入有效数量')
  const before = await stockAt(change, sku, wh)
  const known = before ?? { ...(await stockRowOf(change, sku)), ...line.fresh, sku }
  const qty = await inStockUnit(change, line, known)
  const held = before?.qty ?? 0
  const left = round(held + qty, 6)
  if (left < 0 && short !== 'takeAll') {
    const { name = sku, unit = '' } = known
    refuse(short?.(held) ?? `库存不足：${name} 仅 ${held} ${unit}`)
  }
  if (!before && qty < 0) return { row: undefined, moved: 0 }

  const row = { ...(before ?? (await freshRow(change, line))), qty: Math.max(left, 0), upd: timeText() }
  row.loc = line.loc ?? row.loc
  const version = await nextVersion(change, 'stock')
  await change.sql`insert into stock (company, sku, wh, name, cat, unit, qty, min, loc, upd, demo, place, version)
    values (${change.session.company}, ${sku}, ${wh}, ${row.name}, ${row.cat}, ${row.unit}, ${row.qty}, ${row.min},
      ${row.loc}, ${row.upd}, ${Boolean(row.demo)}, ${version}, ${version})
    on conflict (company, sku, wh) do update set
      qty = excluded.qty, loc = excluded.loc, upd = excluded.upd, version = excluded.version`
  return { row, moved: round(row.qty - held, 6) }
}

/** The quantity in the unit in which the material is kept there. Refuses one that can't be told in it. */
export async function inStockUnit(
  change: InCompany,
  line: Pick<StockLine, 'qty' | 'unit'>,
  row: Partial<StockRow>,
) {
  const told = await toldInStock(change, line, row)
  return told ?? refuse(`「${row.name}」的库存按「${row.unit}」计量，无法按「${line.unit}」登记`)
}

/** As `inStockUnit`, but answers nothing where that refuses. */
export async function toldInStock(
  reading: InCompany,
  { qty, unit }: Pick<StockLine, 'qty' | 'unit'>,
  { sku = '', unit: own }: Partial<StockRow>,
) {
  if (!unit || !own) return qty
  return inUnit(qty, unit, own) ?? inUnit(qty, unit, own, await weightOf(reading, sku))
}

async function freshRow(change: InCompany, { sku, wh, unit: given, fresh }: StockLine): Promise<StockRow> {
  if (!(await WAREHOUSES.get(change, wh))) refuse('仓库不存在')
  const known = await stockRowOf(change, sku)
  const { unit = given ?? '', cat = '—', min = 0, demo } = { ...known, ...fresh }
  return {
    sku,
    wh,
    // The papers that bring the goods may still call them by an older name.
    name: known?.name ?? fresh?.name ?? refuse('没有这种物料'),
    unit,
    cat,
    min,
    demo,
    qty: 0,
    loc: UNPLACED,
    upd: '',
  }
}

/**
 * A safety line for goods that come into a warehouse for the first time, in the demonstration alone. A real company's
 * lines are those of its material master: nobody could change one that was made up.
 */
export const madeUpLine = ({ session }: InCompany, min: number) =>
  session.company === DEMO_COMPANY ? { min } : undefined

/**
 * Gives a code's rows the master's new name and safety line. A row with a line of its own keeps that, and what was only
 * taken to the line has none.
 */
export async function followMaster(change: InCompany, sku: string, before: Described, now: Described) {
  if (now.name === before.name && now.min === before.min) return
  const { sql, session } = change
  const rows = await sql<Columns>`select * from stock where company = ${session.company} and sku = ${sku}`
  for (const row of rows) {
    const hasNone = row.wh === LINE_STORE && !row.min
    const min = row.min === before.min && !hasNone ? now.min : row.min
    // A typed name is never put into an industry's words.
    const isDemo = Boolean(row.demo) && now.name === before.name
    await sql`update stock set name = ${now.name}, min = ${min}, demo = ${isDemo},
        version = ${await nextVersion(change, 'stock')}
      where company = ${session.company} and sku = ${sku} and wh = ${row.wh}`
  }
}

type Described = Pick<StockRow, 'name' | 'min'>

/** The log tells quantities in the unit of the stock, so that a month's can be summed. */
async function logDocument(change: Booker, document: NewDocument, row: StockRow | undefined) {
  const { sql, session } = change
  const { kind, mat, sku, loc, wh = '', by, rel, vid = '', at = timeText(), st } = document
  const told = row && (await toldInStock(change, document, row))
  const { qty, unit } = told === undefined ? document : { qty: told, unit: row!.unit || document.unit }
  const no = document.no ?? (await documentNumber(change))
  await sql`insert into stock_docs (company, id, no, kind, mat, sku, qty, unit, loc, wh, handler, user_id, rel, vid, at, st, demo)
    values (${session.company}, ${newId()}, ${no}, ${kind}, ${mat}, ${sku}, ${qty}, ${unit}, ${loc}, ${wh},
      ${by || session.name}, ${session.user}, ${rel}, ${vid}, ${at}, ${st}, ${Boolean(row?.demo)})`
}

/** The next number with that prefix: "W-1000", "PR-1100". */
export async function documentNumber(change: InCompany, prefix = 'W', first = 1000) {
  return `${prefix}-${await nextCount(change, `stock ${prefix}`, first)}`
}

/** The row of a code in a warehouse. */
export async function stockAt({ sql, session }: InCompany, sku: string, wh: string) {
  const [row] =
    await sql<Columns>`select * from stock where company = ${session.company} and sku = ${sku} and wh = ${wh}`
  return row && rowOf(row)
}

/** The oldest row of a code, whatever its warehouse. */
export async function stockRowOf({ sql, session }: InCompany, sku: string) {
  const [row] =
    await sql<Columns>`select * from stock where company = ${session.company} and sku = ${sku} order by place limit 1`
  return row && rowOf(row)
}

/** The company's rows, or one warehouse's, oldest first. */
export async function stockRows({ sql, session }: InCompany, wh = '') {
  const rows = await sql<Columns>`
    select * from stock where company = ${session.company} and (wh = ${wh} or ${wh} = '') order by place`
  return rows.map(rowOf)
}

/** The oldest row of each code that has this name now. */
export async function codesNamed(reading: InCompany, name: string) {
  const rows = await stockNamed(reading, { name })
  return [...groupBy(rows, ({ sku }) => sku).values()].map(([first]) => first!)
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

function rowOf({ sku, name, cat, unit, qty, min, wh, loc, upd, demo }: Columns): StockRow {
  return { sku, name, cat, unit, qty, min, wh, loc, upd, demo: demo === 1 || undefined }
}
