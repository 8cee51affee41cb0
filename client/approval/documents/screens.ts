export const screens = {
  vApprovalChat: '审批通知',
  vApprovalCenter: '审批中心',
  vApprovalDash: () => import('./dashboard'),
  vDocDetail: '单据详情',
  vDocTrace: () => import('./trace/trace'),
  vMyDocs: '我的申请',
  vNewDoc: () => import('./filing/launcher'),
  vNewDocForm: () => import('./filing/new-document'),
  vApprHistory: () => import('./filing/history'),
}
