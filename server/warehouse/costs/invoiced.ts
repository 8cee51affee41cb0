/**
 * Which purchases have got their invoice, and what that has changed in their cost: it may tell another price, and a tax that is
 * deducted. Who has used the goods by then is found by `reprice`.
 */
import { TAX_RATES } from '../../../api/finance/ledger/invoices'
import { common, sharedBy, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import type { More } from './repriced'
import type { Paper } from './document-costs'

export const invoicedTables = [
  ...madeIn(
    4,
    `create table stock_corrected (
      company bigint not null, id bigint not null, voucher bigint not null, vid text not null, sku text not null,
      place text not null, bought double precision not null, cents bigint not null, drawn text not null default '',
      primary key (company, id));
    create index stock_corrected_by_voucher on stock_corrected (company, voucher)`,
    `create index stock_corrected_by_goods on stock_corrected (company, place, sku, vid)`,
    `create table stock_uninvoiced (
      company bigint not null, vid text not null, sku text not null, place text not null,
      drawn text not null default '', cents double precision not null, primary key (company, sku, place, vid, drawn));
    create index stock_uninvoiced_by_supplier on stock_uninvoiced (company, vid);
    create index stock_uninvoiced_by_place on stock_uninvoiced (company, place)`,
  ),
  // What papers have moved of the stock's value, by which price, and who bears that. `owed` is what of a purchase's price has no
  // invoice yet, in cents, and `stock_invoiced` what the vouchers of the others have changed in their cost. `stock_line_uses` holds
  // what no paper tells, but a report.
  `alter table stock_docs add column owed bigint not null default 0;
  alter table stock_docs add column moved double precision not null default 0;
  alter table stock_docs add column priced text not null default '';
  alter table stock_docs add column reason text not null default '';
  alter table stock_docs add column order_no text not null default '';
  alter table stock_docs add column record text not null default '';
  create table stock_invoiced (
    company bigint not null, id bigint not null, voucher bigint not null, doc bigint not null, vid text not null,
    sku text not null, bought bigint not null, cents bigint not null, primary key (company, id));
  create index stock_invoiced_by_voucher on stock_invoiced (company, voucher);
  create index stock_invoiced_by_doc on stock_invoiced (company, doc);
  create table stock_line_uses (
    company bigint not null, id bigint not null, no text not null, sku text not null, at text not null,
    reason text not null, order_no text not null, record text not null, moved double precision not null,
    cost double precision not null, priced text not null, primary key (company, id));
  create index stock_line_uses_by_sku on stock_line_uses (company, sku, id);
  update stock_docs set
    moved = case when kind in ('入库', '盘盈') then qty when kind in ('出库', '盘亏') then -qty else 0 end,
    reason = case when vid <> '' then 'purchase' when kind in ('盘盈', '盘亏') then 'count'
      when undo like 'shipment %' or undo like 'delivery %' or undo like 'return %' then 'sale'
      when undo like 'pick %' or undo like 'request %' or undo like 'laid %' or undo like 'report %' then 'issue'
      when undo like 'assembled %' or undo like 'made %' or undo like 'finish %' then 'other' else 'hand' end,
    priced = case when vid <> '' or undo like 'return %' then 'own' else '' end
  where qty > 0 and (cost > 0 or (kind in ('入库', '盘盈') and exists (select 1 from stock_values as held
    where held.company = stock_docs.company and held.sku = stock_docs.sku and unpriced > 0)));
  update stock_docs set priced = 'master' where moved > 0 and reason in ('hand', 'count') and not exists (
    select 1 from stock_docs as earlier where earlier.company = stock_docs.company and earlier.sku = stock_docs.sku
      and earlier.id < stock_docs.id and earlier.cost > 0);
  alter table stock_values drop column unpriced;
  update stock_docs set owed = case when held - newer >= price then price else held - newer end
  from (
    select company, id, price, round(coalesce(sum(price) over (
        partition by company, vid, sku order by id desc rows between unbounded preceding and 1 preceding), 0)) as newer,
      round((select sum(cents) from stock_uninvoiced as own
        where own.company = bought.company and own.sku = bought.sku and own.vid in (bought.vid, ''))) as held
    from (select company, id, vid, sku, round(cost * 100) as price from stock_docs where vid <> '' and moved > 0) as bought
  ) as purchase
  where purchase.company = stock_docs.company and purchase.id = stock_docs.id and held > newer;
  create index stock_docs_owed on stock_docs (company, id) where owed <> 0;
  insert into stock_invoiced (company, id, voucher, doc, vid, sku, bought, cents)
    select company, id, voucher, case when place = 'awaited' then 0 else coalesce((
        select max(id) from stock_docs as paper where paper.company = old.company and paper.sku = old.sku
          and paper.vid = old.vid and moved > 0 and paper.id < old.id), 0) end, vid, sku, round(bought), cents
    from stock_corrected as old where sku <> '';
  drop table stock_uninvoiced;
  drop table stock_corrected`,
  `alter table stock_docs add column share double precision not null default 0;
  create index stock_docs_returned on stock_docs (company, order_no) where share <> 0`,
  `alter table stock_invoiced add column told integer not null default 0`,
  // Until this step, it said only whether the invoice has another price than the order.
  `alter table stock_invoiced drop column told;
  alter table stock_invoiced add column told bigint not null default 0`,
]

/** What an invoice has told of goods: they were bought for so much, and have cost so much more, in cents. */
interface Invoiced {
  /** The voucher that books it, or the invoice itself. */
  voucher: number
  /** The document that brought the goods. Below 0, that was a mistake, and they are still to come. */
  doc: number
  vid: string
  /** None where nobody knows the goods. */
  sku: string
  bought: number
  cents: number
  /** What they were bought for by the order when it told another price; 0 where it has the order's. */
  told: number
}

/** What a document has brought, as far as its invoice hasn't come; below 0, goods went back. */
export interface Delivery extends Pick<
  Paper,
  'id' | 'no' | 'mat' | 'sku' | 'qty' | 'unit' | 'rel' | 'at' | 'vid'
> {
  /** In cents. */
  owed: number
}

/** The oldest first, but what came more than three months ago last: its invoice seldom comes. */
export const openDeliveries = ({ sql, session: { company } }: InCompany) => sql<Delivery>`
  select id, no, mat, sku, qty, unit, rel, at, vid, owed from stock_docs where company = ${company} and owed <> 0
  order by at < ${dayText(-93)}, id`

/** Invoices that have come for goods that haven't, as if those had gone back. */
const awaitedGoods = ({ sql, session: { company } }: InCompany) => sql<Owed>`
  select 0 as id, vid, sku, cast(-sum(bought) as bigint) as owed from stock_invoiced
  where company = ${company} and doc <= 0 and sku <> '' group by vid, sku having sum(bought) <> 0`

type Owed = Pick<Delivery, 'id' | 'vid' | 'sku' | 'owed'>

const uninvoiced = async (reading: InCompany): Promise<Owed[]> => [
  ...(await openDeliveries(reading)),
  ...(await awaitedGoods(reading)),
]

export interface Invoice extends Pick<Invoiced, 'voucher' | 'bought' | 'cents'> {
  /** It has another price than the order. */
  isOther?: boolean
  /** The documents of the deliveries that it is for. Without them, the sum tells which ones are the likeliest. */
  docs?: readonly number[]
  /** Those who may have delivered the goods; anybody without it. */
  vids?: readonly string[]
}

/** By how many cents goods cost more. What nobody finds has cost the `rest`. */
export interface Told {
  corrections: ReadonlyMap<string, More>
  rest: number
}

/** An invoice has come. */
export async function noteInvoice(
  change: InCompany,
  { voucher, bought, cents, isOther, docs, vids }: Invoice,
): Promise<Told> {
  const open = (await uninvoiced(change)).filter(({ id, vid }) =>
    docs ? docs.includes(id) : !vids || vids.includes(vid),
  )
  let left = bought
  const exact = neighboursOf(open, (total) => total === bought)
  const parts = (exact ?? open).map(({ owed }) => {
    const part = exact ? owed : common(left, owed)
    left -= part
    return part
  })
  // What it has beyond the deliveries that it names is their price.
  const isKnown = docs && parts.some(Boolean)
  const known = isKnown ? cents : bought && Math.round((cents * (bought - left)) / bought)
  const shares = sharedBy(known, parts)
  const found = (exact ?? open).flatMap(({ id: doc, vid, sku }, at): Invoiced[] =>
    parts[at]
      ? [{ voucher, doc, vid, sku, bought: parts[at], cents: shares[at]!, told: isOther ? parts[at] : 0 }]
      : [],
  )
  const rest = cents - known
  if (rest) found.push({ voucher, doc: 0, vid: '', sku: '', bought: 0, cents: rest, told: 0 })
  for (const row of found) await note(change, row)
  return { corrections: costing(found), rest }
}

/** So many deliveries an invoice may be for. A company that enters none has thousands without one. */
const MOST = 300

/** The first ones after each other whose sum is the right one. */
function neighboursOf(all: readonly Owed[], isRight: (total: number) => boolean) {
  for (const first of all.keys()) {
    let total = 0
    const own = all.slice(first, first + MOST)
    const last = own.findIndex(({ owed }) => isRight((total += owed)))
    if (last >= 0) return own.slice(0, last + 1)
  }
  return undefined
}

/**
 * What goods had cost with their tax, where only that is known: a voucher by hand doesn't tell the rate. It is the one by which the
 * tax is that of deliveries, or else the one that nearly all pay.
 */
export async function boughtWithTax(reading: InCompany, tax: number, vids?: readonly string[]) {
  const open = (await uninvoiced(reading)).filter(({ vid }) => !vids || vids.includes(vid))
  for (const rate of TAX_RATES) {
    const own = neighboursOf(open, (total) => Math.round((total * rate) / (100 + rate)) === tax)
    if (own) return sum(own, ({ owed }) => owed)
  }
  return Math.round(tax * (1 + 100 / TAX_RATES[0]))
}

async function note({ sql, session: { company } }: InCompany, row: Invoiced) {
  const { voucher, doc, vid, sku, bought, cents, told } = row
  await sql`insert into stock_invoiced (company, id, voucher, doc, vid, sku, bought, cents, told)
    values (${company}, ${newId()}, ${voucher}, ${doc}, ${vid}, ${sku}, ${bought}, ${cents}, ${told})`
  await sql`update stock_docs set owed = owed - ${bought} where company = ${company} and id = ${doc}`
}

/** By material and document: how much more the goods have cost. */
function costing(rows: readonly Invoiced[], times = 1): ReadonlyMap<string, More> {
  const found = new Map<string, Map<number, number>>()
  for (const { doc, sku, cents } of rows) {
    if (doc <= 0 || !cents) continue
    const own = found.get(sku) ?? new Map<number, number>()
    found.set(sku, own.set(doc, (own.get(doc) ?? 0) + cents * times))
  }
  return found
}

/**
 * These goods cost `times` as much by their order, whose price was mistyped. What their invoice has told by now stays, but it may be for
 * others, too, and each has its share by the right prices. Answers what that changes in their cost, and by how much too little is owed
 * for those that are entered anew: their order's price went back in full, and less of it had been left.
 */
export async function shareInvoice(
  { sql, session: { company } }: InCompany,
  { doc, times }: { doc: number; times: number },
) {
  const rows = await sql<Invoiced & { id: number }>`select * from stock_invoiced
    where company = ${company} and doc <> 0 and voucher in (
      select voucher from stock_invoiced where company = ${company} and doc in (${doc}, ${-doc}) and told <> 0)
    order by id`
  const prices = rows.map((row) => (Math.abs(row.doc) === doc ? Math.round(row.bought * times) : row.bought))
  const costs = sharedBy(
    sum(rows, ({ bought, cents }) => bought + cents),
    prices,
  )
  for (const [at, { id }] of rows.entries())
    await sql`update stock_invoiced set bought = ${prices[at]!}, cents = ${costs[at]! - prices[at]!}
      where company = ${company} and id = ${id}`
  return {
    corrections: costing(rows.map((row, at) => ({ ...row, cents: costs[at]! - row.bought - row.cents }))),
    more: sum(rows.map(({ doc: own, bought }, at) => (own < 0 ? bought - prices[at]! : 0))),
  }
}

/** That voucher is out of the books. Answers the cents that it had added to what goods cost, and by how much `less` is owed for them. */
export async function forgetInvoice({ sql, session: { company } }: InCompany, voucher: number) {
  const rows = await sql<Invoiced>`
    delete from stock_invoiced where company = ${company} and voucher = ${voucher} returning *`
  for (const { doc, bought } of rows)
    await sql`update stock_docs set owed = owed + ${bought} where company = ${company} and id = ${doc}`
  return {
    corrections: costing(rows, -1),
    rest: -sum(rows, ({ sku, cents }) => (sku ? 0 : cents)),
    cents: sum(rows, ({ cents }) => cents),
    // By the order's price, which was put right since.
    less: sum(rows, ({ told, bought }) => told && told - bought),
    vid: rows[0]?.vid ?? '',
  }
}

/** These goods never came. Their invoice is for the next ones. Answers what it had changed in their cost. */
export async function awaitAgain({ sql, session: { company } }: InCompany, doc: number) {
  await sql`update stock_docs set owed = 0 where company = ${company} and id = ${doc}`
  const rows = await sql<Invoiced>`
    update stock_invoiced set doc = -doc where company = ${company} and doc = ${doc} returning *`
  return sum(rows, ({ cents }) => cents)
}

/** Goods have come, or go back below 0. Their invoice may have been there before them. Answers what it changes in their cost. */
export async function noteBought(change: InCompany, { id: doc, vid, sku, owed }: Owed) {
  const { sql, session } = change
  await sql`update stock_docs set owed = ${owed} where company = ${session.company} and id = ${doc}`
  if (owed < 0) return 0
  const rows = await sql<Invoiced>`delete from stock_invoiced
    where company = ${session.company} and doc <= 0 and vid = ${vid} and sku = ${sku} returning *`
  const all = sum(rows, ({ bought }) => bought)
  const share = all > owed ? owed / all : 1
  const shareOf = (cents: number) => Math.round(cents * share)
  for (const row of rows) {
    const [bought, cents, told] = [shareOf(row.bought), shareOf(row.cents), shareOf(row.told)]
    await note(change, { ...row, doc, bought, cents, told })
    const left = { bought: row.bought - bought, cents: row.cents - cents, told: row.told - told }
    if (share < 1) await note(change, { ...row, ...left })
  }
  return sum(rows, ({ cents }) => shareOf(cents))
}

/** What the invoices of goods that are still to come have changed in their cost. */
export async function awaitedCents({ sql, session }: InCompany) {
  const [all] = await sql<{ cents: number | null }>`
    select sum(cents) as cents from stock_invoiced where company = ${session.company} and doc <= 0 and sku <> ''`
  return Number(all!.cents ?? 0)
}
