import { deviceScreens } from './devices/screens'

export const screens = {
  ...deviceScreens,
  vInspect: '日常巡检',
  vInspectLog: '巡检记录',
  vInspectPlan: '巡检计划',
  vPlanEdit: '巡检点设置',
  vQCHome: '生产质检',
  vRectify: '整改单跟踪',
  vTplMgr: '巡检单类型',
}
