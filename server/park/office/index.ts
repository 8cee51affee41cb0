/*
 * Assembles the smart office into one subsystem. The endpoint groups are joined into a single set,
 * and beside them stand the tables, demo data, jobs and hooks that the other files supply. A new
 * part of the office takes effect once it is entered here.
 */
import { joined } from '../../../api/joined'
import type { OfficeApi } from '../../../api/park/office'
import { outsideJob, pruning } from '../../base/jobs'
import type { Subsystem } from '../../base/subsystem'
import { assets, endingWarranties } from './assets'
import { control, controlTables, dropOldLogs } from './control'
import { demoDevices, fillDemoOffice } from './demo'
import { devices, devicesTables, ownDevices, officeDeviceDuty } from './devices'
import { integrations, refreshDevices } from './integrations'
import { settingsTables } from './settings'
import { openTickets, tickets, ticketsTables } from './tickets'

/**
 * The readings job is given 5 * 60_000 = 300,000 ms, five minutes.
 */
export const office: Subsystem<OfficeApi> = {
  endpoints: joined(devices, control, demoDevices, integrations, assets, tickets),
  tables: {
    officeDevices: devicesTables,
    officeControl: controlTables,
    officeSettings: settingsTables,
    officeTickets: ticketsTables,
  },
  demo: { office: fillDemoOffice },
  jobs: { officeReadings: outsideJob(5 * 60_000, refreshDevices), officeLogs: pruning(dropOldLogs) },
  waiting: [openTickets],
  reminders: [ownDevices, endingWarranties],
  hears: {
    personLeaves: [officeDeviceDuty],
  },
}
