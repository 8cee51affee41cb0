/*
 * Ties the names of the organisation's screens to the modules that draw them, and lists the work
 * to be done around the start of a session. The screens are given as functions around a dynamic
 * import, so a module is fetched when its loader is called and not along with this one.
 */
import { screensOf } from '../shell/routing/screens-of'
import type { Hooks } from '../shell/session/hooks'
import { SESSION } from '../shell/session/session'
import { syncEmployees } from './people/employees'

/**
 * Where one module draws several screens, screensOf takes one loader and the names separated by
 * spaces. A name here has to match the one passed to show.
 */
export const screens = {
  vBackup: () => import('./protection/data-export'),
  ...screensOf(() => import('./protection/chat-records'), 'vChatRecords vFileCenter'),
  vCloudBackup: () => import('./protection/cloud-backup'),
  vMyFiles: () => import('./protection/my-files'),
  vNewChat: () => import('./people/address-book'),
  ...screensOf(() => import('./people/members'), 'vMemberDetail vMemberEdit'),
  vEmpTags: () => import('./people/employee-tags'),
  ...screensOf(() => import('./invitations/invitations'), 'vInvitePage vPendingPage'),
  vJoinInvite: () => import('./invitations/joining'),
  ...screensOf(() => import('./departments/org-chart'), 'vOrg vDeptContacts'),
  vOrgMgr: () => import('./departments/org-editor'),
  vDeptHeadSet: () => import('./departments/department-heads'),
  vAccount: () => import('./accounts/accounts'),
  ...screensOf(() => import('./accounts/account-form'), 'vAcctNew vAccAdd'),
  vPermMatrix: () => import('./accounts/permission-matrix'),
  vPerm: () => import('./accounts/roles'),
  vSecurity: () => import('./protection/security-centre'),
  vAuditLog: () => import('./protection/audit-log'),
  vPermissions: () => import('./protection/device-permissions'),
}

/**
 * The early hook needs its module at once, hence the static import above. The late ones import
 * theirs when they run, and the password module is fetched only if the user must change the
 * initial password.
 */
export const hooks: Hooks = {
  early: [syncEmployees],
  late: [
    async () => (await import('./departments/departments')).loadDepts(),
    async () => SESSION?.user.mustChange && (await import('./accounts/passwords')).replaceInitialPassword(),
  ],
}
