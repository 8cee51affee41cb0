/*
 * Ties each screen's name to a function that imports its module, so the code of a page is loaded
 * only when the page is wanted. Where one module has several screens, screensOf takes the import
 * once, with the names in one text parted by blanks.
 */
import { screensOf } from '../shell/routing/screens-of'
export const screens = {
  vWms: () => import('./stock/home'),
  ...screensOf(() => import('./stock/warehouses'), 'vWarehouses vWhDetail vWhNew vWhStacks'),
  ...screensOf(() => import('./stock/in-out'), 'vWInOut vWNewDoc'),
  vWMove: () => import('./stock/transfers'),
  vWhCheck: () => import('./stock/counts'),
  vReplenish: () => import('./stock/replenishment'),
  vStockTurn: () => import('./stock/turnover'),
  vStock: () => import('./stock/ledger'),
  ...screensOf(() => import('./materials/master'), 'vMaterials vMatCat vMatDetail'),
  ...screensOf(() => import('./materials/forms'), 'vMatNew vMatEdit'),
  vPriceTrend: () => import('./materials/price-trend'),
  ...screensOf(() => import('./logistics/carriers'), 'vLogiHome vLogiVendorNew'),
  vLogiOrderNew: () => import('./logistics/new-shipment'),
  ...screensOf(() => import('./logistics/shipments'), 'vLogiOrders vLogiOrderDetail'),
  vFreightHome: () => import('./logistics/freight'),
  vInvBatch: () => import('./batches'),
}
