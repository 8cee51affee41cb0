/**
 * What the goods in stock have cost, as the books hold it: their moving average. The master's price is only the one at
 * which they are offered and estimated. What lies at the line for a work order has left the stock for that order.
 */
import { round } from '../../api/money'
import { newId } from '../base/ids'
import type { InCompany } from '../base/lists'
import { dayOf, type Entry } from '../base/twins'
import { onVoucherGone } from '../finance/ledger/vouchers'

export const valueTables = [
  `create table stock_values (
    company bigint not null, sku text not null, qty double precision not null, cents bigint not null,
    unpriced double precision not null, primary key (company, sku))`,
  `create table stock_unbooked (
    company bigint not null, month text not null, cause text not null, cents bigint not null,
    primary key (company, month, cause))`,
  `create table stock_settled (
    company bigint not null, settlement bigint not null, month text not null, cause text not null,
    cents bigint not null, primary key (company, settlement, month, cause))`,
  // What one had cost when the last of them left, in cents. Goods that come back are worth that.
  `alter table stock_values add column last double precision not null default 0`,
  // What the goods under way in production had cost when they left the stock, by the sales order that bears them.
  `create table stock_at_work (
    company bigint not null, order_no text not null, sku text not null, cents bigint not null,
    primary key (company, order_no, sku));
  create table stock_corrections (
    company bigint not null, voucher bigint not null, in_stock bigint not null, gone bigint not null,
    primary key (company, voucher))`,
]

export interface Value {
  qty: number
  cents: number
  /** How much of it came in when nobody knew a price. It takes the first one that is known. */
  unpriced: number
  /** What one of them has cost, in cents, also after the last has left. */
  last: number
}

interface Moved {
  /** Comes in when positive, in the unit of the code's oldest row. */
  qty: number
  /** In cents; 0 for what the company has made, and below that where it is taken back. */
  paid?: number
  /** What the master says of one, in cents. It is asked only where no goods in stock tell. */
  price: () => Promise<number>
}

export async function valueOf({ sql, session }: InCompany, sku: string) {
  const [held] = await sql<Value>`
    select qty, cents, unpriced, last from stock_values where company = ${session.company} and sku = ${sku}`
  return held
}

/** Changes what the goods in stock have cost, which is never less than nothing. Answers what they could take of it. */
export async function correctValue(change: InCompany, sku: string, cents: number) {
  const worth = (await valueOf(change, sku))?.cents ?? 0
  const part = worth && Math.max(cents, -worth)
  await change.sql`update stock_values set cents = cents + ${part}
    where company = ${change.session.company} and sku = ${sku}`
  return part
}

/** The price at which the last of them had left was mistyped: it is `times` that. */
export const correctLast = ({ sql, session }: InCompany, sku: string, was: number, times: number) =>
  sql`update stock_values set last = last * ${times}
    where company = ${session.company} and sku = ${sku} and abs(last - ${was}) < 0.01`

/** Answers what the stock gained, in cents. What leaves takes its share of the value, and the last piece the rest. */
export async function revalue(change: InCompany, sku: string, moved: Moved) {
  const { sql, session } = change
  const held = await valueOf(change, sku)
  const { qty, paid } = moved
  const before = held ?? { qty: 0, cents: 0, unpriced: 0, last: 0 }
  const isKnown = !before.unpriced && (qty < 0 || paid !== undefined || before.cents > 0 || before.last > 0)
  const price = isKnown ? 0 : await moved.price()
  const each = paid && qty > 0 ? paid / qty : price
  if (before.unpriced && each) {
    before.cents += Math.round(before.unpriced * each)
    before.unpriced = 0
  }
  const after = valueAfter(before, qty, paid, price)
  await sql`insert into stock_values (company, sku, qty, cents, unpriced, last)
    values (${session.company}, ${sku}, ${after.qty}, ${after.cents}, ${after.unpriced}, ${after.last})
    on conflict (company, sku) do update
      set qty = excluded.qty, cents = excluded.cents, unpriced = excluded.unpriced, last = excluded.last`
  return after.cents - before.cents
}

/** Somebody has entered a material's first price: what came in before it is worth that now, as the opening balances say. */
export async function valueUnpriced(change: InCompany, sku: string, price: () => Promise<number>) {
  if ((await valueOf(change, sku))?.unpriced) await revalue(change, sku, { qty: 0, price })
}

/** Why the stock's value changed without a voucher. */
export type Unbooked = 'sale' | 'repair' | 'count' | 'scrap' | 'sentBack' | 'tax' | 'hand'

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
onVoucherGone(async ({ sql, session: { company } }, settlement) => {
  await sql`insert into stock_unbooked (company, month, cause, cents)
    select company, month, cause, cents from stock_settled where company = ${company} and settlement = ${settlement}
    on conflict (company, month, cause) do update set cents = stock_unbooked.cents + excluded.cents`
  await sql`delete from stock_settled where company = ${company} and settlement = ${settlement}`
})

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

function valueAfter(
  { qty, cents, unpriced, last }: Value,
  moved: number,
  paid: number | undefined,
  price: number,
): Value {
  const now = round(qty + moved, 6)
  if (moved > 0) {
    const gained = paid ?? moved * (cents ? cents / qty : last || price)
    const isPriced = paid !== undefined || gained > 0
    const worth = { cents: cents + Math.round(gained), last }
    return { qty: now, ...worth, unpriced: isPriced ? unpriced : unpriced + moved }
  }
  // A shelf that is empty forgets nothing: what comes back has cost what it did. What is taken back was never there.
  if (now <= 0)
    return { qty: 0, cents: 0, unpriced: 0, last: cents && paid === undefined ? cents / qty : last }
  const left = now / qty
  // What is taken back leaves at what it had cost, whatever the others did.
  const rest = paid === undefined ? cents - Math.round(cents * (1 - left)) : Math.max(0, cents + paid)
  return { qty: now, cents: rest, unpriced: unpriced * left, last }
}
