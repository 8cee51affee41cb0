/** A month of punches, leave and overtime, person by person: for every screen and for the pay. */
import { stateOf } from '../../api/approval/documents/record'
import { groupBy } from '../../api/groups'
import { expectedDays, tallied } from '../../api/hr/attendance-rules'
import type { Tally } from '../../api/hr/statistics'
import { sum } from '../../api/money'
import { isWorkDay, daysOfMonth, dayText, lastDayOf } from '../../api/times'
import type { Employee } from '../../api/org/people'
import type { InCompany } from '../base/lists'
import { daysIn, firstPunches } from './days'
import { groupsOf } from './groups'
import { OVERTIME } from './request-records'
import { ROSTER } from './roster'

type Person = Pick<Employee, 'no' | 'join' | 'left' | 'away'>

export async function tallyOf(reading: InCompany, employee: Person, month: string) {
  return (await talliesOf(reading, month, employee.no))(employee)
}

/** Answers a function that tells each employee's tally, or only that of one of them. */
export async function talliesOf(reading: InCompany, month: string, only?: string) {
  const within = { of: only, during: month }
  const daysOf = await daysIn(reading, month, only)
  const shiftsOf = groupBy(await ROSTER.all(reading, within), ({ emp }) => emp)
  const passed = (await OVERTIME.all(reading, within)).filter(({ st }) => stateOf(st).passed)
  const overtimeOf = groupBy(passed, ({ emp }) => emp)
  const punchesSince = await firstPunches(reading)
  const workdays = await workdaysIn(reading, month, [...punchesSince.values()])
  const groupOf = await groupsOf(reading)
  return (person: Person): Tally => {
    const { no } = person
    const shifts = new Map((shiftsOf.get(no) ?? []).map((shift) => [shift.date, shift]))
    return {
      ...tallied({
        workdays,
        stay: person,
        days: daysOf.get(no) ?? [],
        shifts,
        punchesSince: groupOf(no).on ? punchesSince.get(no) : undefined,
      }),
      otH: Math.max(
        0,
        sum(overtimeOf.get(no) ?? [], ({ hours }) => hours),
      ),
    }
  }
}

/**
 * The month's working days, and a function that tells on which days an employee is to come, without those of leave.
 * Whoever has no record comes on the working days.
 */
export async function calendarOf(reading: InCompany, month: string) {
  const workdays = await workdaysIn(reading, month, [...(await firstPunches(reading)).values()])
  const shiftsOf = groupBy(await ROSTER.all(reading, { during: month }), ({ emp }) => emp)
  const found = await daysIn(reading, month)
  function daysOf(person?: Person) {
    if (!person) return workdays
    const shifts = new Map((shiftsOf.get(person.no) ?? []).map((shift) => [shift.date, shift]))
    return expectedDays({ workdays, stay: person, shifts }).filter(
      (day) => !found.get(person.no)?.some((each) => each.day === day && each.on_leave),
    )
  }
  return { workdays, daysOf }
}

/** So many people don't stay away on one day by chance. */
const SEVERAL = 3

/** Monday to Friday, without the days on which none of those who punch came: nobody need enter a holiday. */
async function workdaysIn({ sql, session }: InCompany, month: string, firstPunches: string[]) {
  const rows = await sql<{ day: string }>`select distinct day from attendance
    where company = ${session.company} and day >= ${`${month}-01`} and day <= ${lastDayOf(month)}
      and (came <> '' or vouched_in = 1 or vouched_out = 1)`
  const worked = new Set(rows.map(({ day }) => day))
  const punchedBefore = (day: string) => firstPunches.filter((first) => first < day).length
  const isHoliday = (day: string) => day < dayText() && !worked.has(day) && punchedBefore(day) >= SEVERAL
  return daysOfMonth(month).filter((day) => isWorkDay(day) && !isHoliday(day))
}
