import type { EquipmentApi } from '../../api/equipment'
import type { Subsystem } from '../base/subsystem'
import './patrols'

export const equipment: Subsystem<EquipmentApi> = { endpoints: {} }
