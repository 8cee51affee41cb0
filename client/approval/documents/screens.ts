export const screens = {
  vApprovalChat: '审批通知',
  vApprovalCenter: '审批中心',
  vApprovalDash: '效率诊断',
  vDocTrace: '单据追溯',
  vMyDocs: '我的申请',
  vNewDoc: '发起审批',
}
