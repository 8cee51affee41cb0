import type { PurchasingApi } from '../../api/purchasing'
import type { Subsystem } from '../base/subsystem'
import './vendors'

export const purchasing: Subsystem<PurchasingApi> = { endpoints: {} }
