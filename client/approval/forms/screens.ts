/*
 * Maps the name of each approval design screen to a function that imports its module when called,
 * so that this table itself loads none of them; a module with two screens is entered through
 * `screensOf`, its names in one string.
 */
import { screensOf } from '../../shell/routing/screens-of'
export const screens = {
  vApprSettings: () => import('./settings'),
  vApprPerm: () => import('./edit-rights'),
  vFlowConfig: () => import('./gallery'),
  ...screensOf(() => import('./templates/lists'), 'vTplManage vFTpl'),
  vFTplEdit: () => import('./templates/fields'),
  vCondMgr: () => import('./classic/summaries'),
  vFlowDesign: () => import('./classic/designer'),
  vNodeEdit: () => import('./classic/node-editor'),
  vFlowChartByType: () => import('./classic/chart'),
  ...screensOf(() => import('./classic/history'), 'vFlowHistory vFlowDiff'),
  vFlowStats: () => import('./classic/statistics'),
  vFreeDoc: () => import('./free/designer'),
  vFreeFill: () => import('./free/filling'),
}
