const steps = () => import('./steps')
const costs = () => import('./costs')
const traces = () => import('./traces')
const boards = () => import('./boards')
const energy = () => import('./energy')
const goods = () => import('./schedule/goods')

export const screens = {
  vMes: () => import('./home'),
  vWorkOrders: () => import('./list'),
  vDispatch: steps,
  vPickNew: steps,
  vWoReport: steps,
  vFinishIn: steps,
  vWoOps: () => import('./operations'),
  vWoCost: costs,
  vOpHour: costs,
  vHourWarn: () => import('./overruns'),
  vProfit: () => import('./margins'),
  vTrace: traces,
  vQTrace: traces,
  vBoard: boards,
  vBoardTV: boards,
  vGantt: () => import('./gantt'),
  vEnergyAlert: energy,
  vEnergyLegacy: energy,

  vSchedHome: () => import('./schedule/home'),
  vMatHome: () => import('./schedule/materials'),
  vFinHome: goods,
  vSemiHome: goods,
}
