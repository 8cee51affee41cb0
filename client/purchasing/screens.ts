/*
 * Ties the screen names that `show` and `to` are given to functions that import the modules behind
 * them. The imports are dynamic, so a module's code is requested when its function runs, not when
 * this table is loaded.
 */
import { screensOf } from '../shell/routing/screens-of'
export const screens = {
  ...screensOf(() => import('./vendors/list'), 'vVendors vVendorDetail'),
  ...screensOf(() => import('./vendors/forms'), 'vVendorNew vVendorEdit'),
  ...screensOf(() => import('./orders/orders'), 'vPurchases vPoNew'),
  ...screensOf(() => import('./orders/arrivals'), 'vPoQC vReturnDeal'),
  ...screensOf(() => import('./vendors/comparisons'), 'vQCTrend vPriceCompare vVendorRating'),
  ...screensOf(() => import('./quotations/quotations'), 'vQuotation vQuoNew'),
  ...screensOf(() => import('./quotations/requests'), 'vRfqHome vRfqDetail vRfqNew'),

  vPurchase: () => import('./hub/home'),
  vPoDetail: () => import('./hub/order'),
  vInbDetail: () => import('./hub/inbound'),
  ...screensOf(() => import('./hub/statements'), 'vSupAccount vSupDetail'),

  ...screensOf(() => import('./market/market'), 'vMarketHome vMarketDetail vMarketCustom'),
}
