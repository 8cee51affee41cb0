/** Vouchers and what follows from them. Amounts are yuan here; the back end keeps whole cents. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Filled, type Saving, Text } from '../../schemas'
import { Period, Typed } from './fields'
import type { VoucherSource } from './sources'

export interface Voucher {
  id: number
  vno: string
  vdate: string
  source: VoucherSource
  summary: string
  attach: number
  items: { subject_code: string; subject_name: string; debit: number; credit: number }[]
  debit: number
  credit: number
  balanced: boolean
}

export const VoucherFields = Type.Object({
  vdate: Text('凭证日期', 10),
  attach: Typed('附件张数'),
  summary: Text('摘要', 200),
  items: Type.Array(Type.Object({ code: Filled('科目', 20), debit: Typed('借方'), credit: Typed('贷方') }), {
    maxItems: 200,
    title: '分录',
  }),
})
export type VoucherFields = Static<typeof VoucherFields>

export const NewVoucher = Type.Object({
  /** Counts only without `vdate`: the voucher is then dated the period's first day. */
  period: Period,
  ...VoucherFields.properties,
})
export type NewVoucher = Static<typeof NewVoucher>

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
}

export const OpeningText = Type.Object({ text: Text('期初余额', 200_000), replace: Type.Boolean() })

export interface OpeningTotals {
  debit_total: number
  credit_total: number
  balanced: boolean
  diff: number
}

export type HealthAction =
  | 'openingImport'
  | 'vFinReport'
  | 'vFinAssets'
  | 'vFinInvoices'
  | 'vInitWiz'
  | 'vCostSheet'
  | 'vCostWo'
  | 'vItems'

export interface HealthCheck {
  mod: string
  name: string
  hint: string
  state: 'ok' | 'part' | 'na' | 'missing'
  action: HealthAction
  actionName: string
}

export interface Health {
  score: number
  level: string
  done: number
  total: number
  items: HealthCheck[]
}

export interface VouchersApi {
  'GET /fin/subjects': { data: { list: { code: string; name: string }[] } }
  'POST /fin/subject/init': { data: { total: number } }
  /** `?period=` */
  'GET /fin/voucher/list': { data: { list: Voucher[] } }
  'POST /fin/voucher': { body: Saving<ById, NewVoucher>; data: ById & { vno: string } }
  'POST /fin/voucher/del': { body: ById; data: null }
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

export interface OpeningsApi {
  'GET /fin/opening/list': {
    data: OpeningTotals & { list: { code: string; debit: number; credit: number }[] }
  }
  /** The totals are those of all opening balances after the import. */
  'POST /fin/opening/import': {
    body: Static<typeof OpeningText>
    data: OpeningTotals & { imported: number; missed: number; miss_list: string[] }
  }
}

export interface HealthApi {
  'GET /fin/health': { data: Health }
}
