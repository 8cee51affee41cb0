/** Who holds a door authorisation: an employee is known by their number, a department by its id, others by name alone. */
import { bareName } from '../../../api/names'
import { isWorking } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import type { Person, PersonFields } from '../../../api/park/access/doors'
import type { Flag } from '../../../api/schemas'
import type { Sql } from '../../base/database'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { employeesOf } from '../../org/employees'
import { theOneCalled } from '../../org/typed-names'

/** A row with what its employee's record and its department say today. */
export interface Joined {
  name: string
  status: Flag
  dept: string
  record: string | null
  dept_today: string | null
}

/** The row as its employee and its department are called today. Who has left passes no door any more. */
export function asToday<Row extends Joined>({ record, dept_today, ...row }: Row) {
  const employee: Partial<Employee> = JSON.parse(record ?? '{}')
  const status: Flag = row.status && isWorking(employee) ? 1 : 0
  return { ...row, name: employee.name ?? row.name, dept: dept_today ?? row.dept, status }
}

export interface Holder extends Person {
  /** The day from which the person is expected at work. */
  since: string
}

export async function holdersOf(sql: Sql, company: number): Promise<Holder[]> {
  const rows = await sql<Holder & Joined>`
    select p.id, p.name, p.emp, p.dept, p.job_no, p.card_no, p.phone, p.person_type, p.status, p.since, p.demo,
      e.data as record, d.name as dept_today
    from access_persons p left join employees e on e.company = p.company and e.no = p.emp
    left join departments d on d.company = p.company and d.id = p.dept_id
    where p.company = ${company} order by p.id`
  return rows.map(asToday)
}

type Meant = Pick<PersonFields, 'name' | 'emp' | 'job_no' | 'person_type'>

/**
 * The number of the employee who is meant; empty for a visitor or a contractor, who may share an employee's name, and
 * for a name that no employee bears. Namesakes are told apart by their number, or by a choice from the list.
 */
export async function employeeMeant({ sql, session }: InCompany, { name, emp, job_no, person_type }: Meant) {
  if (person_type !== '员工') return ''
  const working = (await employeesOf(sql, session.company)).filter(isWorking)
  if (emp) return working.find(({ no }) => no === emp)?.no ?? refuse('该员工不存在或已离职，请重新选择')
  const named = working.filter((each) => bareName(each.name) === bareName(name))
  const found = named.find(({ no }) => no === job_no.trim()) ?? theOneCalled(named, name)
  return found?.no ?? ''
}
