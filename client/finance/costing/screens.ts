/**
 * Pairs each costing screen's name with a function that imports its module when called.
 */
export const costingScreens = {
  vCostSheet: () => import('./cost-sheet'),
  vCostCfg: () => import('./config'),
  vInitWiz: () => import('./wizard'),
  vCostWo: () => import('./work-costs'),
  vOpFlow: () => import('./flow'),
}
