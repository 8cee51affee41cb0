/**
 * What is stored of payslips. Until a slip is paid, that is only what people typed on it: its figures are reckoned
 * whenever it is read.
 */
import { states } from '../../base/database'
import { type Figures, type Reckoned, taxable, type Typed } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { type InCompany, list } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'

export const payslipsTables = madeIn(
  2,
  // The year's tax goes by the sums of `taxable` and `tax` that were paid.
  `create table payslips (
    company bigint not null, month text not null, emp text not null, st text not null, data text not null,
    taxable double precision not null default 0, tax double precision not null default 0,
    primary key (company, month, emp));
  create index payslips_by_person on payslips (company, emp, month)`,
)

export const CALCULATIONS = list('salaryCalcs', {
  key: 'no',
  read: { role: 'admin', module: 'hr' },
  at: ({ month }) => month,
})

export interface FixedSlip extends Payslip {
  typed: Typed
  /** What the month's work came to as somebody typed over it. */
  facts?: Pick<Figures, 'base' | 'ot' | 'perf'>
}
/** Where somebody has typed its 加班费, it says how many hours that pays. */
type OpenSlip = Omit<FixedSlip, keyof Reckoned> & Pick<Reckoned, 'otH'>
export type KeptSlip = FixedSlip | OpenSlip

/** It isn't paid yet. */
export const isOpen = ({ st }: Pick<Payslip, 'st'>) => !PAYSLIP_STATES[st].paid
/** Its figures hold. The others are reckoned. */
export const isPaid = (slip: KeptSlip): slip is FixedSlip => !isOpen(slip)

interface Months {
  /** All from this month on. */
  from: string
  before?: string
  /** Only this employee's. */
  no?: string
}

/** What is stored of slips, oldest first. */
export async function keptSlips({ sql, session }: InCompany, { from, before = '9999', no }: Months) {
  const rows =
    no === undefined
      ? await sql<{ data: string }>`select data from payslips
          where company = ${session.company} and month >= ${from} and month < ${before} order by month`
      : await sql<{ data: string }>`select data from payslips
          where company = ${session.company} and emp = ${no} and month >= ${from} and month < ${before} order by month`
  return rows.map(({ data }): KeptSlip => JSON.parse(data))
}

/** Stores a slip with its figures. Until it is paid, these are only what was typed. */
export async function keepSlip({ sql, session }: InCompany, slip: KeptSlip) {
  const paid = isPaid(slip) ? { taxable: taxable(slip), tax: slip.tax } : { taxable: 0, tax: 0 }
  const { month, no: emp, st } = slip
  const columns = { st, ...paid, data: JSON.stringify(isPaid(slip) ? slip : withoutFigures(slip)) }
  await putRow(sql, 'payslips', { company: session.company, month, emp }, columns)
}

function withoutFigures({ no, name, dept, pos, month, st, note, typed, facts, otH }: OpenSlip): OpenSlip {
  const hours = typed.ot === undefined ? undefined : otH
  return { no, name, dept, pos, month, st, paidAt: '', confirmAt: '', note, typed, facts, otH: hours }
}

/** What each employee was paid from a month on and before another, and in which months, by their numbers. */
export async function paidBetween({ sql, session }: InCompany, from: string, before: string) {
  const rows = await sql<{ no: string; months: string; taxable: number; tax: number }>`
    select emp as no, string_agg(month, ' ' order by month) as months, sum(taxable) as taxable, sum(tax) as tax
    from payslips where company = ${session.company} and month >= ${from} and month < ${before}
      and st in ${states(PAYSLIP_STATES, 'paid')}
    group by emp`
  return new Map(rows.map((row) => [row.no, row]))
}
