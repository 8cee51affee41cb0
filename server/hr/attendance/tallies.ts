/** A month of punches, leave and overtime, person by person: for every screen and for the pay. */
import { stateOf } from '../../../api/approval/documents/record'
import { groupBy } from '../../../api/groups'
import { type Day, expectedDays, hasCome, tallied } from '../../../api/hr/attendance-rules'
import type { Tally } from '../../../api/hr/statistics'
import { sum } from '../../../api/money'
import { isWorkDay, daysOfMonth, dayText, lastDayOf } from '../../../api/times'
import type { Employee } from '../../../api/org/people'
import type { InCompany } from '../../base/lists'
import { daysIn, daysWorked, firstPunches, punchedSince } from './days'
import { groupsOf } from './groups'
import { OVERTIME } from '../applications/request-records'
import { ROSTER } from '../roster'

type Person = Pick<Employee, 'no' | 'join' | 'left' | 'away'>

export async function tallyOf(reading: InCompany, employee: Person, month: string) {
  return (await talliesOf(reading, month, employee.no))(employee)
}

/** Answers a function that tells each employee's tally, or only that of one of them. */
export async function talliesOf(reading: InCompany, month: string, only?: string) {
  const ofMonth = { of: only, during: month }
  const [daysOf, shifts, overtime, punchesSince, groupOf] = await Promise.all([
    daysIn(reading, month, only),
    ROSTER.all(reading, ofMonth),
    OVERTIME.all(reading, ofMonth),
    firstPunches(reading, only),
    groupsOf(reading, lastDayOf(month)),
  ])
  const shiftsOf = groupBy(shifts, ({ emp }) => emp)
  const passed = overtime.filter(({ st }) => stateOf(st).passed)
  const overtimeOf = groupBy(passed, ({ emp }) => emp)
  const workdays = await workdaysIn(reading, month, daysOf)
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
  const shiftsOf = groupBy(await ROSTER.all(reading, { during: month }), ({ emp }) => emp)
  const found = await daysIn(reading, month)
  const workdays = await workdaysIn(reading, month, found)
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

/**
 * Monday to Friday, without the days on which none of those who punch came: nobody need enter a holiday. `found` holds
 * days of some or all of them.
 */
async function workdaysIn(reading: InCompany, month: string, found: ReadonlyMap<string, readonly Day[]>) {
  const workdays = daysOfMonth(month).filter(isWorkDay)
  const daysWithPunches = new Set<string>()
  for (const days of found.values()) for (const day of days) if (hasCome(day)) daysWithPunches.add(day.day)
  const quiet = workdays.filter((day) => day < dayText() && !daysWithPunches.has(day))
  if (!quiet.length) return workdays
  const since = await punchedSince(reading, SEVERAL)
  if (!since) return workdays
  const worked = await daysWorked(reading, quiet[0]!, quiet.at(-1)!)
  return workdays.filter((day) => !quiet.includes(day) || day <= since || worked.has(day))
}
