/*
 * Maps the name of each production screen to a loader for the module that draws it. The imports
 * are dynamic, so a module is fetched when one of its screens is first opened. Where a module
 * draws several screens, screensOf takes their names in one string, separated by spaces.
 */
import { screensOf } from '../../shell/routing/screens-of'
/**
 * The keys are the names that show() and to() are called with, so renaming one means changing
 * those calls too.
 */
export const screens = {
  vRouting: () => import('./routings/list'),
  vRoutingDetail: () => import('./routings/detail'),
  ...screensOf(() => import('./routings/editor'), 'vRoutingNew vRtEdit'),
  ...screensOf(() => import('./routings/reports'), 'vProcReport vProcLogs'),

  ...screensOf(() => import('./lines/setup'), 'vLineSetup vWsEdit vLnEdit'),
  vStepCfg: () => import('./lines/speeds'),
  ...screensOf(() => import('./lines/dispatch-board'), 'vLineDispatch vLineDispatchDetail'),
  ...screensOf(() => import('./lines/dispatch-forms'), 'vDispatchNew vDpReport'),
  ...screensOf(() => import('./lines/list'), 'vLines vLineDetail'),
  ...screensOf(() => import('./lines/forms'), 'vLineNew vLineEdit'),

  ...screensOf(() => import('./operations/factories'), 'vFactories vLineOps'),
  vIndRouting: () => import('./operations/library'),
  ...screensOf(() => import('./operations/boards'), 'vGoldReport vDieCutTrack'),

  vPlate: () => import('./calculators/gang-up'),
  vPaperCalc: () => import('./calculators/paper'),
  ...screensOf(
    () => import('./calculators/sheets'),
    'vImposition vScrap vCutPlan vMoldLife vFirstPiece vShelfLife vBoardOpt vLaborHours vFormula vWireLen',
  ),
}
