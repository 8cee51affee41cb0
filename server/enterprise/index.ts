import type { EnterpriseApi } from '../../api/enterprise'
import type { Subsystem } from '../base/subsystem'
import { profiles } from './profiles'

export const enterprise: Subsystem<EnterpriseApi> = { endpoints: profiles }
