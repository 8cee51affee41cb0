/*
 * Maps the name of each equipment screen to a function that imports its module. The imports are
 * dynamic, so a module is loaded when one of its screens is first needed. Where one module has
 * several screens, `screensOf` takes their names in one string, separated by spaces. Navigation
 * such as `show('vQCHome')` uses these names, so renaming a screen means changing its callers too.
 */
import { screensOf } from '../shell/routing/screens-of'
export const screens = {
  ...screensOf(() => import('./devices/upkeep/checks'), 'vDevices vDevCheck'),
  ...screensOf(() => import('./devices/upkeep/repairs'), 'vDevFix vFixAssign vSpares'),
  vMaintPlans: () => import('./devices/upkeep/maintenance'),

  vEquipHome: () => import('./devices/home'),
  vEquipBoard: () => import('./devices/status-board'),
  vEquipDetail: () => import('./devices/ledger/device'),
  ...screensOf(() => import('./devices/ledger/form'), 'vEquipNew vEquipEdit'),
  vEquipQR: () => import('./devices/ledger/labels'),
  vFaultKB: () => import('./devices/upkeep/knowledge'),

  ...screensOf(() => import('./devices/reports/estimates'), 'vEquipEnergy vOEELegacy'),
  ...screensOf(() => import('./devices/reports/costs'), 'vRepairStats vMaintStats vAssetRpt'),

  vEnergy: () => import('./boards/energy'),
  vOEE: () => import('./boards/oee'),

  ...screensOf(() => import('./patrols/tasks'), 'vInspect vInspectDetail'),
  ...screensOf(() => import('./patrols/findings'), 'vRectify vInspectLog'),
  ...screensOf(() => import('./patrols/plan'), 'vInspectPlan vPlanEdit vPlanUsers vTplMgr'),

  vQCHome: () => import('./quality/log'),
  vQCInsp: () => import('./quality/inspections'),
  vAIQC: () => import('./quality/board'),
}
