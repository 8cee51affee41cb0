/** What workers earn with their reports on work orders. */
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import { round } from '../../../api/money'
import { stepUnit } from '../../../api/production/structure/routing-rules'
import { inUnit, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { WORKORDERS } from '../orders/records'
import { WHOLE_ORDER } from '../output'
import { keepLog } from '../structure/process-logs'
import { stepOfOperation } from '../structure/records'
import type { ReportColumns } from './reports'
import { workerId } from './steps'

/** Logs a confirmed report for its wage, on the day of the work. Its pieces are counted where the report itself lies. */
export async function logWorkReport(change: InCompany, report: ReportColumns) {
  const { wo_no: wo, op_name, op_seq, good_qty: qty } = report
  if (!qty) return
  const order = await WORKORDERS.get(change, wo)
  const { prod = '', unit = '件' } = order ?? {}
  const { rt, stepId, rate } = await payAt(change, prod, op_name, unit)
  await keepLog(change, {
    rt,
    wo,
    stepId,
    seq: op_seq || 1,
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

/**
 * What one unit of a product earns at an operation: as the step of that name in the product's routing says, or else the
 * company's library of operations.
 */
async function payAt(reading: InCompany, product: string, operation: string, unit: string) {
  const found = await stepOfOperation(reading, product, operation)
  const library = await reading.sql<{ wage: number; unit: string }>`
    select wage, unit from standard_operations
    where company = ${reading.session.company} and name = ${operation} and wage_type = 'piece'`
  const own =
    found?.step.mode === '计件' ? [{ wage: found.step.rate, unit: stepUnit(found.routing, found.step) }] : []
  const [rate = PIECE_RATE * piecesIn(unit)] = [...own, ...library]
    .map((each) => each.wage * (inUnit(1, unit, each.unit) ?? 0))
    .filter((wage) => wage > 0)
  return { rt: found?.routing.code ?? operation, stepId: found?.step.id ?? 0, rate }
}

/** Reports that were confirmed before they had a place in the log. */
export async function logOldReports(change: InCompany) {
  const { sql, session } = change
  const reports = await sql<ReportColumns>`
    select * from prod_reports where company = ${session.company} and status = '已确认' order by id`
  for (const report of reports) await logWorkReport(change, report)
}
