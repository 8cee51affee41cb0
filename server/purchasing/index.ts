import type { PurchasingApi } from '../../api/purchasing'
import type { Subsystem } from '../base/subsystem'

export const purchasing: Subsystem<PurchasingApi> = { endpoints: {} }
