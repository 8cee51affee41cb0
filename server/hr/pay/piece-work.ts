/** The one place where pay meets production. */
import { groupBy } from '../../../api/groups'
import { isPieceWorker } from '../../../api/hr/pay-rules'
import type { MyPay, Payslip } from '../../../api/hr/payroll'
import { round, sum, toCents, toYuan } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { dayText, instantOf, lastDayOf, thisMonth } from '../../../api/times'
import { REPORT_STATES } from '../../../api/production/states'
import { singleUnit } from '../../../api/measures'
import { type Amount, inEachUnit, inUnit } from '../../../api/warehouse/units'
import { states } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { recordOn } from '../../org/past-facts'
import { workerId } from '../../production/floor/workers'
import {
  isPieceWorkPaid,
  monthWages,
  PROCESS_LOGS,
  unpricedWork,
  wagesByStep,
} from '../../production/structure/process-logs'
import { ROUTINGS } from '../../production/structure/records'
import type { FixedSlip } from './kept'

const NO_WORK: { made: Amount[]; wages: number } = { made: [], wages: 0 }

/** Days of a month with the same salary and post. */
interface Terms {
  from: string
  until: string
  /** As it was then. */
  record: Employee
  /** Their pieces are paid, else the salary. */
  byPiece: boolean
}

/** The terms of a month, oldest first. Each day is paid by its own. */
export function termsIn(employee: Employee, month: string): Terms[] {
  const { past = [], join = '' } = employee
  // What held until their first day was never said of a day's work.
  const ends = past.flatMap(({ until }) => (until.startsWith(month) && until >= join ? until : []))
  return [...new Set([...ends, lastDayOf(month)])].map((until, at) => {
    const record = recordOn(employee, until)
    const from = at ? dayText(1, instantOf(ends[at - 1]!)) : `${month}-01`
    return { from, until, record, byPiece: isPieceWorker(record, 1) }
  })
}

/** The days with a salary of who went over from it to pieces within the month, or back. It pays for their reports, too. */
export function salariedIn(employee: Employee, month: string) {
  const terms = termsIn(employee, month)
  const salaried = terms.filter(({ byPiece }) => !byPiece)
  return salaried.length < terms.length ? salaried : []
}

async function coveredBySalary(
  reading: InCompany,
  employee: Employee,
  month: string,
  ids: readonly string[],
) {
  const salaried = salariedIn(employee, month)
  const logs = salaried.length ? await PROCESS_LOGS.all(reading, { during: month }) : []
  return logs.filter(
    ({ worker = '', date }) =>
      ids.includes(worker) && salaried.some(({ from, until }) => date >= from && date <= until),
  )
}

/** Answers a function that tells how many pieces an employee reported in the month, and what they earn with them. */
export async function pieceWork(reading: InCompany, month: string, employees: Employee[]) {
  const work = new Map<string, { made: Amount[]; wages: number }>()
  if (!(await isPieceWorkPaid(reading, month, month))) return () => NO_WORK
  const userOf = await accountsOf(reading)
  const byWorker = groupBy(await monthWages(reading, month, month), ({ worker }) => worker)
  for (const employee of employees) {
    const { no } = employee
    const ids = workersOf(no, userOf.get(no))
    const theirs = ids.flatMap((worker) => byWorker.get(worker) ?? [])
    if (!theirs.length) continue
    const covered = (await coveredBySalary(reading, employee, month, ids)).map(({ unit, qty, wage }) => {
      return { unit, qty: -qty, cents: -toCents(wage) }
    })
    const all = [...theirs, ...covered]
    // Beside paid pieces, those that earned nothing would only puzzle whoever reckons the wages again.
    const paid = all.filter(({ cents }) => cents)
    const made = inEachUnit((paid.length ? paid : all).map(inSingles)).filter(({ qty }) => qty)
    work.set(no, { made, wages: round(toYuan(sum(all, ({ cents }) => cents))) })
  }
  return (no: string) => work.get(no) ?? NO_WORK
}

/** "2 万件" are 20,000 件, but boxes are no pieces. */
function inSingles({ qty, unit }: Amount): Amount {
  const one = singleUnit(unit)
  return { qty: inUnit(qty, unit, one) ?? qty, unit: one }
}

/** The ids under which somebody's work was reported. */
const workersOf = (no: string, user = 0): [string, string] => [`e${no}`, workerId(user)]

/** The months, from this one on, in which an employee has reported work. */
export async function monthsWorked(reading: InCompany, from: string, { no, userId }: Employee) {
  const ids = workersOf(no, userId)
  const rows = await monthWages(reading, from, thisMonth())
  return rows.filter(({ worker }) => ids.includes(worker)).map(({ month }) => month)
}

/** What an employee has made in a month, by the step and its price, and how that comes to what the slip pays for pieces. */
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
  if (slip?.wages === undefined) return { made, wages, others: [] }
  const toCome = round(slip.wages - wages)
  const { base } = slip.typed
  const corrected = base === undefined ? 0 : round(base - slip.facts!.base)
  const others = [
    { why: `发薪后报工有变动，${toCome > 0 ? '从之后的工资扣回' : '计入之后的工资'}`, amount: toCome },
    { why: '人事更正', amount: corrected },
  ]
  return { made, wages, others: others.filter(({ amount }) => amount), paid: round(slip.wages + corrected) }
}

/** Answers a function that tells an employee's own of these rows. */
export async function ownOf<Row extends { worker?: string }>(reading: InCompany, rows: readonly Row[]) {
  const userOf = await accountsOf(reading)
  const byWorker = groupBy(rows, ({ worker = '' }) => worker)
  return (no: string) => workersOf(no, userOf.get(no)).flatMap((worker) => byWorker.get(worker) ?? [])
}

/** Answers a function that tells at which steps an employee's work of the month had no price, or no hours. */
export async function stepsWithout(reading: InCompany, month: string, what: '单价' | '工时') {
  const all = (await unpricedWork(reading)).filter((work) => work.month === month && work.lacks === what)
  const workOf = await ownOf(reading, all)
  return (no: string) => [...new Set(workOf(no).map(({ step }) => step))]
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
    depts.flatMap(([dept, ofDept]) => (ofDept.filter(hasReported).length > ofDept.length / 2 ? dept : [])),
  )
}
