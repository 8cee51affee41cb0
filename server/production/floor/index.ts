/** The shop floor: duty at a step, its material and reports, step dispatches, and what workers note for a manager. */
import { DEMO_COMPANY } from '../../../api/demo'
import { joined } from '../../../api/joined'
import type { FloorApi } from '../../../api/production/floor'
import type { Change } from '../../base/database'
import type { Subsystem } from '../../base/subsystem'
import { demoPickRequests } from './demo'
import { duty } from './duty'
import { fieldRecords, fieldTables, waitingFieldRecords } from './field-records'
import { addPickRequest, picks, pickTables } from './picks'
import { reports, reportTables, waitingReports } from './reports'
import { shifts, shiftTables } from './shifts'
import { stepDispatches } from './step-dispatches'

export const floor: Subsystem<FloorApi> = {
  endpoints: joined(duty, shifts, picks, stepDispatches, reports, fieldRecords),
  tables: { shifts: shiftTables, pickRequests: pickTables, reports: reportTables, fieldRecords: fieldTables },
  demo: { pickRequests: requestForTheDemo },
  reminders: [waitingReports, waitingFieldRecords],
}

async function requestForTheDemo({ sql }: Change) {
  for (const request of demoPickRequests())
    await addPickRequest({ sql, session: { company: DEMO_COMPANY } }, request)
}
