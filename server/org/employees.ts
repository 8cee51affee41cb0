/** The employee records. */
import { Employee, EmployeeList, type EmployeesApi } from '../../api/org/people'
import { type Caller, mayUse } from '../base/caller'
import type { Sql } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import { logOrg } from './log'

export const employeesTables = [
  `create table employees (
    company bigint not null, no text not null, id bigint not null, data text not null, primary key (company, no));
  create index employees_in_order on employees (company, id)`,
]

export const employees: Endpoints<EmployeesApi> = {
  'GET /hr/emps': {
    right: 'member',
    async run({ sql, session }) {
      const people = await employeesOf(sql, session.company)
      if (mayUse(session, { module: 'hr' })) return people
      const own = await ownRecord(sql, session, people)
      return people.map((employee) => (employee === own ? employee : card(employee)))
    },
  },

  'POST /hr/emp/save': {
    right: { module: 'hr', edit: true },
    body: Employee,
    async run({ sql, session, body }) {
      const [old] = await sql<{ id: number; data: string }>`
        select id, data from employees where company = ${session.company} and no = ${body.no}`
      if (!old) {
        await logOrg(sql, session, '员工', '新增', body.name, `${body.no} · ${placeOf(body)}`)
        return { id: await addEmployee(sql, session.company, body) }
      }
      const before: Employee = JSON.parse(old.data)
      if (!isSamePerson(before, body)) refuse(`工号 ${body.no} 已属于${before.name}，请换一个工号`)
      // Fields that weren't sent stay as they are.
      await keepEmployee(sql, session.company, { ...before, ...body })
      await logOrg(sql, session, '员工', '修改', body.name, changeText(before, body))
      return { id: old.id }
    },
  },

  'POST /hr/emp/bulk': {
    right: { module: 'hr', edit: true },
    body: EmployeeList,
    limit: 8_000_000,
    async run({ sql, session, body }) {
      const kept = new Map(
        (await employeesOf(sql, session.company)).map((employee) => [employee.no, employee]),
      )
      const before = kept.size
      for (const employee of body.items) {
        const other = kept.get(employee.no)
        if (!other) await addEmployee(sql, session.company, employee)
        else if (!isSamePerson(other, employee))
          refuse(`工号 ${employee.no} 已属于${other.name}，请换一个工号`)
        kept.set(employee.no, employee)
      }
      if (kept.size > before) await logOrg(sql, session, '员工', '批量新增', `${kept.size - before} 人`)
      return null
    },
  },
}

export async function employeesOf(sql: Sql, company: number): Promise<Employee[]> {
  const rows = await sql<{ data: string }>`select data from employees where company = ${company} order by id`
  return rows.map((row) => JSON.parse(row.data))
}

export async function keepEmployee(sql: Sql, company: number, employee: Employee) {
  await sql`update employees set data = ${JSON.stringify(employee)}
    where company = ${company} and no = ${employee.no}`
}

export async function addEmployee(sql: Sql, company: number, employee: Employee) {
  const id = newId()
  await sql`insert into employees (company, no, id, data)
    values (${company}, ${employee.no}, ${id}, ${JSON.stringify(employee)})`
  return id
}

/** Two devices can draw the same next number. A person may change name, phone or identity number, not all at once. */
function isSamePerson(one: Employee, other: Employee) {
  return (['name', 'ph', 'id'] as const).some((field) => one[field] && one[field] === other[field])
}

function changeText(before: Employee, after: Employee) {
  const [from, to] = [placeOf(before), placeOf(after)]
  return from === to ? '' : `${from} → ${to}`
}

const placeOf = ({ dept, pos }: Employee) => `${dept} ${pos}`.trim()

/** A namesake is somebody else: the record is the caller's own only while nobody shares the name. */
export async function ownRecord(sql: Sql, { company, name }: Caller, people: Employee[]) {
  const named = people.filter((employee) => employee.name === name)
  const [members] = await sql<{ count: number }>`
    select count(*) as count from members where company = ${company} and name = ${name}`
  return named.length === 1 && members!.count === 1 ? named[0] : undefined
}

/** What every colleague may see; pay, contract and identity are for those who keep the records. */
function card({ no, name, dept, pos, tags, isHead, ph, st, avatar }: Employee): Employee {
  return { no, name, dept, pos, tags, isHead, ph, st, avatar }
}
