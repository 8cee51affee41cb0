/*
 * Maps each screen's name to a function that imports its module on demand, so a screen's code
 * loads only when first wanted; names that share a module are given together in one string, and a
 * name here has to match the one passed to `show`.
 */
import { screensOf } from '../../shell/routing/screens-of'
export const screens = {
  ...screensOf(() => import('./codes/step-codes'), 'vStepQR vStepQRAll'),
  vQrBatch: () => import('./codes/batch'),
  vScan: () => import('./scanner/scan'),

  vStepScan: () => import('./station/step-page'),
  vStepStartCheck: () => import('./station/start-check'),
  vStepPick: () => import('./station/pick-request'),
  vStepEndReport: () => import('./station/end-report'),
  vPickAdmin: () => import('./pick-admin'),

  ...screensOf(() => import('./boards/on-duty'), 'vStepBoard vPersonBoard'),
  vShiftLedger: () => import('./boards/ledger'),
  vEnergyBoard: () => import('./boards/energy'),
  vStepOvertime: () => import('./boards/overtime'),

  ...screensOf(() => import('./step-dispatches'), 'vStepDispatch vStepDispatchNew'),
  ...screensOf(() => import('./reports'), 'vReport vReportQty'),
  vFieldOps: () => import('./field-records'),
}
