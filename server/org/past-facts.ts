/** Pay and reports of a past day go by the salary, post and department of that day. */
import type { Employee, Former } from '../../api/org/people'
import { dayText, instantOf, isDay } from '../../api/times'
import { refuse } from '../base/endpoints'

/** The first day on which a new fact holds, as its user was asked: a day, or a month from its beginning. */
export function firstDayOf(from: string) {
  const day = `${from}-01`.slice(0, 10)
  if (!isDay(day) || day > dayText()) refuse('生效月份或日期不能晚于今天')
  return day
}

const FACTS = ['salary', 'pos', 'deptId'] as const

/** What the record keeps of earlier days, oldest first, once it holds new facts from this day on. */
export function pastAfter(before: Employee, after: Employee, from: string): Former[] | undefined {
  const { past = [], enrolled, join } = before
  const changed = FACTS.filter((fact) => (before[fact] || 0) !== (after[fact] || 0))
  // Until somebody enters since when they work here, an account's record has said nothing yet.
  if (!changed.length || (enrolled && !join)) return before.past
  const until = dayText(-1, instantOf(from))
  const then = recordOn(before, until)
  const pick = (valueOf: (fact: (typeof FACTS)[number]) => unknown): Partial<Former> =>
    Object.fromEntries(changed.map((fact) => [fact, valueOf(fact)]))
  return [
    ...past.filter((each) => each.until < until),
    // Nobody had no department: the first one has always been theirs.
    { until, ...pick((fact) => then[fact] || (fact === 'salary' ? 0 : undefined)) },
    ...past.filter((each) => each.until >= until).map((each) => ({ ...each, ...pick(() => undefined) })),
  ]
}

/** The record with the salary, post and department of that day. */
export function recordOn(employee: Employee, day: string): Employee {
  const former = employee.past?.filter(({ until }) => until >= day) ?? []
  return Object.assign({}, employee, ...former.toReversed().map(({ until: _until, ...facts }) => facts))
}
