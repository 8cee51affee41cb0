/**
 * What the goods in stock have cost, as the books hold it: their moving average. The master's price is only the one at
 * which they are offered and estimated. What lies at the line for a work order has left the stock for that order.
 */
import { OVERHEAD, PAYABLE, SOLD_COST, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { round } from '../../../api/money'
import type { Hears } from '../../base/hears'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { dayOf, type Entry } from '../../base/same-event'

export interface Value {
  qty: number
  /** Below 0 once goods went back for more than they had cost here: the next ones, or the credit note, make up for that. */
  cents: number
  /** What one of them had cost when the last of them left, in cents. */
  last: number
}

/** What the work on them has cost stands beside, in cents. Wages are booked by the month, so no account of the stock holds it. */
export interface Held extends Value {
  work: number
}

/** By which price goods came in or left: that of the others in the stock, their own, or the one of the material's master. */
export type Priced = '' | 'own' | 'master'

interface Moved {
  /** Comes in when positive, in the unit of the code's oldest row. */
  qty: number
  /** In cents; below 0 where it is taken back. */
  paid?: number
  /** The work on them, likewise. */
  work?: number
  /** What the goods were worth when they moved, where that was before others. */
  before?: Value
  /** What the master says of one, in cents. It is asked only where no goods in stock tell. */
  price: () => Promise<number>
}

export async function valueOf({ sql, session }: InCompany, sku: string): Promise<Held> {
  const [held] = await sql<Held>`
    select qty, cents, last, work from stock_values where company = ${session.company} and sku = ${sku}`
  return held ?? { qty: 0, cents: 0, last: 0, work: 0 }
}

export const storeValue = ({ sql, session }: InCompany, sku: string, { qty, cents, last, work }: Held) => sql`
  insert into stock_values (company, sku, qty, cents, last, work)
  values (${session.company}, ${sku}, ${qty}, ${cents}, ${last}, ${work})
  on conflict (company, sku) do update
    set qty = excluded.qty, cents = excluded.cents, last = excluded.last, work = excluded.work`

/** Answers what the stock gained, in cents, also of work, and by which price. */
export async function revalue(
  change: InCompany,
  sku: string,
  { qty, paid, work: own, price, ...moved }: Moved,
) {
  const present = await valueOf(change, sku)
  const { before = present } = moved
  const priced: Priced = paid !== undefined ? 'own' : qty < 0 || isKnown(before) ? '' : 'master'
  const after = valueAfter(before, qty, priced === 'master' ? qty * (await price()) : paid)
  const gained = after.cents - before.cents
  const worked = own ?? (present.qty > 0 ? Math.round((Math.max(0, present.work) / present.qty) * qty) : 0)
  await storeValue(change, sku, {
    ...after,
    qty: round(present.qty + qty, 6),
    cents: present.cents + gained,
    work: present.work + worked,
  })
  return { gained, worked, priced }
}

/** Whether others tell what goods cost that come without a price. */
export const isKnown = ({ cents, last }: Value) => cents > 0 || last > 0

/** What leaves takes its share of the value, unless it has a price of its own, and the last piece takes the rest. */
export function valueAfter({ qty, cents, last }: Value, moved: number, paid?: number): Value {
  const now = round(qty + moved, 6)
  const isLast = moved < 0 && now <= 0
  const worth = Math.max(0, cents)
  const each = qty > 0 && worth ? worth / qty : last
  // What comes back where more had left than there was makes up for that first.
  const adds = Math.min(moved, Math.max(0, now))
  const share = isLast ? -worth : Math.max(adds * each, -worth)
  const gained = isLast ? paid || share : (paid ?? share)
  // A shelf that is empty forgets nothing: what comes back has cost what it did.
  return {
    qty: now,
    cents: cents + Math.sign(gained) * Math.round(Math.abs(gained)),
    last: isLast && paid === undefined ? each : last,
  }
}

/** What one had cost when goods last left before that paper. */
export async function lastPriceBefore({ sql, session: { company } }: InCompany, sku: string, id: number) {
  const [left] = await sql<{ price: number }>`select -100 * cost / moved as price from stock_docs
    where company = ${company} and sku = ${sku} and id < ${id} and moved < 0 and cost > 0 and priced = ''
    order by id desc limit 1`
  return left?.price ?? 0
}

/** Why the stock's value changed without a voucher, and the account that bears it; none where the accountant chooses it. */
export const BEARERS = {
  sale: { what: '库存直接销售', code: SOLD_COST },
  repair: { what: '设备维修领用', code: OVERHEAD },
  count: { what: '盘点盈亏', code: '6602' },
  scrap: { what: '报废', code: '6602' },
  sentBack: { what: '退回供应商', code: PAYABLE },
  hand: { what: '手工出入库', code: undefined },
  /** Only months before January 2027 have it. */
  tax: { what: '已用货物的进项税额', code: SOLD_COST },
} satisfies Record<string, { what: string; code: SubjectCode | undefined }>
export type Unbooked = keyof typeof BEARERS

export const isUnbooked = (reason: string): reason is Unbooked => reason in BEARERS

export const noteUnbooked = (
  change: InCompany & { entry?: Entry },
  cause: Unbooked,
  cents: number,
  month = dayOf(change).slice(0, 7),
) => change.sql`
  insert into stock_unbooked (company, month, cause, cents) values (${change.session.company}, ${month}, ${cause}, ${cents})
  on conflict (company, month, cause) do update set cents = stock_unbooked.cents + excluded.cents`

/** What is noted since that month, the oldest first. */
export const unbookedSince = ({ sql, session }: InCompany, month: string) =>
  sql<{ month: string; cause: Unbooked; cents: number }>`select month, cause, cents from stock_unbooked
    where company = ${session.company} and month >= ${month} order by month, cause`

/** Whether somebody has booked what is noted of that month, or of a later one. */
export async function isSettled({ sql, session }: InCompany, month: string) {
  const [settled] = await sql`
    select 1 as one from stock_settled where company = ${session.company} and month >= ${month} limit 1`
  return settled !== undefined
}

/**
 * Somebody has booked all that is noted. Each part names the voucher that holds it. A row without a cause stays for good: what
 * was written by hand before it is settled, too.
 */
export async function settleUnbooked(
  { sql, session }: InCompany,
  parts: readonly { settlement: number; month: string; cause: Unbooked; cents: number }[],
) {
  await sql`delete from stock_unbooked where company = ${session.company}`
  for (const { settlement, month, cause, cents } of [
    ...parts,
    { settlement: newId(), month: '', cause: '', cents: 0 },
  ])
    await sql`insert into stock_settled (company, settlement, month, cause, cents)
      values (${session.company}, ${settlement}, ${month}, ${cause}, ${cents})`
}

/** Lets the values that a deleted voucher had settled wait for another one. */
export const reopenValues: Hears['voucherGone'] = async ({ sql, session: { company } }, settlement) => {
  await sql`insert into stock_unbooked (company, month, cause, cents)
    select company, month, cause, cents from stock_settled where company = ${company} and settlement = ${settlement}
    on conflict (company, month, cause) do update set cents = stock_unbooked.cents + excluded.cents`
  await sql`delete from stock_settled where company = ${company} and settlement = ${settlement}`
}

/** The codes of which something has ever come in. */
export async function everHeld({ sql, session }: InCompany) {
  const rows = await sql<{ sku: string }>`select sku from stock_values where company = ${session.company}`
  return new Set(rows.map(({ sku }) => sku))
}

/** What all goods in stock have cost. */
export async function stockCents({ sql, session }: InCompany) {
  const [all] = await sql<{ cents: number | null }>`
    select sum(cents) as cents from stock_values where company = ${session.company}`
  return all!.cents ?? 0
}
