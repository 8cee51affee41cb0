/** The one place where pay meets production. */
import { groupBy } from '../../../api/groups'
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import { round, sum } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { lastDayOf } from '../../../api/times'
import { piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { workerId } from '../../production/floor/steps'
import { PROCESS_LOGS } from '../../production/structure/process-logs'

/** Answers a function that tells how many pieces an employee reported in the month, and what they earn with them. */
export async function pieceWork(reading: InCompany, month: string, employees: Employee[]) {
  const byId = new Map(employees.map((each) => [`e${each.no}`, each]))
  for (const each of employees) if (each.userId) byId.set(workerId(each.userId), each)
  const work = new Map<string, { qty: number; wages: number }>()
  // A report keeps the wage that it promised its worker.
  for (const { worker = '', qty, unit, rate, wage } of await PROCESS_LOGS.all(reading, { during: month })) {
    const emp = byId.get(worker)?.no
    if (!emp) continue
    const done = work.get(emp) ?? { qty: 0, wages: 0 }
    const pieces = qty * piecesIn(unit)
    const earned = rate ? wage : pieces * PIECE_RATE
    work.set(emp, { qty: sum([done.qty, pieces]), wages: round(done.wages + earned) })
  }
  return (emp: string) => work.get(emp) ?? { qty: 0, wages: 0 }
}

/** The numbers of those whose work of the month, or of an earlier one, a supervisor hasn't confirmed yet. */
export async function whoseReportsWait({ sql, session }: InCompany, month: string, employees: Employee[]) {
  const waiting = await sql<{ user: number }>`select distinct user_id as "user" from prod_reports
    where company = ${session.company} and status = '待确认' and wd <= ${lastDayOf(month)}`
  const users = new Set(waiting.map(({ user }) => user))
  return new Set(employees.flatMap(({ no, userId = 0 }) => (users.has(userId) ? no : [])))
}

/** The departments, whatever they are called, most of whose people on the month's payroll reported work. */
export async function workshopsIn(
  reading: InCompany,
  month: string,
  slips: readonly Pick<Payslip, 'no' | 'dept'>[],
  employees: Employee[],
) {
  const workOf = await pieceWork(reading, month, employees)
  const depts = [...groupBy(slips, ({ dept }) => dept)]
  const hasReported = ({ no }: Pick<Payslip, 'no'>) => workOf(no).qty > 0
  return new Set(
    depts.flatMap(([dept, own]) => (own.filter(hasReported).length > own.length / 2 ? dept : [])),
  )
}
