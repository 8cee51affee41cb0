/*
 * Gathers the route maps of ledger, costing and expenses.
 */
import type { CostingApi } from './costing'
import type { ExpensesApi } from './expenses'
import type { LedgerApi } from './ledger'

export interface FinanceApi extends LedgerApi, CostingApi, ExpensesApi {}
