import { screensOf } from '../../shell/routing/screens-of'
import type { Hooks } from '../../shell/session/hooks'
import { show } from '../../shell/routing/routing'

export const screens = {
  ...screensOf(() => import('./office'), 'vHome vOfficeAssets'),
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
