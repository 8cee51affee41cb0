import type { EquipmentApi } from '../../api/equipment'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { energy } from './boards/energy'
import { oee } from './boards/oee'
import { devices } from './devices'
import './patrols'

export const equipment: Subsystem<EquipmentApi> = {
  endpoints: joined(devices.endpoints, energy, oee),
  waiting: devices.waiting,
  reminders: devices.reminders,
}
