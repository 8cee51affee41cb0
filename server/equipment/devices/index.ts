/*
 * Gathers what the sibling modules export into the one subsystem for devices. Endpoints are joined
 * into a single table, while work lists, reminders and figures are handed over as arrays. The
 * hears entries let repairs and machines follow when a record ends or a person leaves.
 */
import type { DevicesApi } from '../../../api/equipment/devices'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { checks, checksToDo } from './checks'
import { runningDevices } from './figures'
import { knowledge } from './knowledge'
import { ledger, machinesOfLine } from './ledger'
import { maintenance, maintenanceDue, maintenanceToDo } from './maintenance'
import { ownRepairs, repairs, repairsToDo, untakenRepairs, repairsOfDevice, repairDuty } from './repairs'

export const devices: Subsystem<DevicesApi> = {
  endpoints: joined(ledger, checks, repairs, maintenance, knowledge),
  waiting: [untakenRepairs, repairsToDo, checksToDo, maintenanceToDo],
  reminders: [ownRepairs, maintenanceDue],
  figures: [runningDevices],
  hears: {
    recordEnds: [repairsOfDevice, machinesOfLine],
    personLeaves: [repairDuty],
  },
}
