import type { StoreApi } from './store'

export interface ParkApi extends StoreApi {}
