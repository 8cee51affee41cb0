export const screens = {
  vDevices: () => import('./devices/upkeep/checks'),
  vDevCheck: () => import('./devices/upkeep/checks'),
  vDevFix: () => import('./devices/upkeep/repairs'),
  vFixAssign: () => import('./devices/upkeep/repairs'),
  vSpares: () => import('./devices/upkeep/repairs'),
  vMaintPlans: () => import('./devices/upkeep/maintenance'),

  vEquipHome: () => import('./devices/home'),
  vEquipBoard: () => import('./devices/status-board'),
  vEquipDetail: () => import('./devices/ledger/device'),
  vEquipNew: () => import('./devices/ledger/form'),
  vEquipEdit: () => import('./devices/ledger/form'),
  vEquipQR: () => import('./devices/ledger/labels'),
  vFaultKB: () => import('./devices/upkeep/knowledge'),

  vEquipEnergy: () => import('./devices/reports/estimates'),
  vOEELegacy: () => import('./devices/reports/estimates'),
  vRepairStats: () => import('./devices/reports/costs'),
  vMaintStats: () => import('./devices/reports/costs'),
  vAssetRpt: () => import('./devices/reports/costs'),

  vEnergy: () => import('./boards/energy'),
  vOEE: () => import('./boards/oee'),

  vInspect: () => import('./patrols/tasks'),
  vInspectDetail: () => import('./patrols/tasks'),
  vRectify: () => import('./patrols/findings'),
  vInspectLog: () => import('./patrols/findings'),
  vInspectPlan: () => import('./patrols/plan'),
  vPlanEdit: () => import('./patrols/plan'),
  vPlanUsers: () => import('./patrols/plan'),
  vTplMgr: () => import('./patrols/plan'),

  vQCHome: () => import('./quality/log'),
  vQCInsp: () => import('./quality/inspections'),
  vAIQC: () => import('./quality/board'),
}
