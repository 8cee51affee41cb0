import type { Hooks } from '../../shell/hooks'

export const screens = {
  vFlowChartByType: '审批流程图',
  vApprPerm: '审批编辑权限',
  vApprSettings: '审批设置',
  vCondMgr: '条件审批设置',
  vFlowConfig: '审批设置',
  vTplManage: '审批模板管理',
}

export const hooks: Hooks = { bars: [async () => (await import('./business-lists')).bizLoadAll()] }
