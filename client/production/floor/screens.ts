export const screens = {
  vScan: () => import('./scan'),
  vFieldOps: '现场作业',
  vReport: '生产报工',
}
