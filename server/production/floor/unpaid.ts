/** Reports on work orders that wait for a supervisor, who confirms their pay with them. */
import { stepOfOperation } from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { REPORT_STATES } from '../../../api/production/states'
import { states } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { WORKORDERS } from '../orders/records'
import { ROUTINGS } from '../structure/records'
import type { ReportColumns } from './reports'
import { workerId } from './steps'

/** The workers whose reports at a step wait. */
export async function workersUnpaidAt(reading: InCompany, { code }: Routing, step: RoutingStep) {
  // Pay waits as long as a report has one of the waiting states. Several reports by one person on
  // one operation come back as a single row.
  const waiting = await reading.sql<Pick<ReportColumns, 'user_id' | 'wo_no' | 'op_id' | 'op_name'>>`
    select distinct user_id, wo_no, op_id, op_name from prod_reports
    where company = ${reading.session.company} and status in ${states(REPORT_STATES, 'waiting')}`
  const routings = await ROUTINGS.all(reading)
  const workers = new Set<string>()
  for (const { user_id, wo_no, op_id, op_name: name } of waiting) {
    const order = await WORKORDERS.get(reading, wo_no)
    // An operation that is no longer in its order is looked up by the name the report kept. If the
    // order itself is gone, the report is passed over.
    const op = order?.ops.find(({ id }) => id === op_id) ?? { name }
    const found = order && stepOfOperation(routings, order, op)
    // Routing and step must both match, and the set names a worker once, however many orders they
    // reported on.
    if (found?.routing.code === code && found.step.id === step.id) workers.add(workerId(user_id))
  }
  return workers
}
