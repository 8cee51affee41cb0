export const screens = {
  vDevices: () => import('./devices/checks'),
  vDevCheck: () => import('./devices/checks'),
  vDevFix: () => import('./devices/repairs'),
  vFixAssign: () => import('./devices/repairs'),
  vSpares: () => import('./devices/repairs'),
  vMaintPlans: () => import('./devices/maintenance'),

  vEquipHome: () => import('./devices/home'),
  vEquipBoard: () => import('./devices/home'),
  vEquipDetail: () => import('./devices/detail'),
  vEquipNew: () => import('./devices/form'),
  vEquipEdit: () => import('./devices/form'),
  vEquipQR: () => import('./devices/labels'),
  vFaultKB: () => import('./devices/knowledge'),

  vEquipEnergy: () => import('./devices/estimates'),
  vOEELegacy: () => import('./devices/estimates'),
  vRepairStats: () => import('./devices/reports'),
  vMaintStats: () => import('./devices/reports'),
  vAssetRpt: () => import('./devices/reports'),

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
