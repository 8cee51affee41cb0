/** What the data health screen tells. */
import type { SubjectCode } from './subjects'

export type HealthAction =
  | 'openingImport'
  | 'openingBills'
  | 'vFinReport'
  /** The page of vouchers. */
  | 'vouchers'
  | 'alikeVouchers'
  | 'vFinAssets'
  | 'depreciation'
  | 'vFinInvoices'
  | 'vAR'
  | 'vSalary'
  | 'vWms'
  | 'vInitWiz'
  | 'vCostSheet'
  | 'vCostWo'
  | 'vItems'
  | 'stockGap'
  | 'shops'
  | 'tollFees'

export interface HealthCheck {
  mod: string
  name: string
  hint: string
  state: 'ok' | 'part' | 'na' | 'missing'
  action: HealthAction
  actionName: string
  /** The month whose books lack it, where only one is meant. */
  period?: string
  /** It settles this once the accountant has saved it. */
  voucher?: ProposedVoucher
}

export interface ProposedVoucher {
  vdate: string
  summary: string
  items: { code: SubjectCode; debit: number; credit: number }[]
}

export interface Health {
  score: number
  level: string
  done: number
  total: number
  items: HealthCheck[]
}

/** What a customer has got without an order, and nobody has entered as a receivable. */
export interface Unbilled {
  party: string
  cus: string
  amount: number
}

export interface HealthApi {
  'GET /fin/health': { data: Health }
  'GET /fin/unbilled': { data: Unbilled[] }
}
