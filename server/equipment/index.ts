/** The boards of energy and OEE, devices, quality and patrols. */
import type { EquipmentApi } from '../../api/equipment'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { boards } from './boards'
import { devices } from './devices'
import { patrols } from './patrols'
import { quality } from './quality'

export const equipment: Subsystem<EquipmentApi> = joinedTopics(boards, devices, quality, patrols)
