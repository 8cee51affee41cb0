/** Routings and their reports, workshops and lines, the factory tree and the library of operations. */
import { joined } from '../../../api/joined'
import type { StructureApi } from '../../../api/production/structure'
import type { Subsystem } from '../../base/subsystem'
import { reportForTheDemo } from './demo-rows'
import { factories, factoryTables } from './factories'
import { formerPriceTables } from './former-prices'
import { lineDispatches } from './line-dispatches'
import { lineSetup } from './line-setup'
import { lines, moveLines, lineDuty } from './lines'
import { operationBoards } from './operation-boards'
import { operationLibrary } from './operation-library'
import { platePlans } from './plate-plans'
import { processTables, unnumberedReports } from './process-logs'
import { processReports } from './process-reports'
import { routings } from './routings'
import { pruneWorkMoves, workMovesTables } from '../work-done/work-moves'

/**
 * Gathers the endpoint groups of this folder into one map and registers, beside them, what the
 * base program needs from this subsystem: tables, an upgrade, a job and demonstration rows.
 * Process logs, work moves, factories and former prices bring their own table definitions. Two
 * events from elsewhere reach the lines through `hears`: joined departments run `moveLines`, and a
 * person who leaves is handled by `lineDuty`, which passes their lines on.
 */
export const structure: Subsystem<StructureApi> = {
  endpoints: joined(
    routings,
    processReports,
    lineSetup,
    lines,
    lineDispatches,
    factories,
    operationLibrary,
    operationBoards,
    platePlans,
  ),
  tables: {
    processLogs: processTables,
    workMoves: workMovesTables,
    factories: factoryTables,
    formerPrices: formerPriceTables,
  },
  upgrades: { unnumberedReports },
  jobs: { pruneWorkMoves },
  demo: { processLogs: reportForTheDemo },
  hears: {
    departmentsJoined: [moveLines],
    personLeaves: [lineDuty],
  },
}
