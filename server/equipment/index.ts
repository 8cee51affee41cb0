import type { EquipmentApi } from '../../api/equipment'
import type { Subsystem } from '../base/subsystem'

export const equipment: Subsystem<EquipmentApi> = { endpoints: {} }
