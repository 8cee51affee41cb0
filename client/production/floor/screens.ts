export const screens = {
  vStepQR: () => import('./codes/step-codes'),
  vStepQRAll: () => import('./codes/step-codes'),
  vQrBatch: () => import('./codes/batch'),
  vScan: () => import('./scanner/scan'),

  vStepScan: () => import('./station/step-page'),
  vStepStartCheck: () => import('./station/start-check'),
  vStepPick: () => import('./station/pick-request'),
  vStepEndReport: () => import('./station/end-report'),
  vPickAdmin: () => import('./pick-admin'),

  vStepBoard: () => import('./boards/on-duty'),
  vPersonBoard: () => import('./boards/on-duty'),
  vShiftLedger: () => import('./boards/ledger'),
  vEnergyBoard: () => import('./boards/energy'),
  vStepOvertime: () => import('./boards/overtime'),

  vStepDispatch: () => import('./step-dispatches'),
  vStepDispatchNew: () => import('./step-dispatches'),
  vReport: () => import('./reports'),
  vReportQty: () => import('./reports'),
  vFieldOps: () => import('./field-records'),
}
