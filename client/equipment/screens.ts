export const screens = {
  vDevFix: '设备报修',
  vDevices: '设备点检与故障',
  vEnergy: '能耗管理',
  vEquipHome: '生产设备管理',
  vInspect: '日常巡检',
  vInspectLog: '巡检记录',
  vInspectPlan: '巡检计划',
  vOEE: 'OEE 看板',
  vPlanEdit: '巡检点设置',
  vQCHome: '生产质检',
  vRectify: '整改单跟踪',
  vTplMgr: '巡检单类型',
}
