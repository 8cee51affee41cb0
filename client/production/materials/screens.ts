/*
 * Maps screen names to functions that import their modules on demand, so nothing is loaded through
 * this map until a loader is called. A module with one screen has its own loader; where several
 * share a module, screensOf takes one loader and their names in a string separated by spaces.
 */
import { screensOf } from '../../shell/routing/screens-of'
export const screens = {
  vLineMap: () => import('./running/line-map'),
  ...screensOf(() => import('./running/downtime'), 'vStepAction vDowntime'),
  vMatAudit: () => import('./usage/audits'),
  ...screensOf(() => import('./usage/usage'), 'vMatTime vMatSpecEdit'),
  ...screensOf(() => import('./running/line-costs'), 'vLineTotal vMatCost'),
  ...screensOf(() => import('./usage/supply'), 'vMatPick vMatAlert vMatRate'),

  ...screensOf(() => import('./assembly/line-side'), 'vLineWork vSemiIn vSemiLedger'),
  ...screensOf(() => import('./assembly/assembly'), 'vAsmLine vAsmNew'),
  ...screensOf(() => import('./assembly/routings'), 'vAsmSetup vAsmEdit'),
  vAsmReport: () => import('./assembly/report'),
  ...screensOf(() => import('./recipes/unit-costs'), 'vSemiCost vFgCost'),

  ...screensOf(() => import('./recipes/recipes'), 'vBOM vPickBOM'),
  vCostStruct: () => import('./recipes/cost-structure'),
  ...screensOf(() => import('./usage/lots'), 'vLotExpiry vLotDeal'),
}
