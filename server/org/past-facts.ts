/** Pay and reports of a past day go by the salary, post and department of that day. */
import type { Employee, Former } from '../../api/org/people'
import { dayText, instantOf, lastDayOf, thisMonth } from '../../api/times'
import { refuse } from '../base/endpoints'
import { postOf } from './people'

type Facts = Omit<Former, 'until'>
const factsOf = ({ salary = 0, pos, deptId = 0 }: Partial<Facts> & { pos: string }): Facts => {
  return { salary, pos, deptId }
}
const dayAfter = (day: string, days = 1) => dayText(days, instantOf(day))

/** The day from which a fact holds whose user was asked 从哪月起. */
export function firstDayOf(month: string) {
  if (month > thisMonth()) refuse('生效月份不能晚于本月')
  return `${month}-01`
}

/** What a new record says of the days before it was entered. */
export const nothingSaid = (): Former[] => [{ until: dayText(-1), salary: 0, pos: '', deptId: 0 }]

/** What the record keeps of earlier days, oldest first, once it holds new facts from this day on. */
export function pastAfter(before: Employee, after: Employee, from: string): Former[] | undefined {
  const { past = [] } = before
  const [old, now] = [factsOf(before), factsOf(after)]
  const changes = Object.fromEntries(
    Object.entries(now).filter(([key, value]) => old[key as keyof Facts] !== value),
  )
  if (!Object.keys(changes).length) return before.past
  const until = dayAfter(from, -1)
  return [
    ...past.filter((each) => each.until < until),
    { until, ...factsOf(past.find((each) => each.until >= until) ?? before) },
    ...past.filter((each) => each.until > until).map((each) => ({ ...each, ...changes })),
  ]
}

/**
 * The record with the salary, post and department of that day. A new company fills in its records late. So what was
 * still empty on that day is taken as it stood at the end of the month in which somebody entered it.
 */
export function recordOn(employee: Employee, day: string): Employee {
  const former = employee.past?.find(({ until }) => until >= day)
  if (!former) return employee
  const { salary, deptId } = former
  const later = recordOn(employee, lastDayOf(dayAfter(former.until).slice(0, 7)))
  const isPostSaid = former.pos && (salary || !UNSAID_POSTS.has(former.pos))
  const pos = isPostSaid ? former.pos : later.pos
  return {
    ...employee,
    pos,
    deptId: deptId || later.deptId,
    // Whoever worked by the piece in another post had no salary there.
    salary: salary || (pos === later.pos ? later.salary : 0),
  }
}

/** The posts of members who were given none. */
const UNSAID_POSTS = new Set(['staff', 'admin'].map((role) => postOf({ pos: '', role })))
