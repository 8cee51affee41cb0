import type { CommerceApi } from '../../api/commerce'
import type { Subsystem } from '../base/subsystem'

export const commerce: Subsystem<CommerceApi> = { endpoints: {} }
