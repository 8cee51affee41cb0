/** The employee records. */
import { Employee, EmployeeList, type EmployeesApi } from '../../api/org/people'
import { mayUse } from '../base/caller'
import type { Sql } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import { audit } from '../messaging/notices'
import { logOrg } from './log'
import { checkedName } from './people'
import { linkRecord, linkRecords, linkStep } from './record-links'

export const employeesTables = [
  `create table employees (
    company bigint not null, no text not null, id bigint not null, data text not null, primary key (company, no));
  create index employees_in_order on employees (company, id)`,
  linkStep,
]

export const employees: Endpoints<EmployeesApi> = {
  'GET /hr/emps': {
    right: 'member',
    async run({ sql, session }) {
      const people = await employeesOf(sql, session.company)
      if (mayUse(session, { module: 'hr' })) return people
      return people.map((employee) => (employee.userId === session.user ? employee : card(employee)))
    },
  },

  'POST /hr/emp/save': {
    right: { module: 'hr', edit: true },
    body: Employee,
    async run(change) {
      const { sql, session, body } = change
      const { company } = session
      const [old] = await sql<{ id: number; data: string }>`
        select id, data from employees where company = ${company} and no = ${body.no}`
      const before: Employee | undefined = old && JSON.parse(old.data)
      // Fields that weren't sent stay as they are.
      const after = { ...before, ...body }
      if (after.name !== before?.name) after.name = checkedName(after.name)
      const id = old?.id ?? (await addEmployee(sql, company, after))
      if (before) {
        if (!isSamePerson(before, body)) refuse(`工号 ${body.no} 已属于${before.name}，请换一个工号`)
        await keepEmployee(sql, company, after)
        await logOrg(sql, session, '员工', '修改', after.name, changeText(before, after))
        if (tagsText(before) !== tagsText(after))
          await audit(change, '修改员工标签', `${after.name} · ${tagsText(after)}`)
      } else await logOrg(sql, session, '员工', '新增', after.name, `${after.no} · ${placeOf(after)}`)
      await linkRecords(sql, company)
      const [member] = await sql<{ userId: number }>`
        select m.user_id as "userId" from employees e join members m on m.company = e.company and m.user_id = e.user_id
        where e.company = ${company} and e.no = ${body.no}`
      return { id, ...member }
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
        if (!other)
          await addEmployee(sql, session.company, {
            ...employee,
            name: checkedName(employee.name, `工号 ${employee.no} 的姓名`),
          })
        else if (!isSamePerson(other, employee))
          refuse(`工号 ${employee.no} 已属于${other.name}，请换一个工号`)
        kept.set(employee.no, employee)
      }
      await linkRecords(sql, session.company)
      if (kept.size > before) await logOrg(sql, session, '员工', '批量新增', `${kept.size - before} 人`)
      return null
    },
  },
}

export async function employeesOf(sql: Sql, company: number): Promise<Employee[]> {
  const rows = await sql<{ data: string; user_id: number | null }>`
    select e.data, m.user_id from employees e left join members m on m.company = e.company and m.user_id = e.user_id
    where e.company = ${company} order by e.id`
  return rows.map(({ data, user_id }) => ({ ...JSON.parse(data), userId: user_id ?? undefined }))
}

export async function keepEmployee(sql: Sql, company: number, { userId, ...record }: Employee) {
  await sql`update employees set data = ${JSON.stringify(record)} where company = ${company} and no = ${record.no}`
  if (userId) await linkRecord(sql, company, record.no, userId)
}

/** Call `linkRecords` after the last one, unless each names its `userId`. */
export async function addEmployee(sql: Sql, company: number, { userId, ...record }: Employee) {
  const id = newId()
  await sql`insert into employees (company, no, id, data)
    values (${company}, ${record.no}, ${id}, ${JSON.stringify(record)})`
  if (userId) await linkRecord(sql, company, record.no, userId)
  return id
}

/** Two devices can give the same number to different people. It is one person if name, phone or identity number agree. */
function isSamePerson(one: Employee, other: Employee) {
  return (['name', 'ph', 'id'] as const).some((field) => one[field] && one[field] === other[field])
}

function changeText(before: Employee, after: Employee) {
  const [from, to] = [placeOf(before), placeOf(after)]
  return from === to ? '' : `${from} → ${to}`
}

const placeOf = ({ dept, pos }: Employee) => `${dept} ${pos}`.trim()

const tagsText = ({ tags = [], isHead }: Employee) =>
  `${tags.join('、') || '无'}${isHead ? ' · 部门主管' : ''}`

/** What every colleague may see; pay, contract and identity are for those who keep the records. */
function card({ no, name, dept, pos, tags, isHead, ph, st, avatar, userId }: Employee): Employee {
  return { no, name, dept, pos, tags, isHead, ph, st, avatar, userId }
}
