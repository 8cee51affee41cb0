/**
 * The one ledger. Whatever is booked, by hand or by another subsystem, goes through `postVoucher`, inside the
 * transaction of the action that causes it. Amounts are whole cents.
 */
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import { CASH_SUBJECTS, DEBTS, PROFIT_OF_YEAR, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sharedBy, sum, toYuan } from '../../../api/money'
import { dayText, instantOf } from '../../../api/times'
import { heard } from '../../base/hears'
import { refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { nextCount, padded } from '../../base/numbers'
import { dayOf } from '../../base/same-event'
import { madeIn } from '../../base/made-in'
import type { Posting, StoredLine, VoucherDraft, VoucherLine } from './voucher-draft'
import { type Booked, namesIn, type Twin, twinKey, twinOf } from './same-voucher'

// `fin_totals` holds each month's sums of `fin_lines`, so that a statement reads a few hundred rows in any company.
export const voucherTables = [
  ...madeIn(
    8,
    // Who entered a voucher, by which request, and which records it names, tell whether another one books the same. Lines name
    // their `invoice`, since one voucher may book many, of which one may leave it again.
    `create table fin_vouchers (
    company bigint not null, id bigint not null, vno text not null, period text not null, vdate text not null,
    source text not null, source_key text, summary text not null, attach bigint not null,
    by_id bigint not null default 0, by_name text not null default '', road text not null default '',
    names text not null default '{}', undone bigint not null default 0, primary key (company, id));
  create unique index fin_vouchers_by_source on fin_vouchers (company, source_key);
  create index fin_vouchers_by_period on fin_vouchers (company, period, vdate, id);
  create table fin_lines (
    company bigint not null, voucher bigint not null, place bigint not null, period text not null, code text not null,
    debit bigint not null, credit bigint not null, cash bigint not null, closing bigint not null, dept text not null,
    memo text not null, party text not null default '', who text not null default '',
    invoice bigint not null default 0, primary key (company, voucher, place));
  create index fin_lines_by_subject on fin_lines (company, period, code);
  create table fin_totals (
    company bigint not null, period text not null, code text not null, debit bigint not null, credit bigint not null,
    cash_in bigint not null, cash_out bigint not null, closing bigint not null, primary key (company, period, code))`,
    `create index fin_lines_by_party on fin_lines (company, code, party, who, period, debit, credit) where who <> ''`,
    `create index fin_lines_by_tax on fin_lines (company, memo, period, debit, credit) where code = '2221'`,
    // What somebody has entered who can't be asked whether an earlier voucher is the same: the accountant says so.
    `create table fin_alike (
    company bigint not null, voucher bigint not null, earlier bigint not null, primary key (company, voucher))`,
  ),
  // An index for some lines serves only queries that say so in the same words.
  `drop index if exists fin_lines_by_order;
  create index fin_lines_by_order on fin_lines (company, memo, code) where memo <> '' and code <> '2221';
  drop index if exists fin_lines_unnamed;
  create index fin_lines_unnamed on fin_lines (company, code, period, voucher, debit, credit)
    where who = '' and code in ('1121', '1122', '1123', '1221', '2201', '2202', '2203', '2241')`,
]

export interface Posted {
  id: number
  vno: string
  /** It was there already, posted for another record. */
  joined?: true
}

/**
 * Books a balanced voucher and refuses any other. Where its `key` is booked already, that voucher is the answer. Where
 * somebody may have booked the same, the user is asked. What had been booked by hand gives way to a record's own voucher.
 */
export async function postVoucher(change: Posting, given: VoucherDraft): Promise<Posted> {
  const draft = { ...given, date: given.date ?? dayOf(change) }
  const booked = draft.key && (await voucherOf(change, draft.key))
  if (booked) return booked
  checked(draft)
  const twin = draft.undoes || draft.seen ? undefined : await twinOf(change, draft)
  if (twin && !twin.isClosed && !twin.givesWay) return { id: twin.id, vno: twin.vno, joined: true }
  const post = () => store(change, draft, newId())
  const posted = twin && !twin.isClosed ? await giveWay(change, twin, draft, post) : await post()
  if (twin?.isClosed)
    await change.sql`insert into fin_alike (company, voucher, earlier)
      values (${change.session.company}, ${posted.id}, ${twin.id})`
  change.entry?.own.add(twinKey(posted.id))
  return posted
}

/** Takes a voucher out of the books for the one that `post` answers. The invoices that it had paid go on with that. */
export async function giveWay(
  change: Posting,
  twin: Twin,
  { summary, lines }: Pick<VoucherDraft, 'summary' | 'lines'>,
  post: () => Promise<Posted>,
) {
  const { sql, session } = change
  const bears = ({ code, debit }: StoredLine) =>
    debit > 0 && lines.some((line) => line.code === code && line.debit)
  // Its invoices go on only with their price. Where that moves to another account, they are open again.
  const paid = (await linesOf(change, twin.id)).some(bears)
    ? await sql<{ invoice: number; cents: number }>`delete from fin_invoiced
        where company = ${session.company} and record = ${twin.id} and cents = ${twin.paid} returning invoice, cents`
    : []
  await reversePart(change, twin, `重复登记，由「${summary}」代替`, twin.restOf)
  const posted = await post()
  for (const { invoice, cents } of paid) {
    await sql`insert into fin_invoiced (company, invoice, record, cents)
      values (${session.company}, ${invoice}, ${posted.id}, ${cents})`
    await sql`update fin_invoices set voucher = ${posted.id}
      where company = ${session.company} and id = ${invoice} and voucher = 0`
  }
  return posted
}

/**
 * Reverses a voucher that may have booked more than the event that was taken back: `restOf` answers the other lines, which are
 * posted anew in its author's name, and the invoices that belong there go on with them.
 */
async function reversePart(
  change: Posting,
  voucher: Booked & { paid?: number },
  summary: string,
  restOf: (lines: StoredLine[]) => VoucherLine[],
) {
  const rest = restOf(await linesOf(change, voucher.id))
  if (rest.length) {
    const { source, vdate: date, vno, by_id, by_name, road, names } = voucher
    const { sql, session } = change
    const what = `${voucher.summary.replace(/（\S+ 其余）$/, '')}（${vno} 其余）`
    const { id } = await store(change, { source, date, summary: what, lines: rest }, newId())
    await sql`update fin_vouchers set by_id = ${by_id}, by_name = ${by_name}, road = ${road}, names = ${names}
      where company = ${session.company} and id = ${id}`
    await sql`update fin_invoiced set record = ${id}
      where company = ${session.company} and record = ${voucher.id} and cents <> ${voucher.paid ?? 0}`
    await sql`update fin_invoices set voucher = ${id} where company = ${session.company} and voucher = ${voucher.id}
      and (id in (select invoice from fin_lines where company = ${session.company} and voucher = ${id})
        or id in (select invoice from fin_invoiced where company = ${session.company} and record = ${id}))`
  }
  await reverse(change, voucher, summary)
}

/** A voucher's lines in their order. */
export const linesOf = ({ sql, session }: InCompany, voucher: number) => sql<StoredLine>`
  select code, debit, credit, dept, memo, party, who, invoice from fin_lines
  where company = ${session.company} and voucher = ${voucher} order by place`

/** The voucher that books a record, if there is one. */
export async function voucherOf({ sql, session }: InCompany, key: string): Promise<Posted | undefined> {
  const [voucher] = await sql<Posted>`
    select id, vno from fin_vouchers where company = ${session.company} and source_key = ${key}`
  return voucher
}

/**
 * What a record has booked didn't happen: takes it out of the books by the opposite of its vouchers as they stand by now,
 * each on its own day. Those are the voucher under this key, and all whose key continues it after a space. Answers the
 * lines that stood there.
 */
export async function reverseVouchers(change: Posting, key: string, summary: string) {
  const { sql, session } = change
  const vouchers = await sql<{ id: number; source: VoucherSource; vdate: string }>`
    select id, source, vdate from fin_vouchers where company = ${session.company}
      and (source_key = ${key} or substr(source_key, 1, ${key.length + 1}) = ${`${key} `}) order by id`
  const all: StoredLine[] = []
  for (const voucher of vouchers) all.push(...(await reverse(change, voucher, summary)))
  return all
}

/** Posts the opposite of a voucher on its own day. Answers the lines that stood there. */
async function reverse(
  change: Posting,
  { id, source, vdate: date }: { id: number; source: VoucherSource; vdate: string },
  summary: string,
) {
  const { sql, session } = change
  const lines = await linesOf(change, id)
  const opposite = lines.map((line) => ({ ...line, debit: 0 - line.debit, credit: 0 - line.credit }))
  await postVoucher(change, { source, date, summary, lines: opposite, undoes: true })
  await sql`update fin_vouchers set undone = 1 where company = ${session.company} and id = ${id}`
  await freeBooked(change, id, date.slice(0, 7))
  await reopenPaidBy(change, id, summary)
  return lines
}

/** The invoices that a voucher had paid leave those that have booked their tax. */
async function reopenPaidBy(change: Posting, payment: number, summary: string): Promise<void> {
  const { sql, session } = change
  const [found] = await sql<Booked & { invoice: number }>`
    select voucher.id, vno, vdate, summary, source, source_key, names, by_id, by_name, road, invoice.id as invoice
    from fin_invoiced as own join fin_invoices as invoice on invoice.company = own.company and invoice.id = own.invoice
    join fin_vouchers as voucher on voucher.company = own.company and voucher.id = invoice.voucher
    where own.company = ${session.company} and record = ${payment} limit 1`
  if (!found) return
  await reversePart(change, found, summary, (lines) =>
    lines.filter(({ invoice }) => invoice !== found.invoice),
  )
  await reopenPaidBy(change, payment, summary)
}

declare module '../../base/hears' {
  interface Hears {
    /**
     * Makes what a voucher has booked wait for another one, as it is out of the books. `id` is the voucher's, or that of a
     * received invoice in it.
     */
    voucherGone(change: InCompany, id: number, month: string): Promise<unknown>
  }
}

/** A voucher of that month is out of the books. Its invoices can be changed and booked again. */
export async function freeBooked(change: InCompany, voucher: number, month: string) {
  const { sql, session } = change
  const invoices = await sql<{ id: number }>`update fin_invoices set voucher = 0
    where company = ${session.company} and voucher = ${voucher} returning id`
  for (const { id } of [{ id: voucher }, ...invoices])
    for (const free of heard('voucherGone')) await free(change, id, month)
}

export async function removeVoucher(change: InCompany, id: number) {
  const { sql, session } = change
  await addToTotals(change, id, -1)
  await sql`delete from fin_lines where company = ${session.company} and voucher = ${id}`
  await sql`delete from fin_vouchers where company = ${session.company} and id = ${id}`
}

/** Puts new content under a voucher's id. It keeps its number unless it moves to another month. */
export async function replaceVoucher(change: Posting, old: Posted & { period: string }, draft: VoucherDraft) {
  await removeVoucher(change, old.id)
  return store(change, draft, old.id, draft.date?.startsWith(old.period) ? old.vno : undefined)
}

async function store(change: Posting, draft: VoucherDraft, id: number, keptNumber?: string): Promise<Posted> {
  const { sql, session, entry } = change
  const { source, key = null, summary, attach = 0 } = draft
  const { date, lines } = checked(draft)
  const period = date.slice(0, 7)
  const vno =
    keptNumber ?? `记-${period.replace('-', '')}-${padded(await nextCount(change, `vouchers ${period}`))}`

  await sql`insert into fin_vouchers (company, id, vno, period, vdate, source, source_key, summary, attach,
      by_id, by_name, road, names, undone)
    values (${session.company}, ${id}, ${vno}, ${period}, ${date}, ${source}, ${key}, ${summary}, ${attach},
      ${session.user ?? 0}, ${session.name ?? ''}, ${entry?.road ?? ''}, ${JSON.stringify(namesIn(draft))},
      ${draft.undoes ? 1 : 0})`
  // Of several invoices that a voucher books, each has its own money.
  const cash = lines.map(() => 0)
  for (const [, own] of groupBy([...lines.entries()], ([, { invoice }]) => invoice))
    for (const [at, share] of cashShares(own.map(([, line]) => line)).entries()) cash[own[at]![0]] = share
  // A voucher that carries income and expenses over to the year's profit earns and spends nothing itself.
  const isClosing = lines.some(({ code }) => code === PROFIT_OF_YEAR)
  for (const [place, { code, debit, credit, dept, memo, party, who, invoice }] of lines.entries())
    await sql`insert into fin_lines (company, voucher, place, period, code, debit, credit, cash, closing, dept, memo,
        party, who, invoice)
      values (${session.company}, ${id}, ${place}, ${period}, ${code}, ${debit}, ${credit}, ${cash[place]!},
        ${isClosing ? debit - credit : 0}, ${dept}, ${memo}, ${party}, ${who},
        ${invoice})`
  await addToTotals(change, id, 1)
  return { id, vno }
}

function checked({ date = dayText(), lines: given, party: { id = '', name = '' } = {} }: VoucherDraft) {
  if (date.length !== 10 || !instantOf(date)) refuse('凭证日期不正确')
  const lines = given
    .map(({ code, debit = 0, credit = 0, dept = '', memo = '', invoice = 0, ...own }) => {
      // Only a debt names somebody: whom its line says, or else whom the voucher concerns.
      const { party = own.who ? '' : id, who = name } = DEBTS.includes(code) ? own : { party: '', who: '' }
      return { code, debit, credit, dept, memo, party, who, invoice }
    })
    .filter(({ debit, credit }) => debit !== 0 || credit !== 0)
  if (!lines.length) refuse('请至少填一行分录')
  for (const { debit, credit } of lines) {
    if (!Number.isSafeInteger(debit) || !Number.isSafeInteger(credit)) refuse('金额最多两位小数')
    if (debit && credit) refuse('同一行不能同时填借方和贷方')
  }
  const debit = sum(lines, (line) => line.debit)
  const credit = sum(lines, (line) => line.credit)
  if (debit !== credit) refuse(`借贷不平：借 ${toYuan(debit).toFixed(2)}，贷 ${toYuan(credit).toFixed(2)}`)
  return { date, lines }
}

/**
 * What the voucher's money came in for (above 0) or went out for (below 0), line by line: the change of the cash
 * accounts is shared among the lines on the other side. Tax that is paid with a purchase counts with the purchase.
 */
function cashShares(lines: StoredLine[]) {
  const isCash = ({ code }: VoucherLine) => CASH_SUBJECTS.includes(code)
  const cash = sum(lines.filter(isCash), ({ debit, credit }) => debit - credit)
  const opposite = lines.filter((line) => !isCash(line) && (line.credit - line.debit) * cash > 0)
  const untaxed = opposite.filter(({ code }) => code !== TAX_PAYABLE)
  const causes = untaxed.length ? untaxed : opposite
  const shares = sharedBy(cash, causes, ({ debit, credit }) => credit - debit)
  return lines.map((line) => shares[causes.indexOf(line)] ?? 0)
}

/** The side of a line tells whether its money came in or went out: taken back, it is less of the same, not the other. */
async function addToTotals({ sql, session: { company } }: InCompany, voucher: number, times: 1 | -1) {
  // Grouped by period too, SQLite would take the index by subject and read all the company's lines for each voucher.
  await sql`insert into fin_totals (company, period, code, debit, credit, cash_in, cash_out, closing)
    select min(company), min(period), code, ${times} * sum(debit), ${times} * sum(credit),
      ${times} * sum(case when credit <> 0 then cash else 0 end),
      ${times} * sum(case when debit <> 0 then -cash else 0 end),
      ${times} * sum(closing)
    from fin_lines where company = ${company} and voucher = ${voucher} group by code
    on conflict (company, period, code) do update set
      debit = fin_totals.debit + excluded.debit, credit = fin_totals.credit + excluded.credit,
      cash_in = fin_totals.cash_in + excluded.cash_in, cash_out = fin_totals.cash_out + excluded.cash_out,
      closing = fin_totals.closing + excluded.closing`
}
