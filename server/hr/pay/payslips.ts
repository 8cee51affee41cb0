/** A month's payslips. Until it is paid, a slip is reckoned from the month's facts and from what was typed on it. */
import { closableMonths } from '../../../api/finance/ledger/health'
import { WAGES_OWED } from '../../../api/finance/ledger/subjects'
import { calcPay } from '../../../api/hr/demo-pay'
import { type Reckoned, reckoned, type Typed } from '../../../api/hr/pay-rules'
import { inScope, type Scope, workedIn } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { isHigher } from '../../../api/rights'
import { lastDayOf, monthBefore } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'
import { accruesFrom, movedIn } from '../../finance/ledger/balances'
import { employeesOf, scopeOf } from '../../org/employees'
import { activeMembers, ownerOf } from '../../org/people'
import { DEMO_OVERTIME } from '../demo'
import { checkedMonth } from '../staff'
import { type FixedSlip, isOpen, isPaid, type KeptSlip, keptSlips } from './kept'
import { lateIn, openMonths } from './late'
import { firstMonthHere, workIn, yearsBefore } from './work'

/** Whoever worked here on a day of the month has a slip for it, also after leaving. */
export const isOnPayroll = (employee: Employee, month: string) =>
  openMonths().includes(month) && workedIn(employee, month)

/**
 * Whose pay the caller sees: everybody's where they keep all records, and that of the departments that they head, without
 * those whose level is above their own.
 */
export async function payScopeOf(reading: Acting) {
  const { all, isHead, dept, below } = await scopeOf(reading)
  const above = new Set(
    (await activeMembers(reading)).filter((each) => isHigher(each, reading.session)).map(({ id }) => id),
  )
  const scope: Pick<Scope, 'all' | 'dept' | 'below'> = { all, dept: isHead ? dept : undefined, below }
  const sees = (each: Employee) => all || (inScope(scope, each) && !above.has(each.userId ?? 0))
  return { ...scope, sees }
}

/**
 * A month's slips of the people whose pay the caller sees, or of `only` one of them, in the order of the employees. Where
 * any is open, or the month goes on, `reckon` and `workOf` tell the facts behind it.
 */
export async function payrollOf(reading: Acting, month: string, only?: string) {
  const employees = await employeesOf(reading.sql, reading.session.company, lastDayOf(checkedMonth(month)))
  const kept = await keptSlips(reading, { from: month, before: monthBefore(month, -1) })
  const keptOf = new Map(kept.map((slip) => [slip.no, slip]))
  const { sees } = await payScopeOf(reading)
  const isMade = openMonths().includes(month)
  // A month that gets no more slips, and is settled, asks for no facts.
  const { reckon, workOf } =
    isMade || kept.some(isOpen) ? await reckoningOf(reading, month, employees, only) : {}
  const owner = await ownerOf(reading)
  /** An owner who takes no salary has no slip, and whoever has left has one where something is still due. */
  function hasSlip(employee: Employee) {
    if (isOnPayroll(employee, month) && (employee.salary || employee.userId !== owner.id)) return true
    const { wages, late } = (isMade && workOf?.(employee)) || {}
    return Boolean(wages || late?.length)
  }
  const listed = employees.filter(
    (each) =>
      (only === undefined || each.no === only) && sees(each) && (keptOf.has(each.no) || hasSlip(each)),
  )
  const slips = listed.map((employee): FixedSlip => {
    const { no, name, dept, pos } = employee
    const slip = keptOf.get(no)
    if (slip && isPaid(slip)) return slip
    const { note = '', typed = {}, facts, otH }: Partial<KeptSlip> = slip ?? {}
    const open = { st: '待发放' as const, paidAt: '', confirmAt: '', note, typed, facts }
    const hours = typed.ot !== undefined && otH !== undefined && { otH }
    return Object.assign({ no, name, dept, pos, month, ...open }, reckon!(employee, typed), hours)
  })
  return { slips, employees: new Map(employees.map((each) => [each.no, each])), reckon, workOf }
}

/**
 * Answers what reckons an employee's slip with the figures that were typed, and the facts behind it. Those of the
 * demonstration have none.
 */
export async function reckoningOf(reading: InCompany, month: string, employees: Employee[], only?: string) {
  const demoPay = ({ salary = 0 }: Employee, typed: Typed): Reckoned => ({
    ...calcPay(salary, DEMO_OVERTIME),
    ...typed,
  })
  if (isDemoCompany(reading)) return { reckon: demoPay }
  const factsOf = await workIn(reading, month, employees, only)
  const lateFor = await lateIn(reading, month, employees, only)
  const yearOf = await yearsBefore(reading, month)
  const workOf = (employee: Employee, typed?: Typed) => ({
    ...factsOf(employee, typed),
    late: lateFor(employee),
  })
  function reckon(employee: Employee, typed: Typed) {
    const work = workOf(employee, typed)
    const { base: _, ...others } = typed
    const isSalary = !employee.salary && work.wages === undefined
    return reckoned(work, isSalary ? others : typed, yearOf(employee))
  }
  return { reckon, workOf }
}

export async function slipOf(reading: Acting, month: string, no: string) {
  return (await payrollOf(reading, month, no)).slips[0] ?? refuse('工资条不存在')
}

export async function payrollMonths(reading: InCompany) {
  const { sql, session } = reading
  // The wages of the month before may still be paid here.
  const first = monthBefore(await firstMonthHere(reading))
  const rows = await sql<{ month: string }>`
    select distinct month from payslips where company = ${session.company}`
  return newestFirst([...openMonths().filter((month) => month >= first), ...rows.map(({ month }) => month)])
}

/**
 * Payslips book a month's wages when they are paid. Somebody may also write them down by hand. What was earned before the books
 * began stands in their opening balances.
 */
export const wagesCheck: Check = async (reading) => {
  let booked = ''
  const begin = await accruesFrom(reading)
  for (const month of closableMonths().filter((month) => month >= begin)) {
    if ((await movedIn(reading, month, WAGES_OWED)).credit > 0) {
      booked = month
      continue
    }
    const employees = await employeesOf(reading.sql, reading.session.company, lastDayOf(month))
    if (
      employees.some((each) => each.salary && workedIn(each, month)) &&
      (await unpaidMonth(reading, month))
    ) {
      const cure = { action: 'vSalary', actionName: '去发放' } as const
      return { 工资: ['missing', `${month} 的工资还没有发放，人事发放后才记入该月`, cure] }
    }
  }
  return { 工资: booked ? ['ok', `${booked} 的工资已记账`] : ['na', '没有待记账的工资'] }
}

/** The month, if the company was here by then and has paid nobody for it. */
export async function unpaidMonth(reading: InCompany, month: string) {
  if (isDemoCompany(reading) || month < (await firstMonthHere(reading))) return undefined
  const kept = await keptSlips(reading, { from: month, before: monthBefore(month, -1) })
  return kept.every(isOpen) ? month : undefined
}

export const newestFirst = (months: string[]) => [...new Set(months)].sort().toReversed()
