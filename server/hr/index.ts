import type { HrApi } from '../../api/hr'
import type { Subsystem } from '../base/subsystem'
import './requests'

export const hr: Subsystem<HrApi> = { endpoints: {} }
