/**
 * Bought goods whose invoice hasn't come: what they cost, by their supplier, and where they are by now. The invoice may tell
 * another price, and a tax that is deducted. Whoever holds the goods then bears the difference.
 *
 * Say 100 kg come for ¥1,130, and production draws 40 of them for the sales order SO-1. Their invoice has ¥130 of tax. Then 10 kg
 * come back, and in the end somebody deletes the invoice's voucher. The two tables hold, in yuan:
 *
 *                   stock_uninvoiced    stock_corrected: what they had cost, and the difference
 *                   stock     SO-1      stock         SO-1
 *     bought        1,130
 *     drawn           678      452
 *     invoiced                          678  -78      452  -52
 *     given back                        791  -91      339  -39
 *     deleted         791      339
 */
import { sum } from '../../api/money'
import { monthBefore, thisMonth } from '../../api/times'
import type { InCompany } from '../base/lists'
import { newId } from '../base/ids'
import { pruning } from '../base/jobs'
import { correctValue, noteUnbooked } from './values'

/**
 * A place is the stock, the month in which the goods were sold or used, or the sales order for which production has them: an
 * empty one where they are for none.
 */
const STOCK = 'stock'
const GONE = 'gone'
/** Their invoice has come, but they haven't: what it takes off their cost waits for them. */
const AWAITED = 'awaited'
const goneIn = (month: string) => `${GONE} ${month}`
const isGone = ({ place }: Held) => place.startsWith(GONE)

const IN_STOCK = { place: STOCK, drawn: '' }
/** Where a material lies in the stock as a product, its code and its order follow the papers, after this. */
const AS_PRODUCT = '|'

const NO_VOUCHER = -1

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

interface Held {
  vid: string
  sku: string
  place: string
  /** The work order that has drawn them and its paper, such as "GD-12 PL-1101", wherever its products are by now. */
  drawn?: string
  cents: number
}

type Listener = (
  change: InCompany,
  corrected: Record<'wo' | 'paper' | 'sku', string> & { cents: number },
) => Promise<void>
let listener: Listener | undefined

/** Production keeps what its work orders have cost: so much more, in cents, since the invoice of their material has come. */
export const onCorrected = (own: Listener) => void (listener = own)

async function tellWork(change: InCompany, { drawn = '', sku }: Held, cents: number) {
  const [papers = '', material = sku] = drawn.split(AS_PRODUCT)
  const [wo = '', paper = ''] = papers.split(' ')
  if (wo && cents) await listener?.(change, { wo, paper, sku: material, cents })
}

const totalOf = (rows: readonly Held[]) => sum(rows, ({ cents }) => cents)

const openOf = ({ sql, session }: InCompany, sku: string) =>
  sql<Held>`select * from stock_uninvoiced where company = ${session.company} and sku = ${sku}`

const add = ({ sql, session }: InCompany, { vid, sku, place, drawn = '', cents }: Held) => sql`
  insert into stock_uninvoiced (company, vid, sku, place, drawn, cents)
  values (${session.company}, ${vid}, ${sku}, ${place}, ${drawn}, ${cents})
  on conflict (company, sku, place, vid, drawn) do update set cents = stock_uninvoiced.cents + excluded.cents`

export async function noteBought(change: InCompany, vid: string, sku: string, cents: number) {
  await add(change, { vid, sku, place: STOCK, cents })
  if (cents > 0) await correctValue(change, sku, await moveCorrections(change, { vid, sku, cents }, STOCK))
}

/**
 * Goods of this cost are about to leave, as they never came or go back. What their invoice has changed in it waits for the next
 * ones, and they have their whole cost again. Answers whether any invoice has come since the document that had brought them.
 */
export async function awaitInvoiced(change: InCompany, { vid, sku, cents, since = 0 }: Invoiced) {
  const open = (await openOf(change, sku)).filter((row) => row.vid === vid)
  const others = open.filter(({ place }) => place !== STOCK)
  const lacking = cents - (totalOf(open) - totalOf(others))
  const corrections = await correctedOf(change, sku)
  const inStock = corrections.filter((row) => row.place === STOCK && row.vid === vid)
  const invoiced = Math.max(
    0,
    Math.min(
      lacking,
      sum(inStock, ({ bought }) => bought),
    ),
  )
  // What never came isn't used or sold either.
  if (lacking > invoiced)
    await move(change, others, Math.min(1, (lacking - invoiced) / totalOf(others)), IN_STOCK)
  const corrected = await moveCorrections(change, { vid, sku, cents: invoiced, since }, AWAITED)
  await correctValue(change, sku, -corrected)
  return corrected !== 0 || corrections.some(({ id }) => id > since)
}

interface Corrected extends Held {
  id: number
  voucher: number
  bought: number
}

interface Invoiced extends Omit<Held, 'place'> {
  since?: number
}

interface Drawn {
  /** The sales order for which production has drawn them; none for what was sold or used. */
  order?: string
  wo?: string
  /** Without it, all that the work order has drawn. */
  paper?: string
}

/** Where the work order of either isn't known, its sales order tells. */
function isDrawnBy(row: Held, { order, wo, paper }: Drawn) {
  if (order === undefined) return isGone(row) && !row.drawn
  const [ownWo, ownPaper] = row.drawn?.split(' ') ?? []
  if (paper) return paper === ownPaper
  return wo && ownWo ? wo === ownWo : row.place === order
}

/** What has been corrected in the cost of these goods goes with them, out of the stock or back. Answers that. */
async function moveCorrections(
  change: InCompany,
  { vid, sku, cents, since = 0 }: Invoiced,
  place: typeof STOCK | typeof AWAITED,
) {
  const from = place === STOCK ? AWAITED : STOCK
  const rows = (await correctedOf(change, sku)).filter(
    // Before the invoice comes, a payment may have changed their price.
    (row) => row.place === from && row.vid === vid && (row.bought > 0 || row.id > since),
  )
  const bought = sum(rows, (row) => row.bought)
  return moveShare(change, rows, bought > 0 ? cents / bought : 1, place)
}

const correctedOf = ({ sql, session }: InCompany, sku: string) =>
  sql<Corrected>`select * from stock_corrected where company = ${session.company} and sku = ${sku}`

async function moveShare(change: InCompany, rows: readonly Corrected[], part: number, place: string) {
  const share = Math.min(1, part)
  if (share <= 0) return 0
  let moved = 0
  for (const { id, ...row } of rows) {
    const [bought, cents] = [row.bought * share, Math.round(Number(row.cents) * share)]
    await change.sql`update stock_corrected set bought = bought - ${bought}, cents = cents - ${cents}
      where company = ${change.session.company} and id = ${id}`
    await noteCorrected(change, { ...row, place, drawn: '', bought, cents })
    moved += cents
  }
  return moved
}

interface Returned extends Drawn {
  sku: string
  /** How much comes back of what a work order has drawn: all of it without this. */
  share?: number
  /** What goods that were sold or used had cost as they left, by the document `since`. */
  cents?: number
  since?: number
}

/**
 * Goods that were used or drawn come back, invoiced and uninvoiced ones in the proportion in which they had left. Answers what
 * invoices have changed in their cost since then, in cents.
 */
export async function returnInvoiced(
  change: InCompany,
  { sku, share = 1, cents = 0, since = 0, ...drawn }: Returned,
) {
  const isThere = (row: Held) => isDrawnBy(row, drawn)
  const open = (await openOf(change, sku)).filter(isThere)
  const rows = (await correctedOf(change, sku)).filter((row) => isThere(row) && row.id > since)
  const sold = totalOf(open) + sum(rows, ({ bought }) => bought)
  const part = drawn.order === undefined && sold > 0 ? Math.min(1, cents / sold) : share
  await moveDrawn(change, open, part, () => IN_STOCK)
  let corrected = 0
  for (const row of rows) {
    const own = await moveShare(change, [row], part, STOCK)
    corrected += own
    // The voucher has booked it where they were: should it be deleted, so has this.
    if (own) await noteCorrected(change, { ...row, vid: '', sku: '', drawn: '', bought: 0, cents: -own })
  }
  return corrected
}

/** What the invoices of goods that are still to come have changed in their cost. */
export async function awaitedCents({ sql, session }: InCompany) {
  const [all] = await sql<{ cents: number | null }>`
    select sum(cents) as cents from stock_corrected where company = ${session.company} and place = ${AWAITED}`
  return Number(all?.cents ?? 0)
}

/** By supplier: what accepted goods have cost whose invoice hasn't come, wherever they are by now. */
export async function uninvoicedGoods({ sql, session }: InCompany) {
  const rows = await sql<{ vid: string; cents: number }>`select vid, sum(cents) as cents from stock_uninvoiced
    where company = ${session.company} group by vid`
  return new Map(rows.map(({ vid, cents }) => [vid, cents]))
}

/** Goods of this cost have left the stock, or came back below 0: for an order's production, or sold and used. */
export async function noteLeft(change: InCompany, sku: string, cents: number, drawn: Drawn = {}) {
  const { sql, session } = change
  const { order, wo = '', paper = '' } = drawn
  const to = cents > 0 ? { place: order ?? goneIn(thisMonth()), drawn: `${wo} ${paper}`.trimEnd() } : IN_STOCK
  const rows = (await openOf(change, sku)).filter(
    (row) => row.cents > 0 && (cents > 0 ? row.place === STOCK : isDrawnBy(row, { order, wo })),
  )
  if (!rows.length) return
  const [value] = await sql<{ cents: number }>`
    select cents from stock_values where company = ${session.company} and sku = ${sku}`
  // The invoiced ones lie among them.
  const held = cents > 0 ? cents + Number(value?.cents ?? 0) : totalOf(rows)
  const share = Math.min(1, Math.abs(cents) / held)
  for (const row of rows) await move(change, [row], share, (order === undefined && soldAgain(row)) || to)
}

/** Products that had come back are gone again, and so is their material. */
function soldAgain({ place, drawn = '' }: Held) {
  const [papers, sku, order] = drawn.split(AS_PRODUCT)
  return place === STOCK && sku && { sku, place: `${goneIn(thisMonth())} ${order}`, drawn: papers }
}

/** So much of an order has been delivered, or has gone to the order `to`. */
export async function leaveWork(change: InCompany, order: string, share: number, to?: string) {
  const rows = await change.sql<Held>`select vid, sku, place, drawn, cents from stock_uninvoiced
    where company = ${change.session.company} and place = ${order}`
  await move(change, rows, Math.min(1, share), { place: to ?? `${goneIn(thisMonth())} ${order}` })
}

/** So much of what an order has delivered had been sold by mistake: its production has that again. */
export async function returnToWork(change: InCompany, order: string, share: number) {
  await move(change, await soldFor(change, order), share, { place: order })
}

/** So much of what an order's production has made and sold lies in the stock again, as `sku`, and so does its material. */
export async function returnProducts(change: InCompany, order: string, share: number, sku: string) {
  await moveDrawn(change, await soldFor(change, order), share, (row) => {
    return { sku, place: STOCK, drawn: asProduct(row) + order }
  })
}

const asProduct = ({ drawn, sku }: Held) => [drawn, sku, ''].join(AS_PRODUCT)

/** The share is one of all that these rows had. What of it lies in the stock as products stays there. */
async function moveDrawn(
  change: InCompany,
  rows: readonly Held[],
  share: number,
  to: (row: Held) => Partial<Held>,
) {
  const products = [...new Set(rows.map(asProduct))]
  const inStock = await change.sql<Held>`select drawn, cents from stock_uninvoiced
    where company = ${change.session.company} and place = ${STOCK} and drawn <> ''`
  const kept = totalOf(inStock.filter(({ drawn }) => products.some((papers) => drawn?.startsWith(papers))))
  const part = Math.min(1, share * (1 + kept / (totalOf(rows) || 1)))
  for (const row of rows) await move(change, [row], part, to(row))
}

const soldFor = ({ sql, session }: InCompany, order: string) =>
  sql<Held>`select vid, sku, place, drawn, cents from stock_uninvoiced
    where company = ${session.company} and place like ${`${goneIn('%')} ${order}`}`

async function move(change: InCompany, rows: readonly Held[], share: number, to: Partial<Held>) {
  for (const row of rows) {
    const cents = row.cents * share
    await add(change, { ...row, cents: -cents })
    await add(change, { ...row, ...to, cents })
  }
}

export interface Correction {
  /** In cents; below 0 the goods turned out to be cheaper. */
  cents: number
  /** What was paid for the goods that it concerns. */
  bought: number
  /** Those who may have delivered them; anybody without it. */
  vids?: readonly string[]
  /** Their invoice has come, so no other one concerns them. */
  invoiced?: boolean
  /** Their price was another one, which their invoice will tell. */
  priced?: boolean
}

/**
 * Corrects the cost of goods. Answers how much those in stock bear, and for each order those in production and those that it has
 * sold; the rest is borne by what else is sold and used. It belongs to the voucher that `correctedBy` names afterwards.
 */
export async function correctCost(change: InCompany, correction: Correction) {
  const { cents, bought, vids, invoiced, priced } = correction
  const { sql, session } = change
  const all = await sql<Held>`select vid, sku, place, drawn, cents from stock_uninvoiced
    where company = ${session.company} and cents >= 0.5 and (place not like ${goneIn('%')} or place >= ${firstExpected()})
    order by sku, place, vid`
  const rows = vids ? all.filter(({ vid }) => vids.includes(vid)) : all
  const held = totalOf(rows)
  const taken = invoiced && held ? Math.min(1, bought / held) : 0
  const credited = cents > 0 && !priced ? await creditAwaited(change, cents, vids) : 0
  const borne = new Map([[STOCK, credited]])
  const sold = new Map<string, number>()
  let [left, rest] = [cents - credited, Math.max(held, bought)]
  for (const row of rows) {
    let part = Math.round((left * row.cents) / rest)
    left -= part
    rest -= row.cents
    if (row.place === STOCK) part = await correctValue(change, row.sku, part)
    // What came back of an order counts as sold by it until the month's voucher takes its whole cost off.
    const order = isGone(row) ? row.place.split(' ')[2] : row.drawn?.split(AS_PRODUCT)[2]
    if (order) sold.set(order, (sold.get(order) ?? 0) + part)
    if (!isGone(row)) borne.set(row.place, (borne.get(row.place) ?? 0) + part)
    const settled = row.cents * taken - (priced ? part : 0)
    await add(change, { ...row, cents: -settled })
    await noteCorrected(change, { ...row, bought: settled, cents: part })
    await tellWork(change, row, part)
  }
  const stock = borne.get(STOCK)!
  borne.delete(STOCK)
  return { stock, orders: borne, sold }
}

/** Of the tax that comes back, this is for goods that never came: nothing waits for them any more. */
async function creditAwaited(change: InCompany, cents: number, vids?: readonly string[]) {
  const { sql, session } = change
  const all = await sql<Held & { bought: number }>`
    select vid, sku, sum(bought) as bought, sum(cents) as cents from stock_corrected
    where company = ${session.company} and place = ${AWAITED} group by vid, sku having sum(cents) < 0`
  let left = cents
  for (const { vid, sku, ...row } of all.filter((each) => !vids || vids.includes(each.vid))) {
    const part = Math.min(left, -Number(row.cents))
    const bought = (row.bought * part) / Number(row.cents)
    await noteCorrected(change, { vid, sku, place: AWAITED, bought, cents: part })
    await add(change, { vid, sku, place: STOCK, cents: -bought })
    left -= part
  }
  return cents - left
}

/** An invoice has come that changes nothing: its tax can't be deducted. */
export async function noteInvoiced(change: InCompany, vid: string, bought: number) {
  await correctCost(change, { cents: 0, bought, vids: [vid], invoiced: true })
  await correctedBy(change, NO_VOUCHER)
}

const noteCorrected = ({ sql, session }: InCompany, row: Held & { bought: number; voucher?: number }) => sql`
  insert into stock_corrected (company, id, voucher, vid, sku, place, drawn, bought, cents)
  values (${session.company}, ${newId()}, ${row.voucher ?? 0}, ${row.vid}, ${row.sku}, ${row.place}, ${row.drawn ?? ''},
    ${row.bought}, ${row.cents})`

/**
 * Notes which voucher books the corrections that were just made. `gone` is the part of goods that have left the company: it
 * waits for the month's voucher of the cost of sales.
 */
export async function correctedBy(change: InCompany, voucher: number, month = '', gone = 0) {
  const { sql, session } = change
  if (gone) {
    await noteUnbooked(change, 'tax', -gone, month)
    await noteCorrected(change, { vid: '', sku: '', place: GONE, bought: 0, cents: gone })
  }
  await sql`update stock_corrected set voucher = ${voucher} where company = ${session.company} and voucher = 0`
}

/**
 * Gives the goods back the cost that they had before that voucher, which is out of the books. Goods that have left the stock
 * since then bear their part in the month's cost of sales. Answers the cents that the voucher had corrected, and those of goods
 * that have come back into the stock since then, by the order that had them; none where they had been sold or used.
 */
export async function undoCorrection(change: InCompany, voucher: number, month?: string) {
  const { sql, session } = change
  const rows = await sql<Held & { bought: number }>`delete from stock_corrected
    where company = ${session.company} and voucher = ${voucher} returning vid, sku, place, drawn, bought, cents`
  let rest = 0
  const returned: { order?: string; cents: number }[] = []
  for (const { bought, ...row } of rows) {
    const cents = Number(row.cents)
    if (isReturned(row)) returned.push({ order: isGone(row) ? undefined : row.place, cents })
    await tellWork(change, row, -cents)
    if (row.place === STOCK) rest += cents + (await correctValue(change, row.sku, -cents))
    if (row.place === GONE) rest += cents
    if (bought) await add(change, { ...row, place: row.place === AWAITED ? STOCK : row.place, cents: bought })
  }
  if (rest) await noteUnbooked(change, 'tax', rest, month)
  // The voucher's own row, which names no goods, has the sum of what was used.
  const counted = rows.filter((row) => isGone(row) === !row.sku)
  return { cents: totalOf(counted), returned }
}

const isReturned = ({ sku, place }: Held) => !sku && place !== GONE
