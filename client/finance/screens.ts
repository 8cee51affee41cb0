export const screens = {
  vFinReport: () => import('./ledger/report'),
  vFinHealth: () => import('./ledger/health'),
  vFinAssets: () => import('./ledger/assets'),
  vFinInvoices: () => import('./ledger/invoices'),
  vCostSheet: '成本核算',
  vBudgetDetail: '预算明细',
  vBudgetReq: '预算申请',
  vCost: '费控中心',
  vInitWiz: '成本核算初始化',
  vInvoiceLedger: '发票台账',
  vItems: '费用项目',
}
