/*
 * Joins the route maps of the ledger's parts into one type; it has only types, so nothing of it
 * remains at run time.
 */
import type { AlikeApi } from './alike'
import type { AssetsApi } from './assets'
import type { VouchersApi } from './vouchers'
import type { ReportsApi } from './reports'
import type { OpeningsApi } from './openings'
import type { FinanceInvoicesApi } from './invoices'
import type { ShopBooksApi } from './shop-books'
import type { StockValueApi } from './stock-value'

/**
 * Two parts that declare the same route with different types don't compile here.
 */
export interface LedgerApi
  extends
    VouchersApi,
    AlikeApi,
    ReportsApi,
    OpeningsApi,
    AssetsApi,
    FinanceInvoicesApi,
    StockValueApi,
    ShopBooksApi {}
