/** The one place where pay meets production. */
import { groupBy } from '../../../api/groups'
import type { MyPay, Payslip } from '../../../api/hr/payroll'
import { round, sum, toYuan } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { lastDayOf, monthText, thisMonth } from '../../../api/times'
import { REPORT_STATES } from '../../../api/production/states'
import { type Amount, together } from '../../../api/warehouse/units'
import { states } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { workerId } from '../../production/floor/steps'
import { monthWages, unpricedWork, wagesByStep } from '../../production/structure/process-logs'
import { ROUTINGS } from '../../production/structure/records'
import type { FixedSlip } from './kept'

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
  for (const { no } of employees) {
    const own = workersOf(no, userOf.get(no)).flatMap((worker) => byWorker.get(worker) ?? [])
    for (const [of, rows] of groupBy(own, (row) => row.month))
      work.set(no + of, { made: together(rows), wages: round(toYuan(sum(rows, ({ cents }) => cents))) })
  }
  return (no: string, of = month) => work.get(no + of) ?? NOTHING
}

/** The ids under which somebody's work was reported. */
const workersOf = (no: string, user = 0): [string, string] => [`e${no}`, workerId(user)]

/** The months, from this one on, in which an employee has reported work. */
export async function monthsWorked(reading: InCompany, from: string, { no, userId }: Employee) {
  const own = workersOf(no, userId)
  const rows = await monthWages(reading, from, thisMonth())
  return rows.filter(({ worker }) => own.includes(worker)).map(({ month }) => month)
}

/**
 * What an employee has made in a month, by the step and its price, and how that comes to what the slip pays for pieces. It
 * may also pay for other months, and reports are corrected after it was paid.
 */
export async function ownPieces(
  reading: InCompany,
  month: string,
  { no, userId }: Employee,
  slip?: FixedSlip,
): Promise<MyPay['pieces']> {
  const rows = await wagesByStep(reading, month, workersOf(no, userId))
  const made = []
  for (const { rt, cents, ...row } of rows)
    made.push({ ...row, prod: (await ROUTINGS.get(reading, rt))?.prod ?? '', wage: round(toYuan(cents)) })
  const wages = sum(made, ({ wage }) => wage)
  const { pieces, base = 0, late = 0 } = slip ?? {}
  if (!pieces) return { made, wages, others: [] }
  const { [month]: own, ...earlier } = pieces
  const paid = round(late + (own === undefined ? 0 : base))
  const others = [
    ...Object.entries(earlier).map(([of, amount]) => ({ why: `${monthText(of)}的计件`, amount })),
    { why: '发薪后报工有变动，计入之后的工资', amount: round((own ?? 0) - wages) },
    { why: '人事更正', amount: round(paid - sum(Object.values(pieces), (amount) => amount)) },
  ]
  return { made, wages, others: others.filter(({ amount }) => amount), paid }
}

/** Answers a function that tells at which steps an employee's work of the month had no price, or no hours. */
export async function stepsWithout(reading: InCompany, month: string, what: '单价' | '工时') {
  const userOf = await accountsOf(reading)
  const all = (await unpricedWork(reading)).filter((work) => work.month === month && work.lacks === what)
  const byWorker = groupBy(all, ({ worker }) => worker)
  return (no: string) => {
    const own = workersOf(no, userOf.get(no)).flatMap((worker) => byWorker.get(worker) ?? [])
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
