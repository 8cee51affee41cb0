/**
 * Leads from each screen's name to a function that loads the screen's module by dynamic import
 * when called.
 */
export const screens = {
  shImportOpen: () => import('./shop/catalogue/import'),
  shWizard: () => import('./shop/wizard'),
  vISV: () => import('./operator'),
  vOEM: () => import('./toll-work'),
  vPortal: () => import('./inquiries'),
  vShop: () => import('./shop/back-office'),
  vShopPlat: () => import('./shop/marketplaces/marketplaces'),
  vStore: () => import('./branches'),
}
