export interface CostConfig {
  wizard_done: boolean
}

export interface FinanceApi {
  /** Without `config`, the company has no cost accounting to set up. */
  'GET /cost/config': { data: { config?: CostConfig } }
}
