/**
 * By whose hours somebody works today: those of the shift that the roster gives them, else those of their group. Where the
 * roster only says 晚班, these are the hours of a group that works at night.
 */
import type { AttGroup } from '../../../api/hr/attendance'
import { hasCome, isAtWork, isOfClass, shiftAt } from '../../../api/hr/attendance-rules'
import type { Shift } from '../../../api/hr/roster'
import { dayText } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { everybodysDays, whoCameOn } from './days'
import { ATTENDANCE_GROUPS, groupsIn } from './groups'
import { ROSTER } from '../roster'

export interface Duty {
  group: AttGroup
  /** The shift that runs now. */
  shift: ReturnType<typeof shiftAt>
  planned?: Shift
  /** The company has hours for this class of shift, so that lateness can be judged. */
  isJudged: boolean
}

/** Where an employee stands in their shift at this moment. */
export const dutyOf = async (reading: InCompany, emp = '', now = Date.now()) =>
  (await dutiesAt(reading, now, emp))(emp)

/** Answers a function that tells it of everybody, or of `only` one. */
export async function dutiesAt(reading: InCompany, now = Date.now(), only?: string) {
  const [yesterday, today] = [dayText(-1, now), dayText(0, now)]
  const [all, { left, atWork }, ...rosters] = await Promise.all([
    ATTENDANCE_GROUPS.all(reading),
    whoCameOn(reading, yesterday, only),
    ROSTER.all(reading, { during: yesterday, of: only }),
    ROSTER.all(reading, { during: today, of: only }),
  ])
  const groupOf = groupsIn(all)
  const groups = new Map(all.map((group) => [group.id, group]))
  const inUse = all.filter(({ on }) => on)
  const planned = new Map(rosters.flat().map((shift) => [shift.date + shift.emp, shift]))

  function dutyOn(day: string, emp: string): Duty {
    const shift = planned.get(day + emp)
    const ownGroup = groupOf(emp)
    const fits = (group: AttGroup) => !shift || isOfClass(shift.cls, group)
    const group = groups.get(shift?.group ?? 0) ?? [ownGroup, ...inUse].find(fits) ?? ownGroup
    const isJudged = Boolean(shift?.group) || fits(group)
    return {
      group,
      shift: shiftAt(group, now, day === yesterday && atWork.has(emp)),
      planned: shift,
      isJudged,
    }
  }
  return (emp = ''): Duty => {
    // Last night's shift may still run, whatever the roster says of today. Who has clocked out may begin the next one.
    const [last, next] = [dutyOn(yesterday, emp), dutyOn(today, emp)]
    const isNextNearer = next.shift.day === today && next.shift.sinceStart > last.shift.untilEnd
    return last.shift.day === yesterday && !(left.has(emp) && isNextNearer) ? last : next
  }
}

/**
 * Whether those who have punched for the shift that runs now are still at work, by their employee numbers. Last evening's
 * shift counts until it clocks out, and so does whoever forgot to.
 */
export async function punchedNow(reading: InCompany) {
  const [days, dutyOf] = await Promise.all([
    everybodysDays(reading, dayText(-1), dayText()),
    dutiesAt(reading),
  ])
  const now = days.filter((each) => each.day === dutyOf(each.emp).shift.day && hasCome(each))
  return new Map(now.map((each) => [each.emp, isAtWork(each)]))
}
