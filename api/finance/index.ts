import type { CostingApi } from './costing'

export interface FinanceApi extends CostingApi {}
