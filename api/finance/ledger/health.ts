/** What the data health screen tells. */

export type HealthAction =
  | 'openingImport'
  | 'vFinReport'
  /** The page of vouchers. */
  | 'vouchers'
  | 'vFinAssets'
  | 'vFinInvoices'
  | 'vAR'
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
}

export interface Health {
  score: number
  level: string
  done: number
  total: number
  items: HealthCheck[]
}

export interface HealthApi {
  'GET /fin/health': { data: Health }
}
