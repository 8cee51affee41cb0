/**
 * Maps each view name to a dynamic import, so a screen's module loads when its function is called.
 */
export const expenseScreens = {
  vBudgetDetail: () => import('./budget-detail'),
  vBudgetReq: () => import('./requests'),
  vCost: () => import('./hub'),
  vExpenseStat: () => import('./statistics'),
  vInvoiceLedger: () => import('./invoice-ledger'),
  vItems: () => import('./items'),
}
