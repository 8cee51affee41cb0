/*
 * Joins the route tables of the park's five areas into one type.
 */
import type { AccessApi } from './access'
import type { CamerasApi } from './cameras'
import type { FireApi } from './fire'
import type { OfficeApi } from './office'
import type { StoreApi } from './store'

export interface ParkApi extends AccessApi, CamerasApi, FireApi, OfficeApi, StoreApi {}
