/** Brings the employees of older versions up to date. */
import type { Employee, Former } from '../../api/org/people'
import { dayText, instantOf, lastDayOf } from '../../api/times'
import type { Upgrade } from '../base/upgrades'
import { recordOn } from './past-facts'

/**
 * A record kept all facts of earlier days, empty where nobody had said them, and those were taken as they stood at the end of
 * the month in which somebody entered them.
 */
export const saidFacts: Upgrade = async ({ sql, session: { company } }) => {
  const rows = await sql<{ no: string; data: string }>`
    select no, data from employees where company = ${company} and data like '%"past":%'`
  for (const { no, data } of rows) {
    const record: Employee = JSON.parse(data)
    const past: Former[] = []
    for (const { until, ...then } of record.past!.toReversed()) {
      const later = recordOn({ ...record, past }, lastDayOf(dayText(1, instantOf(until)).slice(0, 7)))
      const isSaid = then.pos && (then.salary || !['员工', '管理员'].includes(then.pos))
      const pos = isSaid ? then.pos : later.pos
      const salary = then.salary || (pos === later.pos ? later.salary : 0)
      past.unshift({ until, salary, pos, deptId: then.deptId || later.deptId })
    }
    const now = JSON.stringify({ ...record, past })
    await sql`update employees set data = ${now} where company = ${company} and no = ${no}`
  }
}
