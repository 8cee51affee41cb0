/** By whose hours somebody works today: those of the shift that the roster gives them, else those of their group. */
import type { AttGroup } from '../../api/hr/attendance'
import { shiftAt } from '../../api/hr/attendance-rules'
import type { Shift } from '../../api/hr/roster'
import { dayText } from '../../api/times'
import type { InCompany } from '../base/lists'
import { whoLeftOn } from './days'
import { ATTENDANCE_GROUPS, groupsOf } from './groups'
import { ROSTER } from './roster'

export interface Duty {
  group: AttGroup
  /** The shift that runs now. */
  shift: ReturnType<typeof shiftAt>
  planned?: Shift
}

/** Answers a function that tells where an employee stands in their shift at this moment. */
export async function dutiesAt(reading: InCompany, now = Date.now()) {
  const groupOf = await groupsOf(reading)
  const groups = new Map((await ATTENDANCE_GROUPS.all(reading)).map((group) => [group.id, group]))
  const [yesterday, today] = [dayText(-1, now), dayText(0, now)]
  const planned = new Map<string, Shift>()
  for (const day of [yesterday, today])
    for (const shift of await ROSTER.all(reading, { during: day })) planned.set(day + shift.emp, shift)

  const hasNights = [...groups.values()].some((group) => group.out < group.in)
  const gone = hasNights ? await whoLeftOn(reading, yesterday) : new Set<string>()

  function dutyOn(day: string, emp: string): Duty {
    const shift = planned.get(day + emp)
    const group = groups.get(shift?.group ?? 0) ?? groupOf(emp)
    return { group, shift: shiftAt(group, now), planned: shift }
  }
  return (emp = ''): Duty => {
    // Last night's shift may still run, whatever the roster says of today. Who has clocked out may begin the next one.
    const [last, next] = [dutyOn(yesterday, emp), dutyOn(today, emp)]
    const isNextNearer = next.shift.day === today && next.shift.sinceStart > last.shift.untilEnd
    return last.shift.day === yesterday && !(gone.has(emp) && isNextNearer) ? last : next
  }
}
