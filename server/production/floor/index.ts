/** The shop floor: duty at a step, its material and reports, step dispatches, and what workers note for a manager. */
import { joined } from '../../../api/joined'
import type { FloorApi } from '../../../api/production/floor'
import type { Subsystem } from '../../base/subsystem'
import { requestForTheDemo } from './demo-rows'
import { duty } from './duty'
import { fieldRecords, fieldTables, waitingFieldRecords } from './field-records'
import {
  dispatchesOfOrder,
  dispatchesOfOperation,
  dispatchesOfStep,
  lineDispatchesOfOrder,
  materialOfOrder,
  requestsOfOrder,
  requestsOfStep,
} from './hanging'
import { picks, pickTables, waitingPicks, requestUndo } from './picks'
import { reportUndo } from './report-picks'
import { reports, reportTables, waitingReports } from './reports'
import { shifts, shiftTables } from './shifts'
import { stepDispatches, dispatchDuty } from './step-dispatches'
import { ownTasks } from './tasks'

/**
 * Hands the floor's parts to the rest of the server; a handler that is only exported from its own
 * file isn't in these lists. `recordEnds` goes by the kind that each handler names in `dependOn`:
 * the end of a work order concerns four of them, an operation one, a step two. `materialOfOrder`
 * has no `end`, so it changes no pick. `requestUndo` answers to the kind 'request', the first word
 * of the `undo` text that issuing a pick gives to `bookStock`.
 */
export const floor: Subsystem<FloorApi> = {
  endpoints: joined(duty, shifts, picks, stepDispatches, reports, fieldRecords),
  tables: { shifts: shiftTables, pickRequests: pickTables, reports: reportTables, fieldRecords: fieldTables },
  demo: { pickRequests: requestForTheDemo },
  waiting: [ownTasks, waitingReports, waitingFieldRecords, waitingPicks],
  hears: {
    recordEnds: [
      dispatchesOfOrder,
      dispatchesOfOperation,
      dispatchesOfStep,
      lineDispatchesOfOrder,
      materialOfOrder,
      requestsOfOrder,
      requestsOfStep,
    ],
    personLeaves: [dispatchDuty],
    undo: [reportUndo, requestUndo],
  },
}
