import type { LedgerApi } from './ledger'

export interface CostConfig {
  wizard_done: boolean
}

export interface FinanceApi extends LedgerApi {
  /** Without `config`, the company has no cost accounting to set up. */
  'GET /cost/config': { data: { config?: CostConfig } }
}
