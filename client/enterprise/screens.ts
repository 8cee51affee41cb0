export const screens = {
  vInstall: () => import('./install-guide'),
  vMine: () => import('./mine'),
  vMyDevices: () => import('./my-devices'),
  vEditProfile: () => import('./profile'),
  vCompanySet: () => import('./company-settings'),
}
