/*
 * Maps screen names to functions that import the module behind each one, so listing a screen here
 * loads none of its code. `screensOf` takes one loader for several names, given as a single string
 * with spaces between them.
 */
import { screensOf } from '../../shell/routing/screens-of'
import type { Hooks } from '../../shell/session/hooks'

export const screens = {
  vErp: () => import('./home'),
  openOrder: () => import('./order'),
  vQuote: () => import('./calculator'),
  vQuoteList: () => import('./quote-list'),
  openCustomers: () => import('./customers/list'),
  vCustomerDetail: () => import('./customers/detail'),
  ...screensOf(() => import('./customers/forms'), 'vCustomerNew vCustomerEdit'),
  vSales: () => import('./desk/hub'),
  vShipNew: () => import('./desk/shipment'),
  vPayNew: () => import('./desk/payment'),
  vAging: () => import('./desk/ageing'),
  vSalesPerf: () => import('./desk/performance'),
  ...screensOf(() => import('./desk/invoices'), 'vInvoices vInvNew'),
  vRecon: () => import('./desk/reconciliation'),
  vChain: () => import('./chain/home'),
  vAR: () => import('./receivables'),
  vMRP: () => import('./mrp'),
}

/**
 * The import stands inside the hook, so `quote-params` is loaded when the hook first runs.
 */
export const hooks: Hooks = { bars: [async () => (await import('./quote-params')).quoteParams()] }
