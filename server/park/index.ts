import type { ParkApi } from '../../api/park'
import type { Subsystem } from '../base/subsystem'

export const park: Subsystem<ParkApi> = { endpoints: {} }
