import { deviceScreens } from './devices/screens'

export const screens = {
  ...deviceScreens,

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
