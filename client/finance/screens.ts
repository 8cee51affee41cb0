import { expenseScreens } from './expenses/screens'

export const screens = {
  ...expenseScreens,
  vCostSheet: '成本核算',
  vFinAssets: '固定资产',
  vFinHealth: '数据体检',
  vFinInvoices: '发票管理',
  vFinReport: '财务报表',
  vInitWiz: '成本核算初始化',
}
