/** What workers earn with their reports on work orders. */
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import { round } from '../../../api/money'
import { stepOfOperation, stepUnit } from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { inUnit, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { WORKORDERS } from '../orders/records'
import { WHOLE_ORDER } from '../output'
import { keepLog } from '../structure/process-logs'
import { ROUTINGS } from '../structure/records'
import type { ReportColumns } from './reports'
import { workerId } from './steps'

/**
 * Logs a confirmed report for its wage, on the day of the work. The log adds up what was reported at a step, so this
 * report counts in the step's unit too, whatever the work order counts in. The output is counted where the report lies.
 */
export async function logWorkReport(change: InCompany, report: ReportColumns, routings?: readonly Routing[]) {
  const { wo_no: wo, op_id, op_name, op_seq, good_qty } = report
  if (!good_qty) return undefined
  const order = await WORKORDERS.get(change, wo)
  const op = (op_id && order?.ops.find(({ id }) => id === op_id)) || { name: op_name }
  const found = stepOfOperation(routings ?? (await ROUTINGS.all(change)), { prod: order?.prod ?? '', ...op })
  const { unit: ordered = '件' } = order ?? {}
  const counted = found ? stepUnit(found.routing, found.step) : '件'
  const told = inUnit(good_qty, ordered, counted)
  const [qty, unit] = told === undefined ? [good_qty, ordered] : [told, counted]
  const rate = await rateAt(change, op_name, found, unit)
  return keepLog(change, {
    rt: found?.routing.code ?? op_name,
    wo,
    stepId: found?.step.id ?? 0,
    seq: found?.step.seq ?? (op_seq || 1),
    step: op_name || WHOLE_ORDER,
    mode: '计件',
    rate,
    qty,
    unit,
    wage: round(qty * rate),
    date: report.wd,
    by: report.user_name,
    worker: workerId(report.user_id),
    filedBy: report.user_id,
    demo: order?.demo && ['step'],
  })
}

type StepFound = ReturnType<typeof stepOfOperation>

/** What one unit earns at an operation: as the routing's step says, or else the company's library of operations. */
async function rateAt(reading: InCompany, operation: string, found: StepFound, unit: string) {
  const library = await reading.sql<{ wage: number; unit: string }>`
    select wage, unit from standard_operations
    where company = ${reading.session.company} and name = ${operation} and wage_type = 'piece'`
  const own =
    found?.step.mode === '计件' ? [{ wage: found.step.rate, unit: stepUnit(found.routing, found.step) }] : []
  const [rate = PIECE_RATE * piecesIn(unit)] = [...own, ...library]
    .map((each) => each.wage * (inUnit(1, unit, each.unit) ?? 0))
    .filter((wage) => wage > 0)
  return rate
}

/** The workers whose reports at a step wait for a supervisor, who confirms their pay with them. */
export async function workersUnpaidAt(reading: InCompany, { code }: Routing, step: RoutingStep) {
  const waiting = await reading.sql<Pick<ReportColumns, 'user_id' | 'wo_no' | 'op_id' | 'op_name'>>`
    select distinct user_id, wo_no, op_id, op_name from prod_reports
    where company = ${reading.session.company} and status = '待确认'`
  const routings = await ROUTINGS.all(reading)
  const workers = new Set<string>()
  for (const { user_id, wo_no, op_id, op_name: name } of waiting) {
    const { prod = '', ops = [] } = (await WORKORDERS.get(reading, wo_no)) ?? {}
    const found = stepOfOperation(routings, { prod, ...(ops.find(({ id }) => id === op_id) ?? { name }) })
    if (found?.routing.code === code && found.step.id === step.id) workers.add(workerId(user_id))
  }
  return workers
}

/** Reports that were confirmed before they had a place in the log. */
export async function logOldReports(change: InCompany) {
  const { sql, session } = change
  const reports = await sql<ReportColumns>`
    select * from prod_reports where company = ${session.company} and status = '已确认' order by id`
  const routings = await ROUTINGS.all(change)
  for (const report of reports) await logWorkReport(change, report, routings)
}
