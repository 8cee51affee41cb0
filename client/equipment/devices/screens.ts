/**
 * Ties the name of each screen to a function that imports its module, so the code is fetched when
 * the screen is first asked for. Screens that share a module load it once, as the platform keeps
 * imported modules. The keys are the names given to `show` and `to`, so renaming one means
 * changing those calls too.
 */
export const deviceScreens = {
  vDevices: () => import('./checks'),
  vDevCheck: () => import('./checks'),
  vDevFix: () => import('./repairs'),
  vFixAssign: () => import('./repairs'),
  vSpares: () => import('./repairs'),
  vMaintPlans: () => import('./maintenance'),

  vEquipHome: () => import('./home'),
  vEquipBoard: () => import('./home'),
  vEquipDetail: () => import('./detail'),
  vEquipNew: () => import('./form'),
  vEquipEdit: () => import('./form'),
  vEquipQR: () => import('./labels'),
  vFaultKB: () => import('./knowledge'),

  vEquipEnergy: () => import('./estimates'),
  vOEELegacy: () => import('./estimates'),
  vRepairStats: () => import('./reports'),
  vMaintStats: () => import('./reports'),
  vAssetRpt: () => import('./reports'),

  vEnergy: () => import('../boards/energy'),
  vOEE: () => import('../boards/oee'),
}
