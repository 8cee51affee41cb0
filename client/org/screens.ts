import type { Hooks } from '../shell/session/hooks'
import { SESSION } from '../shell/session/session'
import { syncEmployees } from './people/employees'

export const screens = {
  vBackup: () => import('./protection/data-export'),
  vChatRecords: () => import('./protection/chat-records'),
  vCloudBackup: () => import('./protection/cloud-backup'),
  vFileCenter: () => import('./protection/chat-records'),
  vMyFiles: () => import('./protection/my-files'),
  vNewChat: () => import('./people/address-book'),
  vMemberDetail: () => import('./people/members'),
  vMemberEdit: () => import('./people/members'),
  vEmpTags: () => import('./people/employee-tags'),
  vInvitePage: () => import('./invitations/invitations'),
  vPendingPage: () => import('./invitations/invitations'),
  vJoinInvite: () => import('./invitations/joining'),
  vOrg: () => import('./departments/org-chart'),
  vDeptContacts: () => import('./departments/org-chart'),
  vOrgMgr: () => import('./departments/org-editor'),
  vDeptHeadSet: () => import('./departments/department-heads'),
  vAccount: () => import('./accounts/accounts'),
  vAcctNew: () => import('./accounts/account-form'),
  vAccAdd: () => import('./accounts/account-form'),
  vPermMatrix: () => import('./accounts/permission-matrix'),
  vPerm: () => import('./accounts/roles'),
  vSecurity: () => import('./protection/security-centre'),
  vAuditLog: () => import('./protection/audit-log'),
  vPermissions: () => import('./protection/device-permissions'),
}

export const hooks: Hooks = {
  early: [syncEmployees],
  late: [
    async () => (await import('./departments/departments')).loadDepts(),
    async () => SESSION?.user.mustChange && (await import('./accounts/passwords')).replaceInitialPassword(),
  ],
}
