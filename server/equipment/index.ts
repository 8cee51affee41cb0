import type { EquipmentApi } from '../../api/equipment'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { energy, energyOfMonth } from './boards/energy'
import { oee } from './boards/oee'
import { devices } from './devices'
import { runningDevices } from './devices/figures'
import { patrols } from './patrols'
import { quality } from './quality'

export const equipment: Subsystem<EquipmentApi> = {
  endpoints: joined(devices.endpoints, energy, oee, patrols.endpoints, quality.endpoints),
  tables: quality.tables,
  demo: quality.demo,
  waiting: [...devices.waiting, ...quality.waiting, ...patrols.waiting],
  reminders: [...devices.reminders, ...patrols.reminders],
  figures: [energyOfMonth, runningDevices],
}
