/** The one place where pay meets production. */
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import { round, sum } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { stepUnit, wageOf } from '../../../api/production/structure/routing-rules'
import { lastDayOf } from '../../../api/times'
import { inUnit, piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { workerId } from '../../production/floor/steps'
import { WORKORDERS } from '../../production/orders/records'
import { PROCESS_LOGS } from '../../production/structure/process-logs'
import { stepOfOperation } from '../../production/structure/records'

/** Answers a function that tells how many pieces an employee reported in the month, and what they earn with them. */
export async function pieceWork(reading: InCompany, month: string, employees: Employee[]) {
  const work = new Map<string, { qty: number; wages: number }>()
  const add = (worker: Employee | undefined, qty: number, wages: number) => {
    if (!worker) return
    const done = work.get(worker.no) ?? { qty: 0, wages: 0 }
    work.set(worker.no, { qty: sum([done.qty, qty]), wages: round(done.wages + wages) })
  }

  const byId = new Map(employees.map((each) => [`e${each.no}`, each]))
  for (const each of employees) if (each.userId) byId.set(workerId(each.userId), each)
  // A report keeps the wage that it promised its worker.
  for (const { worker = '', qty, unit, rate, wage } of await PROCESS_LOGS.all(reading, { during: month })) {
    const pieces = qty * piecesIn(unit)
    add(byId.get(worker), pieces, rate ? wage : pieces * PIECE_RATE)
  }

  // Reports on work orders aren't in that log. Their good pieces count once a supervisor has confirmed them.
  const confirmed = await reading.sql<{ user_id: number; wo_no: string; op_name: string; qty: number }>`
    select user_id, wo_no, op_name, sum(good_qty) as qty from prod_reports
    where company = ${reading.session.company} and wd >= ${`${month}-01`} and wd <= ${lastDayOf(month)} and status = '已确认'
    group by user_id, wo_no, op_name`
  const byUser = new Map(employees.map((each) => [each.userId, each]))
  const libraryWage = await pieceWages(reading)
  for (const { user_id, wo_no, op_name, qty } of confirmed) {
    const { prod = '', unit } = (await WORKORDERS.get(reading, wo_no)) ?? {}
    const ofStep = await stepWage(reading, prod, op_name, { qty, unit })
    add(byUser.get(user_id), qty * piecesIn(unit), ofStep || qty * libraryWage(op_name, unit))
  }
  return (emp: string) => work.get(emp) ?? { qty: 0, wages: 0 }
}

/** An operation earns what it earns at the step of the product's routing, where that names a wage. */
async function stepWage(
  reading: InCompany,
  prod: string,
  operation: string,
  { qty, unit = '' }: { qty: number; unit?: string },
) {
  const found = await stepOfOperation(reading, prod, operation)
  const counted = found && inUnit(qty, unit, stepUnit(found.routing, found.step))
  return counted && wageOf(found.step, counted)
}

/** Answers what one unit of an order earns at an operation by the company's library of operations. */
async function pieceWages(reading: InCompany) {
  const priced = await reading.sql<{ name: string; wage: number; unit: string }>`
    select name, wage, unit from standard_operations
    where company = ${reading.session.company} and wage_type = 'piece' and wage > 0`
  return (operation: string, unit = '') => {
    for (const { wage, unit: each } of priced.filter(({ name }) => name === operation)) {
      const paid = inUnit(1, unit, each)
      if (paid) return wage * paid
    }
    return PIECE_RATE * piecesIn(unit)
  }
}
