/*
 * Maps screen names to functions that import their modules on demand, joins in the costing and
 * expense screens, and supplies a bar hook that loads likewise.
 */
import type { Hooks } from '../shell/session/hooks'
import { costingScreens } from './costing/screens'
import { expenseScreens } from './expenses/screens'

export const screens = {
  vFinReport: () => import('./ledger/report'),
  vFinHealth: () => import('./ledger/health'),
  vFinAssets: () => import('./ledger/assets'),
  vFinInvoices: () => import('./ledger/invoices'),
  ...costingScreens,
  ...expenseScreens,
}

export const hooks: Hooks = {
  bars: [async () => (await import('./costing/first-set-up')).offerSetUp()],
}
