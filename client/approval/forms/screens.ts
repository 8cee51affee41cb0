export const screens = {
  vApprPerm: '审批编辑权限',
  vCondMgr: '条件审批设置',
  vFlowConfig: '审批设置',
  vTplManage: '审批模板管理',
  vFlowInfo: '审批流详情',
}
