/** The three statements, the trial balance and each subject's ledger. They are worked out when asked for. */
import {
  Entry,
  LineOfPeriod,
  type Report,
  type ReportsApi,
  type StatementLine,
  type SubjectLedger,
} from '../../../api/finance/ledger/reports'
import { CASH_SUBJECTS, SUBJECTS } from '../../../api/finance/ledger/subjects'
import { sum, toYuan } from '../../../api/money'
import { Editing } from '../../../api/schemas'
import { thisMonth } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { type Balance, balancesOf, onNormalSide } from './balances'
import { partsOf } from './parties'
import { checkedPeriod, EDIT, READ, typedCents } from './requests'
import { ASSETS, CASH_FLOW, LIABILITIES, type LineRule, PROFIT_AND_LOSS } from './statement-lines'

export const entryTables = [
  `create table fin_entries (
    company bigint not null, period text not null, key text not null, amount bigint not null,
    primary key (company, period, key))`,
]

const RULES = new Map(
  [PROFIT_AND_LOSS, ASSETS, LIABILITIES, CASH_FLOW].flat().map((rule) => [rule.key, rule]),
)

export const reports: Endpoints<ReportsApi> = {
  'GET /fin/periods': {
    right: READ,
    async run({ sql, session }) {
      const others = await sql<{ period: string }>`select distinct period from fin_vouchers
        where company = ${session.company} and period <> ${thisMonth()} order by period desc`
      return { list: [{ period: thisMonth() }, ...others] }
    },
  },

  'GET /fin/report': {
    right: READ,
    async run(reading, query) {
      const period = checkedPeriod(query.period)
      return reportOf(reading, period, await balancesOf(reading, period))
    },
  },

  'POST /fin/entry': {
    right: EDIT,
    body: Editing(LineOfPeriod.properties, Entry),
    async run(change, body) {
      const { sql, session } = change
      const { key } = body
      const period = checkedPeriod(body.period)
      const rule = RULES.get(key) ?? refuse('报表中没有这一行')
      if ('plus' in rule) return refuse('该行由公式自动计算，不需手工填写')
      const [entry] = await sql<{ amount: number }>`select amount from fin_entries
        where company = ${session.company} and period = ${period} and key = ${key}`
      // What the books say moves with every voucher. Only an amount that somebody has entered stands in the way.
      const { amount } = edited(Entry, { amount: entry ? toYuan(entry.amount) : '' }, body)
      const cents = typedCents(amount, '金额')
      await sql`delete from fin_entries where company = ${session.company} and period = ${period} and key = ${key}`
      // Entering what the books say lets the line follow the books again.
      if (cents !== bookedAmount(rule, await balancesOf(change, period)))
        await sql`insert into fin_entries (company, period, key, amount)
          values (${session.company}, ${period}, ${key}, ${cents})`
      await audit(change, '录入报表金额', `${period} ${rule.name.trim()} ${toYuan(cents)}`)
    },
  },

  'GET /fin/trial': {
    right: READ,
    async run(reading, { period }) {
      const balances = await balancesOf(reading, checkedPeriod(period))
      const used = [...balances].filter(([, { open, debit, credit }]) => open || debit || credit)
      const debit = sum(used, ([, balance]) => balance.debit)
      const credit = sum(used, ([, balance]) => balance.credit)
      return {
        list: used.map(([code, balance]) => ({
          code,
          name: SUBJECTS.get(code)!.name,
          open: toYuan(onNormalSide(code, balance.open)),
          debit: toYuan(balance.debit),
          credit: toYuan(balance.credit),
          end: toYuan(onNormalSide(code, balance.end)),
        })),
        total: { debit: toYuan(debit), credit: toYuan(credit) },
        balanced: debit === credit,
      }
    },
  },

  'GET /fin/ledger': {
    right: READ,
    async run(reading, query) {
      const { sql, session } = reading
      const period = checkedPeriod(query.period)
      const { code, name } = SUBJECTS.get(query.code ?? '') ?? refuse('科目不存在')
      const whole = (await balancesOf(reading, period)).get(code)!
      const open = onNormalSide(code, whole.open)
      const lines = await sql<Omit<SubjectLedger['list'][number], 'bal'>>`
        select vno, vdate, summary, debit, credit from fin_lines as line
        join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
        where line.company = ${session.company} and line.period = ${period} and code = ${code}
        order by vdate, voucher.id, place`
      let balance = open
      const list = lines.map((line) => {
        balance += onNormalSide(code, line.debit - line.credit)
        return { ...line, debit: toYuan(line.debit), credit: toYuan(line.credit), bal: toYuan(balance) }
      })
      const side = (cents: number) => toYuan(onNormalSide(code, cents))
      const parts = (await partsOf(reading, code, period, whole))
        .filter((part) => part.open || part.debit || part.credit)
        .map(({ name, open, debit, credit, end }) => {
          return { name, open: side(open), debit: toYuan(debit), credit: toYuan(credit), end: side(end) }
        })
      return { code, name, open: toYuan(open), list, end: toYuan(balance), parts }
    },
  },
}

/** `balances` are those of the period. */
export async function reportOf(
  reading: InCompany,
  period: string,
  balances: Map<string, Balance>,
): Promise<Report> {
  const entries = await reading.sql<{ key: string; amount: number }>`
    select key, amount from fin_entries where company = ${reading.session.company} and period = ${period}`
  const amounts = new Map<string, number>()
  const amountOf = (key: string) => amounts.get(key)!

  const statement = (rules: LineRule[], firstRow = 1) =>
    rules.map((rule, place): StatementLine => {
      const { key, name } = rule
      const line = (cents: number, calc: boolean, desc: string) => {
        amounts.set(key, cents)
        return { key, row: firstRow + place, name, value: toYuan(cents), bold: calc, calc, desc }
      }
      if ('plus' in rule) {
        const row = (part: string) => `行${firstRow + rules.findIndex((each) => each.key === part)}`
        const formula = [rule.plus.map(row).join(' + '), ...rule.minus.map(row)].join(' − ')
        return { ...line(sum(rule.plus, amountOf) - sum(rule.minus, amountOf), true, rule.desc), formula }
      }
      const booked = bookedAmount(rule, balances)
      const entry = entries.find((each) => each.key === key)
      if (!entry) return line(booked, false, rule.desc)
      const note = `本期为手工录入，不进入账簿。账面金额为 ${toYuan(booked).toFixed(2)}，录入该金额即恢复自动取数。`
      return line(entry.amount, false, `${rule.desc}\n${note}`)
    })

  const statements = {
    pl: statement(PROFIT_AND_LOSS),
    bs_a: statement(ASSETS),
    bs_l: statement(LIABILITIES, ASSETS.length + 1),
    cf: statement(CASH_FLOW),
  }
  const diff = amountOf('assets') - amountOf('debts_equity')
  const cashOpen = sum(CASH_SUBJECTS, (code) => balances.get(code)!.open)
  const cashEnd = cashOpen + amountOf('cf_net')
  return {
    period,
    ...statements,
    balanced: diff === 0,
    diff: toYuan(diff),
    cash_match: cashEnd === amountOf('cash'),
    cash_open: toYuan(cashOpen),
    cash_net: toYuan(amountOf('cf_net')),
    cash_end: toYuan(cashEnd),
    cash_bs: toYuan(amountOf('cash')),
  }
}

function bookedAmount(rule: Extract<LineRule, { codes: unknown }>, balances: Map<string, Balance>) {
  return sum(rule.codes, (code) => rule.figure(balances.get(code)!))
}
