import type { FloorApi } from '../../../api/production/floor'
import type { Subsystem } from '../../base/subsystem'

export const floor: Subsystem<FloorApi> = { endpoints: {} }
