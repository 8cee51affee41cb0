/** Attendance groups: when and where their members punch. */
import type { AttGroup } from '../../../api/hr/attendance'
import { dayText } from '../../../api/times'
import { type InCompany, list } from '../../base/lists'
import { demoGroups } from '../demo'
import { OFFICE_HOURS } from '../../../api/hr/office-hours'
import { READ } from '../staff'

export const ATTENDANCE_GROUPS = list('attGroups', {
  read: READ,
  // Only the back end reads who was in a group earlier.
  othersSee: 'id on name in out rest flex place range coord late latePen absent absentPen users',
  initial: () => [OFFICE_HOURS],
  demo: demoGroups,
})

/** Stores a new or changed group. Who was to punch on earlier days stays so. */
export async function keepGroup(change: InCompany, group: AttGroup) {
  const before = await ATTENDANCE_GROUPS.get(change, group.id)
  const until = dayText(-1)
  const past = before?.past ?? []
  const { users, on } = past.find((each) => each.until >= until) ?? before ?? { users: [], on: false }
  const earlier = past.filter((each) => each.until < until)
  return ATTENDANCE_GROUPS.put(change, { ...group, past: [...earlier, { until, users, on }] })
}

/** Answers a function that tells an employee's group on a day: the first enabled one that lists them, else the very first. */
export async function groupsOf(reading: InCompany, day: string) {
  const all = await ATTENDANCE_GROUPS.all(reading)
  return groupsIn(all.map((group) => ({ ...group, ...group.past?.find(({ until }) => until >= day) })))
}

export function groupsIn(all: readonly AttGroup[]) {
  const listed = new Map(
    all
      .filter(({ on }) => on)
      .toReversed()
      .flatMap((group) => group.users.map((emp) => [emp, group] as const)),
  )
  return (emp = '') => listed.get(emp) ?? all[0] ?? OFFICE_HOURS
}
