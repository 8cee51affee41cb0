/** The smart park: access control, cameras, fire safety, office devices and the store edition. */
import type { ParkApi } from '../../api/park'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { access } from './access'
import { cameras } from './cameras'
import { fire } from './fire'
import { office } from './office'
import { offlineDevices } from './offline-devices'
import { store } from './store'

export const park: Subsystem<ParkApi> = joinedTopics(access, cameras, fire, office, store, offlineDevices)
