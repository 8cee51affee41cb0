export const screens = {
  vScan: () => import('./scan'),
}
