/**
 * Imports a screen's module only when its entry is called.
 */
export const screens = {
  vAccess: () => import('./screen'),
  vVisitorApprove: () => import('./host'),
}
