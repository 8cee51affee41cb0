/**
 * What invoices have changed in the cost of goods: they may tell another price, and a tax that is deducted. Whoever holds the
 * goods by then bears the difference.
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
import { newId } from '../base/ids'
import type { InCompany } from '../base/lists'
import {
  addUninvoiced,
  costOf,
  drawnOf,
  type DrawnBy,
  expectedFrom,
  GONE,
  IN_STOCK,
  isDrawnBy,
  isGone,
  moveDrawn,
  moveUninvoiced,
  STOCK,
  type Uninvoiced,
  uninvoicedOf,
} from './uninvoiced'
import { correctValue, noteUnbooked } from './values'

/** Their invoice has come, but they haven't: what it takes off their cost waits for them. */
const AWAITED = 'awaited'
const NO_VOUCHER = -1

interface Corrected extends Uninvoiced {
  id: number
  voucher: number
  bought: number
}

interface Invoiced extends Omit<Uninvoiced, 'place'> {
  since?: number
}

type Listener = (
  change: InCompany,
  corrected: Record<'wo' | 'paper' | 'sku', string> & { cents: number },
) => Promise<void>
let listener: Listener | undefined

/** Production keeps what its work orders have cost: so much more, in cents, since the invoice of their material has come. */
export const onCorrected = (own: Listener) => void (listener = own)

async function tellWork(change: InCompany, row: Uninvoiced, cents: number) {
  const { wo, paper, material } = drawnOf(row)
  if (wo && cents) await listener?.(change, { wo, paper, sku: material, cents })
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
}

/**
 * Corrects the cost of goods. Answers how much those in stock bear, and for each order those in production and those that it has
 * sold; the rest is borne by what else is sold and used. It belongs to the voucher that `correctedBy` names afterwards.
 */
export async function correctCost(change: InCompany, correction: Correction) {
  const { cents, bought, vids, invoiced } = correction
  const rows = await expectedFrom(change, vids)
  const held = costOf(rows)
  const taken = invoiced && held ? Math.min(1, bought / held) : 0
  const credited = cents > 0 ? await creditAwaited(change, cents, vids) : 0
  const borne = new Map([[STOCK, credited]])
  const sold = new Map<string, number>()
  let [left, rest] = [cents - credited, Math.max(held, bought)]
  for (const row of rows) {
    let part = Math.round((left * row.cents) / rest)
    left -= part
    rest -= row.cents
    if (row.place === STOCK) part = await correctValue(change, row.sku, part)
    // What came back of an order counts as sold by it until the month's voucher takes its whole cost off.
    const { soldBy } = drawnOf(row)
    if (soldBy) sold.set(soldBy, (sold.get(soldBy) ?? 0) + part)
    if (!isGone(row)) borne.set(row.place, (borne.get(row.place) ?? 0) + part)
    const settled = row.cents * taken
    await addUninvoiced(change, { ...row, cents: -settled })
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
  const all = await sql<Uninvoiced & { bought: number }>`
    select vid, sku, sum(bought) as bought, sum(cents) as cents from stock_corrected
    where company = ${session.company} and place = ${AWAITED} group by vid, sku having sum(cents) < 0`
  let left = cents
  for (const { vid, sku, ...row } of all.filter((each) => !vids || vids.includes(each.vid))) {
    const part = Math.min(left, -row.cents)
    const bought = (row.bought * part) / row.cents
    await noteCorrected(change, { vid, sku, place: AWAITED, bought, cents: part })
    await addUninvoiced(change, { vid, sku, place: STOCK, cents: -bought })
    left -= part
  }
  return cents - left
}

/** An invoice has come that changes nothing: its tax can't be deducted. */
export async function noteInvoiced(change: InCompany, vid: string, bought: number) {
  await correctCost(change, { cents: 0, bought, vids: [vid], invoiced: true })
  await correctedBy(change, NO_VOUCHER)
}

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
  const rows = await sql<Uninvoiced & { bought: number }>`delete from stock_corrected
    where company = ${session.company} and voucher = ${voucher} returning vid, sku, place, drawn, bought, cents`
  let rest = 0
  const returned: { order?: string; cents: number }[] = []
  for (const { bought, ...row } of rows) {
    const { cents } = row
    if (!row.sku && row.place !== GONE) returned.push({ order: isGone(row) ? undefined : row.place, cents })
    await tellWork(change, row, -cents)
    if (row.place === STOCK) rest += cents + (await correctValue(change, row.sku, -cents))
    if (row.place === GONE) rest += cents
    if (bought)
      await addUninvoiced(change, { ...row, place: row.place === AWAITED ? STOCK : row.place, cents: bought })
  }
  if (rest) await noteUnbooked(change, 'tax', rest, month)
  // The voucher's own row, which names no goods, has the sum of what was used.
  const counted = rows.filter((row) => isGone(row) === !row.sku)
  return { cents: costOf(counted), returned }
}

/** Goods of this cost have come in; below 0 they never did. */
export async function noteBought(change: InCompany, vid: string, sku: string, cents: number) {
  await addUninvoiced(change, { vid, sku, place: STOCK, cents })
  if (cents > 0) await correctValue(change, sku, await moveCorrections(change, { vid, sku, cents }, STOCK))
}

/**
 * Goods of this cost are about to leave, as they never came or go back. What their invoice has changed in it waits for the next
 * ones, and they have their whole cost again. Answers whether any invoice has come since the document that had brought them.
 */
export async function awaitInvoiced(change: InCompany, { vid, sku, cents, since = 0 }: Invoiced) {
  const open = (await uninvoicedOf(change, sku)).filter((row) => row.vid === vid)
  const others = open.filter(({ place }) => place !== STOCK)
  const lacking = cents - (costOf(open) - costOf(others))
  const corrections = await correctedOf(change, sku)
  const inStock = corrections.filter((row) => row.place === STOCK && row.vid === vid)
  const paid = sum(inStock, ({ bought }) => bought)
  const invoiced = Math.max(0, Math.min(lacking, paid))
  // What never came isn't used or sold either.
  if (lacking > invoiced)
    await moveUninvoiced(change, others, (lacking - invoiced) / costOf(others), IN_STOCK)
  const corrected = await moveCorrections(change, { vid, sku, cents: invoiced, since }, AWAITED)
  await correctValue(change, sku, -corrected)
  return corrected !== 0 || corrections.some(({ id }) => id > since)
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

interface Returned extends DrawnBy {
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
  const isThere = (row: Uninvoiced) => isDrawnBy(row, drawn)
  const open = (await uninvoicedOf(change, sku)).filter(isThere)
  const rows = (await correctedOf(change, sku)).filter((row) => isThere(row) && row.id > since)
  const sold = costOf(open) + sum(rows, ({ bought }) => bought)
  const part = drawn.order === undefined && sold > 0 ? Math.min(1, cents / sold) : share
  await moveDrawn(change, open, part, IN_STOCK)
  let corrected = 0
  for (const row of rows) {
    const own = await moveShare(change, [row], part, STOCK)
    corrected += own
    // The voucher has booked it where they were: should it be deleted, so has this.
    if (own) await noteCorrected(change, { ...row, vid: '', sku: '', drawn: '', bought: 0, cents: -own })
  }
  return corrected
}

async function moveShare(change: InCompany, rows: readonly Corrected[], part: number, place: string) {
  const share = Math.min(1, part)
  if (share <= 0) return 0
  let moved = 0
  for (const { id, ...row } of rows) {
    const [bought, cents] = [row.bought * share, Math.round(row.cents * share)]
    await change.sql`update stock_corrected set bought = bought - ${bought}, cents = cents - ${cents}
      where company = ${change.session.company} and id = ${id}`
    await noteCorrected(change, { ...row, place, drawn: '', bought, cents })
    moved += cents
  }
  return moved
}

const correctedOf = ({ sql, session }: InCompany, sku: string) =>
  sql<Corrected>`select * from stock_corrected where company = ${session.company} and sku = ${sku}`

const noteCorrected = (
  { sql, session }: InCompany,
  row: Uninvoiced & { bought: number; voucher?: number },
) => sql`
  insert into stock_corrected (company, id, voucher, vid, sku, place, drawn, bought, cents)
  values (${session.company}, ${newId()}, ${row.voucher ?? 0}, ${row.vid}, ${row.sku}, ${row.place}, ${row.drawn ?? ''},
    ${row.bought}, ${row.cents})`

/** What the invoices of goods that are still to come have changed in their cost. */
export async function awaitedCents({ sql, session }: InCompany) {
  const [all] = await sql<{ cents: number | null }>`
    select sum(cents) as cents from stock_corrected where company = ${session.company} and place = ${AWAITED}`
  return all!.cents ?? 0
}
