export const screens = {
  vMine: () => import('./mine'),
}
