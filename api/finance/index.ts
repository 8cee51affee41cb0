import type { ExpensesApi } from './expenses'

export interface CostConfig {
  wizard_done: boolean
}

export interface FinanceApi extends ExpensesApi {
  /** Without `config`, the company has no cost accounting to set up. */
  'GET /cost/config': { data: { config?: CostConfig } }
}
