import type { Hooks } from '../shell/hooks'
import { state } from '../shell/state'

export const screens = {
  vInstall: () => import('./install-guide'),
  vMine: () => import('./mine'),
  vMyDevices: () => import('./my-devices'),
  vEditProfile: () => import('./profile'),
  vAbout: () => import('./about'),
  vRealname: () => import('./real-name'),
  vFace: () => import('./face-capture'),
  vCompanySet: () => import('./company-settings'),
  vCompanyVerify: () => import('./company-verification'),
  vEnterpriseSet: () => import('./company-details'),
  vPlatReview: () => import('./page-viewer'),
  vDecisions: () => import('./decisions'),
  vDingApproval: () => import('./dingtalk/approvals'),
  vApprDetail: () => import('./dingtalk/approvals'),
  vDingAttendance: () => import('./dingtalk/attendance'),
  vAgent: () => import('./providers/centre'),
  agRender: () => import('./providers/centre'),
  agGate: () => import('./providers/gate'),
  agApplyPage: () => import('./providers/application'),
  agPendingPage: () => import('./providers/application'),
  agNew: () => import('./providers/lead-file'),
  vLeadFile: () => import('./providers/lead-file'),
  vLeadEdit: () => import('./providers/lead-file'),
  agStaffPage: () => import('./providers/staff'),
  agStaffAddPage: () => import('./providers/staff'),
  agProfilePage: () => import('./providers/profile'),
}

export const hooks: Hooks = {
  // Only administrators have a tile and a row that depend on the answer.
  bars: [async () => state.role === 'admin' && (await import('./providers/session')).checkProvider()],
}
