/*
 * Maps the names of the screens to functions that import their modules, so that a module is asked
 * for only when its function is called. Where one module draws several screens, `screensOf` takes
 * their names in one string, separated by spaces.
 */
import { screensOf } from '../../shell/routing/screens-of'
export const screens = {
  vEntityAdmin: () => import('./archive/list'),
  vEntityDetail: () => import('./archive/detail'),
  entityEdit: () => import('./archive/edit'),
  vVisitNew: () => import('./archive/visits'),
  ...screensOf(() => import('./archive/products'), 'vProductNew vProductEdit'),
  ...screensOf(() => import('./contracts/forms'), 'vContractNew vContractEdit'),
  ...screensOf(() => import('./contracts/ledger'), 'vContracts vContractsDue'),
  vContractDetail: () => import('./contracts/detail'),
  vContractsHub: () => import('./contracts/hub'),
  vContractHome: () => import('./contracts/register'),
  vCtrReview: () => import('./contracts/check'),
  ...screensOf(() => import('./contracts/reviews'), 'vCtrReviewList vCtrReviewDetail'),
  vCtrFlowSet: () => import('./contracts/review-flow'),
  vCRM: () => import('./crm/home'),
  vCrmCustomers: () => import('./crm/credit'),
}
