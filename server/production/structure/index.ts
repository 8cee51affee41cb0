/** Routings and their reports, workshops and lines, the factory tree and the library of operations. */
import { DEMO_COMPANY, DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import { joined } from '../../../api/joined'
import type { StructureApi } from '../../../api/production/structure'
import { dayText } from '../../../api/times'
import type { Change } from '../../base/database'
import type { Subsystem } from '../../base/subsystem'
import { demoRoutings } from './demo-routings'
import { factories, factoryTables } from './factories'
import { lineDispatches } from './line-dispatches'
import { lineSetup } from './line-setup'
import { lines } from './lines'
import { operationBoards } from './operation-boards'
import { operationLibrary } from './operation-library'
import { platePlans } from './plate-plans'
import { logProcess, processTables } from './process-logs'
import { processReports } from './process-reports'
import { routings } from './routings'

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
  tables: { processLogs: processTables, factories: factoryTables },
  demo: { processLogs: reportForTheDemo },
}

/** The first three steps of one batch of couplets. */
async function reportForTheDemo({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY, user: DEMO_PEOPLE[1]!.id } }
  const routing = demoRoutings()[0]!
  const reports = [
    { qty: 10_000, by: DEMO_STAFF.printer },
    { qty: 9800, by: DEMO_PEOPLE[2]!.name },
    { qty: 9702, by: DEMO_STAFF.workshopTwo },
  ]
  for (const [at, report] of reports.entries()) {
    const stamps = { date: dayText(at - 3), demo: true as const }
    await logProcess(change, routing, routing.steps[at]!, { ...report, wo: 'WO-2201' }, stamps)
  }
}
