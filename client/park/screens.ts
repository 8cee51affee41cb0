import { joined } from '../../api/joined'
import { screens as access } from './access/screens'
import { screens as fire } from './fire/screens'

export const screens = joined(access, fire, {
  vHome: '智能办公设备',
  vPark: () => import('./home'),
  vParkCam: '视频监控',
  vStoreCost: () => import('./store/costs'),
  vStoreStock: () => import('./store/stock'),
})
