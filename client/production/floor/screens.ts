export const screens = {
  vPickAdmin: '领料单',

  vScan: () => import('./scan'),
  vFieldOps: '现场作业',
  vReport: '生产报工',
  vStepDispatch: '工序派工',
  vQrBatch: '批量导出工序二维码',
  vStepBoard: '工序在岗看板',
  vStepQR: '工序二维码',
  vStepScan: '扫码报工',
}
