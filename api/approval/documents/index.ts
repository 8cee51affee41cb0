/*
 * Merges the endpoint maps of the document modules into one interface; two maps that type the same
 * route differently won't compile.
 */
import type { DashboardApi } from './dashboard'
import type { DecisionsApi, RemindersApi } from './decisions'
import type { FilingApi } from './filing'
import type { InvoicesApi } from './invoices'
import type { OverviewsApi } from './overviews'

export interface ApprovalDocumentsApi
  extends FilingApi, DecisionsApi, RemindersApi, OverviewsApi, InvoicesApi, DashboardApi {}
