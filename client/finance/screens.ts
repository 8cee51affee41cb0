import { costingScreens } from './costing/screens'

export const screens = {
  ...costingScreens,
  vBudgetDetail: '预算明细',
  vBudgetReq: '预算申请',
  vCost: '费控中心',
  vInvoiceLedger: '发票台账',
  vItems: '费用项目',
}
