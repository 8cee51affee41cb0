export const screens = {
  vHome: '智能办公设备',
  vPark: '智慧园区',
  vParkCam: '视频监控',
  vParkFire: '消防管理',
  vStoreCost: () => import('./store/costs'),
  vStoreStock: () => import('./store/stock'),
}
