import * as access from './access/screens'
import * as fire from './fire/screens'

export const screens = {
  ...access.screens,
  ...fire.screens,
  vHome: '智能办公设备',
  vPark: () => import('./home'),
  vParkCam: '视频监控',
}
