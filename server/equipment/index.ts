import type { EquipmentApi } from '../../api/equipment'
import type { Subsystem } from '../base/subsystem'
import './patrols'
import { quality } from './quality'

export const equipment: Subsystem<EquipmentApi> = quality
