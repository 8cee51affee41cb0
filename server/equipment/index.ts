import type { EquipmentApi } from '../../api/equipment'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { patrols } from './patrols'
import { quality } from './quality'

export const equipment: Subsystem<EquipmentApi> = {
  endpoints: joined(patrols.endpoints, quality.endpoints),
  tables: { ...quality.tables },
  demo: { ...quality.demo },
  waiting: [...quality.waiting!, ...patrols.waiting!],
  reminders: [...patrols.reminders!],
}
