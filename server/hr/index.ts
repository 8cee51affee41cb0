import type { HrApi } from '../../api/hr'
import type { Subsystem } from '../base/subsystem'

export const hr: Subsystem<HrApi> = { endpoints: {} }
