/** The three statements, the trial balance and each subject's ledger, in yuan. */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Filled } from '../../schemas'
import { Period } from './fields'

export interface StatementLine {
  key: string
  row: number
  name: string
  value: number
  bold: boolean
  /** It follows from other lines and takes no manual amount. */
  calc: boolean
  desc: string
  formula?: string
}

export interface Report {
  period: string
  pl: StatementLine[]
  bs_a: StatementLine[]
  bs_l: StatementLine[]
  cf: StatementLine[]
  balanced: boolean
  diff: number
  cash_match: boolean
  cash_open: number
  cash_net: number
  cash_end: number
  cash_bs: number
}

/** A line of a month's statements, and the amount that was entered for it by hand. */
export const LineOfPeriod = Type.Object({ period: Period, key: Filled('项目', 40) })
export const Entry = Type.Object({ amount: Type.Number({ title: '金额' }) })
type Entry = Static<typeof Entry>

/** Balances are stated on the subject's normal side, so a negative one is a reverse balance. */
export interface Trial {
  list: { code: string; name: string; open: number; debit: number; credit: number; end: number }[]
  total: { debit: number; credit: number }
  balanced: boolean
}

export interface SubjectLedger {
  code: string
  name: string
  open: number
  list: { vno: string; vdate: string; summary: string; debit: number; credit: number; bal: number }[]
  end: number
  /** Of a debt, what each party owes or is owed; of the taxes, what each is. What says neither has an empty name. */
  parts: { name: string; open: number; debit: number; credit: number; end: number }[]
}

export interface ReportsApi {
  /** This month first, then the months with vouchers, newest first. */
  'GET /fin/periods': { data: { list: { period: string }[] } }
  /** `?period=` */
  'GET /fin/report': { data: Report }
  'POST /fin/entry': { body: Editing<Static<typeof LineOfPeriod>, Entry>; data: null }
  /** `?period=` */
  'GET /fin/trial': { data: Trial }
  /** `?period=&code=` */
  'GET /fin/ledger': { data: SubjectLedger }
}
