/** So many employees, ten to a department, and their punches. For each further year, a tenth as many have left. */
import { daysFrom, dayText, isWorkDay } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { addDepartment } from '../../../server/org/departments'
import { addEmployee } from '../../../server/org/employees'

/**
 * Builds the departments, then their employees, and last the punches, which one statement a day
 * selects from the employees already stored. The number of people must be a multiple of ten, or
 * the remainders would name departments that don't exist.
 */
export async function fillEmployees({ sql, session: { company } }: Acting, years = 1, people = 2000) {
  const departments = people / 10
  const ids: number[] = []
  for (let i = 0; i < departments; i++) {
    // The first 20 stand at the top and the rest hang below them by turns: 45 gets 5 as its
    // parent.
    const parent = i < 20 ? 0 : ids[i % 20]!
    ids.push(await addDepartment(sql, company, { name: `车间${i}`, parent, posts: [], heads: [] }))
  }
  for (let i = 1; i <= people + departments * (years - 1); i++) {
    const post = { dept: `车间${i % departments}`, pos: i % 3 ? '技术员' : '操作工' }
    await addEmployee(sql, company, {
      no: `E${1000 + i}`,
      name: `员工${i}`,
      ...post,
      join: '2020-01-01',
      salary: 6000 + i,
      ...(i > people && { st: '离职' }),
    })
  }
  for (const day of daysFrom(dayText(1 - 365 * years), 365 * years).filter(isWorkDay)) {
    // Those who have left punch only on days before the last 365, of which there are none with a
    // single year.
    await sql`insert into attendance (company, day, emp, came, came_st, went, went_st)
      select company, ${day}, no, '08:20', '正常', '17:40', '正常' from employees
      where company = ${company} and (${day} < ${dayText(-364)} or data not like '%离职%')`
  }
}
