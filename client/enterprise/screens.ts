export const screens = {
  vInstall: () => import('./install-guide'),
  vMine: () => import('./mine'),
  vMyDevices: () => import('./my-devices'),
  vEditProfile: () => import('./profile'),
  vCompanySet: () => import('./company-settings'),
  vAbout: '关于我们',
  vAgent: '服务商中心',
  vRealname: '实名认证',
}
