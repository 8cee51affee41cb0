/*
 * Maps screen names to functions that import their modules on demand, so listing a screen here
 * loads nothing yet. Where one module serves several screens, screensOf takes the import once,
 * with the names in one string parted by spaces.
 */
import { screensOf } from '../../shell/routing/screens-of'
export const screens = {
  vMes: () => import('./home'),
  vWorkOrders: () => import('./list'),
  ...screensOf(() => import('./steps'), 'vDispatch vPickNew vWoReport vFinishIn'),
  vWoOps: () => import('./operations'),
  ...screensOf(() => import('./costs/work-order'), 'vWoCost vOpHour'),
  vHourWarn: () => import('./costs/overruns'),
  vProfit: () => import('./costs/margins'),
  ...screensOf(() => import('./traces'), 'vTrace vQTrace'),
  ...screensOf(() => import('./boards/factory'), 'vBoard vBoardTV'),
  vGantt: () => import('./boards/gantt'),
  ...screensOf(() => import('./boards/energy'), 'vEnergyAlert vEnergyLegacy'),

  vSchedHome: () => import('./schedule/home'),
  vMatHome: () => import('./schedule/materials'),
  ...screensOf(() => import('./schedule/goods'), 'vFinHome vSemiHome'),
}
