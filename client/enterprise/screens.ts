import type { Hooks } from '../shell/session/hooks'
import { state } from '../shell/session/user'

export const screens = {
  vInstall: () => import('./mine/install-guide'),
  vMine: () => import('./mine/mine'),
  vMyDevices: () => import('./mine/my-devices'),
  vEditProfile: () => import('./mine/profile'),
  vAbout: () => import('./mine/about'),
  vRealname: () => import('./mine/real-name'),
  vFace: () => import('./mine/face-capture'),
  vCompanySet: () => import('./company/settings'),
  vCompanyVerify: () => import('./company/verification'),
  vEnterpriseSet: () => import('./company/details'),
  vPlatReview: () => import('./operator/page-viewer'),
  vDecisions: () => import('./operator/decisions'),
  vDingApproval: () => import('./dingtalk/approvals'),
  vApprDetail: () => import('./dingtalk/approvals'),
  vDingAttendance: () => import('./dingtalk/attendance'),
  vAgent: () => import('./providers/centre'),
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
