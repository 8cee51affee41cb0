export const screens = {
  vPickAdmin: '领料单',

  vScan: () => import('./scan'),
  vFieldOps: '现场作业',
  vReport: '生产报工',
}
