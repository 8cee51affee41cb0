/** The one place where pay meets production. */
import { groupBy } from '../../../api/groups'
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import { round, toYuan } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { lastDayOf } from '../../../api/times'
import { REPORT_STATES } from '../../../api/production/states'
import type { Amount } from '../../../api/warehouse/units'
import { states } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { workerId } from '../../production/floor/steps'
import { monthWages, unpricedWork } from '../../production/structure/process-logs'

export { isPieceWorkPaid } from '../../production/structure/process-logs'

const NOTHING: { made: Amount[]; wages: number } = { made: [], wages: 0 }

/**
 * Answers a function that tells how many pieces an employee reported in the month, or in another one since `from`, and
 * what they earn with them.
 */
export async function pieceWork(reading: InCompany, month: string, employees: Employee[], from = month) {
  const userOf = await accountsOf(reading)
  const byWorker = groupBy(await monthWages(reading, from, month), ({ worker }) => worker)
  const work = new Map<string, { made: Amount[]; wages: number }>()
  for (const { no } of employees)
    for (const worker of [`e${no}`, workerId(userOf.get(no) ?? 0)])
      for (const { month: of, pieces: qty, unit, cents, unpriced } of byWorker.get(worker) ?? []) {
        const before = work.get(no + of) ?? NOTHING
        const earned = toYuan(cents) + unpriced * PIECE_RATE
        const made = [...before.made, { qty, unit }]
        work.set(no + of, { made, wages: round(before.wages + earned) })
      }
  return (no: string, of = month) => work.get(no + of) ?? NOTHING
}

/** Answers a function that tells which steps paid an employee in the month although nobody has set their price. */
export async function unpricedSteps(reading: InCompany, month: string) {
  const userOf = await accountsOf(reading)
  const all = (await unpricedWork(reading)).filter((work) => work.month === month)
  const byWorker = groupBy(all, ({ worker }) => worker)
  return (no: string) => {
    const own = [`e${no}`, workerId(userOf.get(no) ?? 0)].flatMap((worker) => byWorker.get(worker) ?? [])
    return own.length ? [...new Set(own.map(({ step }) => step))] : undefined
  }
}

/** The accounts with which employees reported, by their numbers, also where an account is gone since. */
async function accountsOf({ sql, session }: InCompany) {
  const rows = await sql<{ no: string; user: number }>`select no, user_id as "user" from employees
    where company = ${session.company} and user_id is not null`
  return new Map(rows.map(({ no, user }) => [no, user]))
}

/** The numbers of those whose work of the month, or of an earlier one, a supervisor hasn't confirmed yet. */
export async function whoseReportsWait(reading: InCompany, month: string) {
  const { sql, session } = reading
  const waiting = await sql<{ user: number }>`select distinct user_id as "user" from prod_reports
    where company = ${session.company} and status in ${states(REPORT_STATES, 'waiting')} and wd <= ${lastDayOf(month)}`
  const users = new Set(waiting.map(({ user }) => user))
  return new Set([...(await accountsOf(reading))].flatMap(([no, user]) => (users.has(user) ? no : [])))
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
  const hasReported = ({ no }: Pick<Payslip, 'no'>) => workOf(no).made.some(({ qty }) => qty > 0)
  return new Set(
    depts.flatMap(([dept, own]) => (own.filter(hasReported).length > own.length / 2 ? dept : [])),
  )
}
