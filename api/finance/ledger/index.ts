import type { AssetsApi } from './assets'
import type { HealthApi, OpeningsApi, ReportsApi, VouchersApi } from './books'
import type { FinanceInvoicesApi } from './invoices'

export interface LedgerApi
  extends VouchersApi, ReportsApi, OpeningsApi, HealthApi, AssetsApi, FinanceInvoicesApi {}
