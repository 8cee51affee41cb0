/** Whom the company owes, and who owes it: the sums of an account's lines by the party that they name. */
import {
  BILLS_HELD,
  CASH_SUBJECTS,
  DEBTS,
  RECEIVABLE,
  type SubjectCode,
  TAX_PAYABLE,
  WAGES_OWED,
} from '../../../api/finance/ledger/subjects'
import { toCents } from '../../../api/money'
import { foldedName } from '../../../api/names'
import type { Acting, InCompany } from '../../base/lists'
import { isMeant } from '../../base/same-event'
import type { Balance } from './balances'
import { type Party, type WhoIs, whoIsOn } from './names'
import type { VoucherLine } from './voucher-draft'

/** In cents, on the debit side. `debit` and `credit` are what the period itself has changed. */
export interface PartyBalance extends Party {
  open: number
  debit: number
  credit: number
  end: number
}

/**
 * What an account holds of each customer, supplier or person, by the name of today. Whom a voucher by hand means may have become known
 * only after it.
 */
export async function balancesByParty(
  reading: InCompany,
  code: SubjectCode,
  period = '9999-12',
  whoIs?: WhoIs,
) {
  const { sql, session } = reading
  type Row = Pick<PartyBalance, 'open' | 'debit' | 'credit'> & Record<'party' | 'who' | 'summary', string>
  // With `|| ''`, the database takes the index of this account, and not that of the months.
  const rows = await sql<Row>`
    select party, who, '' as summary, sum(case when period < ${period} then debit - credit else 0 end) as open,
      sum(case when period = ${period} then debit else 0 end) as debit,
      sum(case when period = ${period} then credit else 0 end) as credit
    from fin_lines where company = ${session.company} and code = ${code} and who <> '' and period || '' <= ${period}
    group by party, who
    union all select '', who, '', debit - credit, 0, 0 from fin_opening_parties
      where company = ${session.company} and code = ${code}
    union all select '', '', summary, case when line.period < ${period} then debit - credit else 0 end,
      case when line.period = ${period} then debit else 0 end, case when line.period = ${period} then credit else 0 end
      from fin_lines as line join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
      where line.company = ${session.company} and code = ${code} and line.period <= ${period}
        and who = '' and code in ('1121', '1122', '1123', '1221', '2201', '2202', '2203', '2241')`
  whoIs ??= await whoIsOn(reading, code)
  const parties = new Map<string, PartyBalance>()
  for (const { party, who, summary, open, debit, credit } of rows) {
    const found = who ? whoIs.named(who, party) : whoIs.toldOf(summary)
    if (!found) continue
    const key = foldedName(found.name)
    const own = parties.get(key) ?? { ...found, open: 0, debit: 0, credit: 0, end: 0 }
    own.open += Number(open)
    own.debit += Number(debit)
    own.credit += Number(credit)
    own.end = own.open + own.debit - own.credit
    parties.set(key, own)
  }
  return parties
}

/** The customer whose bill of exchange over this amount is handed on. Where it may be anybody's, only the user knows. */
export async function drawerOf(change: Acting, amount: number) {
  const given = [...(await balancesByParty(change, BILLS_HELD)).values()]
  const held = given.filter(({ end }) => end >= toCents(amount))
  for (const { ids, name } of held) {
    const question = `背书的是 ${name} 给的票据吗？`
    const isTheirs = held.length === 1 || (await isMeant(change, `drawer ${name}`, question, ['是', '不是']))
    if (isTheirs) return { id: ids[0] ?? '', name }
  }
  return { id: '', name: '' }
}

/**
 * What an account consists of in a month: a debt by its parties, the taxes by what their lines say. The rest names nobody, or
 * is older than the books.
 */
export async function partsOf(reading: InCompany, code: SubjectCode, period: string, whole: Balance) {
  const isTax = code === TAX_PAYABLE
  if (!isTax && !DEBTS.includes(code)) return []
  const parts = isTax
    ? await taxesByKind(reading, period)
    : [...(await balancesByParty(reading, code, period)).values()]
  const rest = { ...whole, name: isTax ? '期初余额' : '' }
  for (const part of parts)
    for (const figure of ['open', 'debit', 'credit', 'end'] as const) rest[figure] -= part[figure]
  return [...parts, rest]
}

async function taxesByKind({ sql, session }: InCompany, period: string) {
  const rows = await sql<{ name: string } & Record<'open' | 'debit' | 'credit', number>>`
    select memo as name, sum(case when period < ${period} then debit - credit else 0 end) as open,
      sum(case when period = ${period} then debit else 0 end) as debit,
      sum(case when period = ${period} then credit else 0 end) as credit
    from fin_lines where company = ${session.company} and code = '2221' and period <= ${period}
    group by memo order by memo`
  return rows.map((row) => {
    const [open, debit, credit] = [Number(row.open), Number(row.debit), Number(row.credit)]
    return { name: row.name, open, debit, credit, end: open + debit - credit }
  })
}

/** What a tax line that was written by hand is: paid, within a purchase, within a sale, or a tax of another kind. */
export function taxMemo({ debit = 0 }: VoucherLine, lines: readonly VoucherLine[]) {
  const others = lines.filter(({ code }) => code !== TAX_PAYABLE)
  const other = others.map(({ code }) => OTHER_TAXES[code]).find(Boolean)
  if (other) return other
  // What a supplier takes back, or what is lost, lowers the tax within purchases.
  if (!debit) return others.some(({ code }) => BOUGHT.test(code)) ? '进项税额' : '销项税额'
  return others.every(({ code }) => CASH_SUBJECTS.includes(code)) ? '已交税金' : '进项税额'
}

/** By the account that bears them. */
const OTHER_TAXES: Partial<Record<SubjectCode, string>> = {
  6403: '税金及附加',
  6801: '所得税',
  [WAGES_OWED]: '代扣个税',
}

/** Accounts of suppliers and of goods in stock. */
const BOUGHT = /^(2202|1123|14)/

/** A customer whose open bills come to another sum than what they owe by the books. */
export interface Difference {
  /** Empty where the name belongs to no record. */
  party: string
  name: string
  /** What the books lack of the bills, in cents. */
  missing: number
  /** The day of the newest open bill. Nothing where all is paid. */
  day?: string
}

export async function differencesByCustomer(reading: InCompany) {
  const { sql, session } = reading
  // Apart, since an index alone answers for those who have a record. What is still to leave isn't owed by the books.
  const bills = await sql<{ party: string; customer: string; cents: number; day: string }>`
    select party, '' as customer, sum(amount - received - coalesce(unsold, 0)) as cents, max(bill_date) as day
    from receivables where company = ${session.company} and received < amount and party <> ''
      and received < amount - coalesce(unsold, 0) group by party union all select '', customer, sum(amount - received), max(bill_date)
    from receivables where company = ${session.company} and received < amount and party = '' group by customer`
  const found = new Map<string, Difference>()
  const whoIs = await whoIsOn(reading, RECEIVABLE)
  for (const [folded, { name, ids, end }] of await balancesByParty(reading, RECEIVABLE, undefined, whoIs))
    found.set(folded, { party: ids[0] ?? '', name, missing: -end })
  for (const { party, customer, cents, day } of bills) {
    const { name } = whoIs.named(customer, party)
    const { missing = 0 } = found.get(foldedName(name)) ?? {}
    found.set(foldedName(name), { party, name, missing: missing + Number(cents), day })
  }
  return [...found.values()].filter(({ missing }) => missing)
}
