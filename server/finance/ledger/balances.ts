/** Each subject's balances and movements in a month: what the trial balance and the statements are made of. */
import {
  PROFIT_OF_YEAR,
  SUBJECT_CODES,
  type SubjectCode,
  SUBJECTS,
} from '../../../api/finance/ledger/subjects'
import { dayText, thisMonth } from '../../../api/times'
import { askedOnce } from '../../base/held-rows'
import type { InCompany } from '../../base/lists'

/** Cents. A balance above 0 stands on the debit side. */
export interface Balance {
  open: number
  debit: number
  credit: number
  end: number
  /** The money that came in, and that went out, on account of this subject. */
  cash_in: number
  cash_out: number
  /** The part of debit less credit that only carries the subject over to the year's profit. */
  closing: number
}

/** What moved in the month itself, or in a year before it. */
type Moved = Omit<Balance, 'open' | 'end'> & { span: string; code: SubjectCode }

const RETAINED_PROFIT = '4104'

export const isProfitOrLoss = (code: string) => code.startsWith('6')

/**
 * Every subject of the chart is in the answer. Income, expenses and the year's profit begin each year at nothing: what
 * earlier years left in them stands in the retained profit.
 */
export const balancesOf = (reading: InCompany, period: string) =>
  askedOnce(reading.sql, `balances ${reading.session.company} ${period}`, () => balancesIn(reading, period))

async function balancesIn({ sql, session: { company } }: InCompany, period: string) {
  const balances = new Map<SubjectCode, Balance>()
  for (const code of SUBJECT_CODES)
    balances.set(code, { open: 0, debit: 0, credit: 0, end: 0, cash_in: 0, cash_out: 0, closing: 0 })

  const carry = (code: SubjectCode, from: string, amount: number) => {
    const isClosed =
      from.slice(0, 4) < period.slice(0, 4) && (isProfitOrLoss(code) || code === PROFIT_OF_YEAR)
    balances.get(isClosed ? RETAINED_PROFIT : code)!.open += amount
  }

  const spans = await sql<Moved>`
    select span, code, sum(debit) as debit, sum(credit) as credit, sum(cash_in) as cash_in, sum(cash_out) as cash_out,
      sum(closing) as closing
    from (
      select *, case when period = ${period} then period else substr(period, 1, 4) end as span from fin_totals
      where company = ${company} and period <= ${period}) as months
    group by span, code`
  for (const { span, code, ...moved } of spans) {
    if (span === period) Object.assign(balances.get(code)!, moved)
    else carry(code, span, moved.debit - moved.credit)
  }

  const first = (await firstMonth({ sql, session: { company } })) ?? thisMonth()
  const openings = await sql<{ code: SubjectCode; balance: number }>`
    select code, debit - credit as balance from fin_openings where company = ${company}`
  for (const { code, balance } of openings) carry(code, first, balance)

  for (const balance of balances.values()) balance.end = balance.open + balance.debit - balance.credit
  return balances
}

/** What a month has debited and credited to a subject. */
export async function movedIn({ sql, session }: InCompany, period: string, code: SubjectCode) {
  const [moved] = await sql<Pick<Balance, 'debit' | 'credit'>>`select debit, credit from fin_totals
    where company = ${session.company} and period = ${period} and code = ${code}`
  return moved ?? { debit: 0, credit: 0 }
}

/** The month in which the books begin: that of the opening balances, else of the first voucher. */
export async function firstMonth(reading: InCompany) {
  const { sql, session } = reading
  const [first] = await sql<{ period: string }>`select period from fin_totals
    where company = ${session.company} and (debit <> 0 or credit <> 0) order by period limit 1`
  return (await openedIn(reading)) || first?.period
}

/** What happened before this month stands in the opening balances. Without them, the books may begin at any time. */
export async function openedIn({ sql, session }: InCompany) {
  const [opening] = await sql<{ period: string }>`
    select period from fin_openings where company = ${session.company} and period <> '' limit 1`
  return opening?.period ?? ''
}

/** Somebody has carried the month's income and expenses over to the year's profit. */
export const isClosed = async (reading: InCompany, period: string) =>
  [...(await balancesOf(reading, period)).values()].some(({ closing }) => closing)

/** The day on which something is corrected that happened then. Earlier books than the opening balances are closed. */
export async function dayInBooks(reading: InCompany, day: string) {
  const opened = await openedIn(reading)
  return day.slice(0, 7) < opened ? `${opened}-01` : day
}

/** From this month on, wages are an expense when they are earned. Before it, the company owed them already. */
export async function accruesFrom(reading: InCompany) {
  const { sql, session } = reading
  const [company] = await sql<{ at: number }>`
    select created_at as at from companies where id = ${session.company}`
  const registered = dayText(0, company?.at ?? 0).slice(0, 7)
  const first = await firstMonth(reading)
  return (await openedIn(reading)) || (first && first < registered ? first : registered)
}

/** Turns a balance to the side on which the subject normally stands. */
export const onNormalSide = (code: string, cents: number) =>
  SUBJECTS.get(code)!.side === 'debit' ? cents : 0 - cents
