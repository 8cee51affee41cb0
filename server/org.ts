/** The company's people: employee records, members and their permissions. */
import { Employee, EmployeeList, type OrgApi } from '../api/org'
import { mayUse } from './caller'
import type { Sql } from './database'
import type { Endpoints } from './endpoints'
import { newId } from './ids'

export const orgTables = [
  `create table employees (
    company bigint not null, no text not null, id bigint not null, data text not null, primary key (company, no));
  create index employees_in_order on employees (company, id)`,
]

export const org: Endpoints<OrgApi> = {
  'GET /hr/emps': {
    right: 'member',
    async run({ sql, session }) {
      const rows = await sql<{
        data: string
      }>`select data from employees where company = ${session.company} order by id`
      const whole = mayUse(session, { module: 'hr' })
      return rows.map((row) => {
        const employee: Employee = JSON.parse(row.data)
        return whole || employee.name === session.name ? employee : card(employee)
      })
    },
  },

  'POST /hr/emp/save': {
    right: { module: 'hr', edit: true },
    body: Employee,
    run: async ({ sql, session, body }) => ({ id: await saveEmployee(sql, session.company, body) }),
  },

  'POST /hr/emp/bulk': {
    right: { module: 'hr', edit: true },
    body: EmployeeList,
    limit: 8_000_000,
    async run({ sql, session, body }) {
      for (const employee of body.items) await saveEmployee(sql, session.company, employee)
      return null
    },
  },

  'GET /company/employees': {
    right: 'member',
    run: ({ sql, session }) => sql`
      select m.name, m.dept as dept_name, m.role, coalesce(u.phone, '') as phone
      from members m join users u on u.id = m.user_id
      where m.company = ${session.company} and m.status = 1 order by m.user_id`,
  },

  'GET /perm/my': {
    right: 'member',
    async run({ sql, session }) {
      const [role] = await sql<{ name: string }>`
        select r.name from members m join roles r on r.company = m.company and r.id = m.role_id
        where m.company = ${session.company} and m.user_id = ${session.user}`
      return {
        perms: session.perms,
        isOwner: session.owner,
        roleName: session.owner ? '主管理员' : (role?.name ?? ''),
      }
    },
  },
}

/** What every colleague may see; pay, contract and identity are for those who keep the records. */
function card({ no, name, dept, pos, tags, isHead, ph, st, avatar }: Employee): Employee {
  return { no, name, dept, pos, tags, isHead, ph, st, avatar }
}

/** Fields that weren't sent stay as they are. Answers the record's id on the back end. */
export async function saveEmployee(sql: Sql, company: number, employee: Employee) {
  const [old] = await sql<{ id: number; data: string }>`
    select id, data from employees where company = ${company} and no = ${employee.no}`
  const data = JSON.stringify({ ...(old && JSON.parse(old.data)), ...employee })
  const id = old?.id ?? newId()
  await sql`insert into employees (company, no, id, data) values (${company}, ${employee.no}, ${id}, ${data})
    on conflict (company, no) do update set data = excluded.data`
  return id
}
