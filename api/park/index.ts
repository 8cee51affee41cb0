import type { AccessApi } from './access'
import type { FireApi } from './fire'
import type { StoreApi } from './store'

export interface ParkApi extends AccessApi, FireApi, StoreApi {}
