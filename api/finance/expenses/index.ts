/*
 * Joins the route maps of budgets, claims and reimbursements into one type for `FinanceApi`.
 */
import type { BudgetRequestsApi, BudgetsApi, ItemsApi } from './budgets'
import type { ClaimsApi } from './claims'
import type { LedgerApi, ReimbursementsApi } from './reimbursements'

export interface ExpensesApi
  extends BudgetsApi, BudgetRequestsApi, ItemsApi, ClaimsApi, ReimbursementsApi, LedgerApi {}
