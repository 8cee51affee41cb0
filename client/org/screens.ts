export const screens = {
  vNewChat: () => import('./address-book'),
  vMemberDetail: () => import('./members'),
  vMemberEdit: () => import('./members'),
  vEmpTags: () => import('./employee-tags'),
  vInvitePage: () => import('./invitations'),
  vPendingPage: () => import('./invitations'),
  vJoinInvite: () => import('./joining'),
  vOrg: () => import('./org-chart'),
  vDeptContacts: () => import('./org-chart'),
  vOrgMgr: () => import('./org-editor'),
  vDeptHeadSet: () => import('./org-editor'),
}
