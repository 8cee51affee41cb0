import type { Hooks } from '../../shell/session/hooks'

export const screens = {
  vErp: () => import('./home'),
  openOrder: () => import('./order'),
  vQuote: () => import('./calculator'),
  vQuoteList: () => import('./quote-list'),
  openCustomers: () => import('./customers/list'),
  vCustomerDetail: () => import('./customers/detail'),
  vCustomerNew: () => import('./customers/forms'),
  vCustomerEdit: () => import('./customers/forms'),
  vSales: () => import('./desk/hub'),
  vShipNew: () => import('./desk/shipment'),
  vPayNew: () => import('./desk/payment'),
  vAging: () => import('./desk/ageing'),
  vSalesPerf: () => import('./desk/performance'),
  vInvoices: () => import('./desk/invoices'),
  vInvNew: () => import('./desk/invoices'),
  vRecon: () => import('./desk/reconciliation'),
  vChain: () => import('./chain/home'),
  vAR: () => import('./receivables'),
  vMRP: () => import('./mrp'),
}

export const hooks: Hooks = { bars: [async () => (await import('./quote-params')).quoteParams()] }
