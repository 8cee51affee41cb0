/*
 * Ties the names of screens to the modules that draw them, and adds a step for the bars. Each
 * module is behind a dynamic import, so its code is fetched only once it's asked for. Where one
 * module draws several screens, `screensOf` takes their names in one text, separated by spaces,
 * and the result is spread into the same table.
 */
import { screensOf } from '../shell/routing/screens-of'
import type { Hooks } from '../shell/session/hooks'
import { state } from '../shell/session/user'

/**
 * The keys are the names that `show` is called with. In the provider modules they're also the
 * names of the exported functions, as with `vLeadFile`, so a rename has to reach the module, this
 * table and the callers together.
 */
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
  ...screensOf(() => import('./dingtalk/approvals'), 'vDingApproval vApprDetail'),
  vDingAttendance: () => import('./dingtalk/attendance'),
  vAgent: () => import('./providers/centre'),
  agGate: () => import('./providers/gate'),
  ...screensOf(() => import('./providers/application'), 'agApplyPage agPendingPage'),
  ...screensOf(() => import('./providers/lead-file'), 'agNew vLeadFile vLeadEdit'),
  ...screensOf(() => import('./providers/staff'), 'agStaffPage agStaffAddPage'),
  agProfilePage: () => import('./providers/profile'),
}

/**
 * The role is tested before the import, so for other users neither the module is loaded nor the
 * question sent. `checkProvider` redraws only when the answer differs from the one in `state`.
 */
export const hooks: Hooks = {
  // Only administrators have a tile and a row that depend on the answer.
  bars: [async () => state.role === 'admin' && (await import('./providers/session')).checkProvider()],
}
