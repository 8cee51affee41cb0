import type { Hooks } from '../../shell/hooks'

export const screens = {
  vApprSettings: () => import('./settings'),
  vApprPerm: () => import('./edit-rights'),
  vFlowConfig: () => import('./gallery'),
  vTplManage: () => import('./templates/lists'),
  vFTpl: () => import('./templates/lists'),
  vFTplEdit: () => import('./templates/fields'),
  vCondMgr: () => import('./classic/summaries'),
  vFlowDesign: () => import('./classic/designer'),
  vNodeEdit: () => import('./classic/node-editor'),
  vFlowChartByType: () => import('./classic/chart'),
  vFlowHistory: () => import('./classic/history'),
  vFlowDiff: () => import('./classic/history'),
  vFlowStats: () => import('./classic/statistics'),
  vFreeDoc: () => import('./free/designer'),
  vFreeFill: () => import('./free/filling'),
}

export const hooks: Hooks = { bars: [async () => (await import('./business-lists')).bizLoadAll()] }
