import type { AccessApi } from './access'
import type { FireApi } from './fire'

export interface ParkApi extends AccessApi, FireApi {}
