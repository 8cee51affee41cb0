/** Attendance groups: when and where their members punch. */
import type { AttGroup } from '../../api/hr/attendance'
import { type InCompany, list } from '../base/lists'
import { demoGroups } from './demo'
import { OFFICE_HOURS } from './office-hours'
import { READ } from './staff'

export const ATTENDANCE_GROUPS = list('attGroups', {
  key: 'id',
  read: READ,
  initial: () => [OFFICE_HOURS],
  demo: demoGroups,
})

/** Answers a function that tells an employee's group: the first enabled one that lists them, else the very first. */
export const groupsOf = async (reading: InCompany) => groupsIn(await ATTENDANCE_GROUPS.all(reading))

export function groupsIn(all: readonly AttGroup[]) {
  const listed = new Map(
    all
      .filter(({ on }) => on)
      .toReversed()
      .flatMap((group) => group.users.map((emp) => [emp, group] as const)),
  )
  return (emp = '') => listed.get(emp) ?? all[0] ?? OFFICE_HOURS
}
