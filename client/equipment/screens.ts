export const screens = {
  vDevFix: '设备报修',
  vDevices: '设备点检与故障',
  vEnergy: '能耗管理',
  vEquipHome: '生产设备管理',
  vOEE: 'OEE 看板',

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
