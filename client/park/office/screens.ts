import type { Hooks } from '../../shell/session/hooks'
import { show } from '../../shell/routing/routing'

export const screens = {
  vHome: () => import('./office'),
  vOfficeAssets: () => import('./office'),
  vDeviceClaim: () => import('./claim'),
  vStoreDev: () => import('./store-devices'),
  vTuyaGuide: () => import('./tuya-guide'),
}

export const hooks: Hooks = {
  // A device's label leads to the application with its code in the address, and the sign-in may come in between.
  late: [
    () => {
      const code = new URLSearchParams(location.search).get('claim')
      if (!code) return undefined
      history.replaceState(history.state, '', location.pathname)
      return show('vDeviceClaim', code)
    },
  ],
}
