/**
 * Where payslips are kept. A slip is stored by the first action that touches it; until then it is made afresh from the
 * employee's record, so a newcomer has one at once.
 */
import { calcPay, salaryDue } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import { inScope, type Scope, workedIn } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { monthBefore, thisMonth, timeText } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { employeesOf, ownRecord, scopeOf } from '../../org/employees'
import { DEMO_OVERTIME } from '../demo'
import { checkedMonth } from '../staff'
import { hoursToPay } from '../overtime'

export const payslipsTables = [
  `create table payslips (
    company bigint not null, month text not null, emp text not null, st text not null, data text not null,
    primary key (company, month, emp));
  create index payslips_by_person on payslips (company, emp, month)`,
]

/** The months in which slips are still made: this one, and the last, whose pay goes out in this one. */
const openMonths = () => [thisMonth(), monthBefore(thisMonth())]

/** Whoever worked here on a day of the month has a slip for it, also after leaving. */
export const isOnPayroll = (employee: Employee, month: string) =>
  openMonths().includes(month) && workedIn(employee, month)

export const isOpen = ({ st }: Pick<Payslip, 'st'>) => st === '待发放'

/** Answers whether the caller may change or pay a slip. Nobody but the owner does that with their own. */
export async function mayTouch(reading: Acting) {
  const own = reading.session.owner ? undefined : await ownRecord(reading)
  return ({ no }: Pick<Payslip, 'no'>) => no !== own?.no
}

/** Whose pay the caller sees: everybody's where they keep all records, and that of the department that they head. */
export async function payScopeOf(reading: Acting): Promise<Scope> {
  const scope = await scopeOf(reading)
  return scope.all || scope.isHead ? scope : { ...scope, dept: undefined }
}

/**
 * The part of somebody's salary that the month brings. Records that were entered in the company's own first month
 * often say only when they were entered, so there joining late takes nothing off.
 */
export async function salaryIn({ sql, session }: InCompany, month: string) {
  const [company] = await sql<{
    at: number
  }>`select created_at as at from companies where id = ${session.company}`
  const isFirst = timeText(company!.at).startsWith(month)
  return ({ salary = 0, join, left }: Employee) =>
    salaryDue(salary, month, isFirst ? { left } : { join, left })
}

/** A month's slips of the people whose pay the caller sees, in the order of the employees, and those people. */
export async function payrollOf(reading: Acting, month: string) {
  const { sql, session } = reading
  const rows = await sql<{ emp: string; data: string }>`
    select emp, data from payslips where company = ${session.company} and month = ${checkedMonth(month)}`
  const stored = new Map(rows.map(({ emp, data }) => [emp, data]))
  const employees = await employeesOf(sql, session.company)
  const hoursOf = isDemoCompany(reading) ? () => DEMO_OVERTIME : await hoursToPay(reading, month)
  const scope = await payScopeOf(reading)
  const dueOf = await salaryIn(reading, month)
  const slips = employees.flatMap((employee): Payslip | [] => {
    const { no, name, dept, pos, salary = 0 } = employee
    if (!inScope(scope, employee)) return []
    if (stored.has(no)) {
      const slip: Payslip = JSON.parse(stored.get(no)!)
      // Until it is paid, a slip goes with its employee into another or a renamed department.
      return isOpen(slip) ? { ...slip, name, dept, pos } : slip
    }
    if (!isOnPayroll(employee, month)) return []
    return {
      no,
      name,
      dept,
      pos,
      month,
      ...calcPay(salary, hoursOf(no), dueOf(employee)),
      otH: hoursOf(no),
      st: '待发放',
      paidAt: '',
      confirmAt: '',
      note: '',
      rev: 0,
    }
  })
  return {
    slips,
    employees: new Map(employees.map((each) => [each.no, each])),
  }
}

export async function slipOf(reading: Acting, month: string, no: string) {
  return (await payrollOf(reading, month)).slips.find((slip) => slip.no === no) ?? refuse('工资条不存在')
}

export async function keepSlip({ sql, session }: InCompany, slip: Payslip) {
  await sql`insert into payslips (company, month, emp, st, data)
    values (${session.company}, ${slip.month}, ${slip.no}, ${slip.st}, ${JSON.stringify({ ...slip, rev: slip.rev + 1 })})
    on conflict (company, month, emp) do update set st = excluded.st, data = excluded.data`
}

/** Every slip of the month that is stored. */
export async function slipsOfMonth({ sql, session }: InCompany, month: string): Promise<Payslip[]> {
  const rows = await sql<{ data: string }>`
    select data from payslips where company = ${session.company} and month = ${month}`
  return rows.map(({ data }) => JSON.parse(data))
}

/** One person's paid slips, oldest first. */
export async function paidSlipsOf({ sql, session }: InCompany, emp: string): Promise<Payslip[]> {
  const rows = await sql<{ data: string }>`
    select data from payslips where company = ${session.company} and emp = ${emp} and st <> '待发放' order by month`
  return rows.map(({ data }) => JSON.parse(data))
}

/** Everybody's paid slips of the year's months before this one, by employee number. */
export async function paidEarlierInYear({ sql, session }: InCompany, month: string) {
  const rows = await sql<{ emp: string; data: string }>`select emp, data from payslips
    where company = ${session.company} and month >= ${`${month.slice(0, 4)}-01`} and month < ${month} and st <> '待发放'`
  const slips = new Map<string, Payslip[]>()
  for (const { emp, data } of rows) slips.set(emp, [...(slips.get(emp) ?? []), JSON.parse(data)])
  return slips
}

export async function payrollMonths({ sql, session }: InCompany) {
  const rows = await sql<{
    month: string
  }>`select distinct month from payslips where company = ${session.company}`
  return newestFirst([...openMonths(), ...rows.map(({ month }) => month)])
}

export const newestFirst = (months: string[]) => [...new Set(months)].sort().toReversed()
