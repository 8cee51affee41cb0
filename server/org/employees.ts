/** The employee records. */
import { HIRING } from '../../api/org/duties'
import { DEMO_COMPANY } from '../../api/demo'
import { type Edit, isEdit } from '../../api/edits'
import { demoEmployees } from '../../api/org/demo-employees'
import { digitsOf, personKey } from '../../api/hr/import-rules'
import { inScope, isWorking, nextEmpNo, type Scope, type Stay } from '../../api/org/employee-rules'
import {
  type Employee,
  EmployeeFields,
  EmployeeList,
  EmployeeSaving,
  type EmployeesApi,
  type EmployeeState,
} from '../../api/org/people'
import type { ServerRole } from '../../api/shell/session'
import { dayText } from '../../api/times'
import { type Caller, mayManage, mayUse } from '../base/caller'
import type { Sql } from '../base/database'
import { edited } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import type { Acting, InCompany } from '../base/lists'
import { audit } from '../base/audit'
import { logOrg } from './log'
import { departmentId, departmentNames, NO_DEPT } from './department-ids'
import { activeMembers, checkedName, postOf } from './people'
import { linkRecord, linkRecords, linkStep, placeMember } from './record-links'

export const employeesTables = [
  `create table employees (
    company bigint not null, no text not null, id bigint not null, data text not null, primary key (company, no));
  create index employees_in_order on employees (company, id)`,
  linkStep,
  // Whether the member's record says that they work here: who has left may still have an account.
  `alter table members add column works bigint not null default 1`,
]

export const employees: Endpoints<EmployeesApi> = {
  'GET /hr/emps': {
    right: 'member',
    async run(reading) {
      const scope = await scopeOf(reading)
      const people = await employeesOf(reading.sql, reading.session.company)
      const members = new Set((await activeMembers(reading)).map(({ id }) => id))
      const shown = (employee: Employee) => {
        if (scope.all || employee.no === scope.no) return employee
        return inScope(scope, employee) ? { ...employee, salary: undefined } : card(employee)
      }
      return people.map((employee) => {
        const { userId } = employee
        return { ...shown(employee), barred: userId && !members.has(userId) ? true : undefined }
      })
    },
  },

  'POST /hr/emp/enrol': {
    right: 'member',
    async run(change) {
      await enrolMembers(change)
      return null
    },
  },

  'POST /hr/emp/save': {
    right: { module: 'hr', edit: true },
    body: EmployeeSaving,
    async run(change) {
      const { sql, session, body } = change
      const { company } = session
      const scope = await scopeOf(change)
      const before = await employeeByNo(change, body.no)
      if (isEdit(body)) await changeRecord(change, scope, before ?? refuse('员工不存在'), body)
      else {
        if (before) refuse(`工号 ${body.no} 已属于${before.name}，请换一个工号`)
        const name = checkedName(body.name)
        await refuseReturner(change, { name, ph: body.ph })
        await addEmployee(sql, company, { ...body, name, salary: scope.all ? body.salary : undefined })
        await logOrg(sql, session, '员工', '新增', name, `${body.no} · ${placeOf(body)}`)
      }
      await linkRecords(sql, company)
      await refuseOwnGain(change, scope)
      const [saved] = await sql<{ id: number; data: string; userId: number | null }>`
        select e.id, e.data, m.user_id as "userId" from employees e
        left join members m on m.company = e.company and m.user_id = e.user_id
        where e.company = ${company} and e.no = ${body.no}`
      const { id, data, userId } = saved!
      return { id, userId: userId ?? undefined, dept: (JSON.parse(data) as Employee).dept }
    },
  },

  'POST /hr/emp/bulk': {
    right: HIRING,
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

/** Whoever leaves keeps their record, and is asked nothing any more. */
export async function changeState(change: Acting, record: Employee, st: EmployeeState) {
  const { sql, session } = change
  if (st === '离职') await refuseOwner(change, record)
  await keepEmployee(sql, session.company, { ...record, st })
  await logOrg(sql, session, '员工', st === '离职' ? '办理离职' : '办理复职', record.name)
}

/** A second record would belong to nobody's account: the account of whoever comes back goes with their old one. */
export async function refuseReturner(
  { sql, session }: InCompany,
  { name, ph }: Pick<Employee, 'name' | 'ph'>,
) {
  const people = await employeesOf(sql, session.company)
  const old = people.find((each) => !isWorking(each) && personKey(each) === personKey({ name, ph }))
  if (old && digitsOf(ph)) refuse(`${name}（${old.no}）曾在本公司任职，请在原档案中办理复职`)
}

/** The owner stands in for whoever has left, and so can't leave before somebody else is the owner. */
async function refuseOwner({ sql, session }: Acting, { userId = 0 }: Employee) {
  const [owner] = await sql`
    select 1 as one from members where company = ${session.company} and user_id = ${userId} and owner = 1`
  if (owner) refuse('主管理员不能办理离职，请先移交主管理员')
}

async function changeRecord(change: Acting, scope: Scope, before: Employee, edit: Edit<EmployeeFields>) {
  const { sql, session } = change
  if (!inScope(scope, before)) refuse('只能修改本部门员工的档案')
  // A head doesn't see what somebody earns, and hears nothing of it by a refusal either.
  if (!scope.all) for (const values of [edit.was, edit.now]) delete values.salary
  const names = await departmentNames(change)
  const deptName = (id = 0) => names.get(id) ?? NO_DEPT
  const after = edited(EmployeeFields, before, edit, { deptId: deptName })
  if (after.deptId !== before.deptId) after.dept = deptName(after.deptId)
  if (!isWorking(after)) await refuseOwner(change, before)
  if (after.name !== before.name) {
    after.name = checkedName(after.name)
    await followName(change, after.no, after.name)
  }
  await keepEmployee(sql, session.company, after)
  await logOrg(sql, session, '员工', '修改', after.name, changeText(before, after))
  if (tagsText(before) !== tagsText(after))
    await audit(change, '修改员工标签', `${after.name} · ${tagsText(after)}`)
}

export async function employeeByNo({ sql, session }: InCompany, no: string): Promise<Employee | undefined> {
  const [row] = await sql<{ data: string; user_id: number | null }>`
    select data, user_id from employees where company = ${session.company} and no = ${no}`
  return row && { ...JSON.parse(row.data), userId: row.user_id ?? undefined }
}

export async function employeesOf(sql: Sql, company: number): Promise<Employee[]> {
  const rows = await sql<{ data: string; user_id: number | null }>`
    select e.data, m.user_id from employees e left join members m on m.company = e.company and m.user_id = e.user_id
    where e.company = ${company} order by e.id`
  return rows.map(({ data, user_id }) => ({ ...JSON.parse(data), userId: user_id ?? undefined }))
}

/** The caller's own record. */
export async function ownRecord({ sql, session }: Acting): Promise<Employee | undefined> {
  const [row] = await sql<{ data: string }>`
    select data from employees where company = ${session.company} and user_id = ${session.user}`
  return row && { ...JSON.parse(row.data), userId: session.user }
}

/** Whose records the caller keeps: an administrator everybody's, others with the right those of their own department. */
export async function scopeOf(reading: Acting): Promise<Scope> {
  const { no = '', deptId = reading.session.deptId, isHead } = (await ownRecord(reading)) ?? {}
  const keepsRecords = mayUse(reading.session, { module: 'hr' })
  return {
    no,
    all: mayUse(reading.session, { role: 'admin', module: 'hr' }),
    dept: keepsRecords ? deptId : undefined,
    isHead,
  }
}

/**
 * Heading a department decides whose pay one sees, so only an administrator moves themselves or makes themselves a head.
 * Call it after the change.
 */
export async function refuseOwnGain(change: Acting, before: Scope) {
  if (before.all || change.session.role === 'admin') return
  const { dept, isHead } = await scopeOf(change)
  if (dept !== before.dept) refuse('自己的部门请联系管理层调整')
  if (isHead && !before.isHead) refuse('不能把自己设为部门主管，请联系管理层')
}

/**
 * Gives every member without a record one, so that employees and members are one list. A device asks for this when it
 * misses a member, and so does every action that needs the records to be complete.
 */
export async function enrolMembers({ sql, session: { company } }: InCompany) {
  const newcomers = () => sql<{
    userId: number
    name: string
    dept: string
    pos: string
    role: string
    ph: string
  }>`
    select m.user_id as "userId", m.name, m.dept, m.pos, m.role, coalesce(m.new_phone, u.phone, '') as ph
    from members m join users u on u.id = m.user_id
    where m.company = ${company} and m.status = 1
      and not exists (select no from employees e where e.company = m.company and e.user_id = m.user_id)
    order by m.user_id`
  if (!(await newcomers()).length) return
  const numbers = await sql<{ no: string }>`select no from employees where company = ${company}`
  if (company === DEMO_COMPANY && !numbers.length) {
    for (const employee of demoEmployees()) {
      await addEmployee(sql, company, employee)
      numbers.push(employee)
    }
  }
  await linkRecords(sql, company)
  let no = nextEmpNo(numbers)
  for (const { role, dept, pos, ...member } of await newcomers()) {
    const post = { dept: dept || NO_DEPT, pos: postOf({ pos, role }) }
    await addEmployee(sql, company, {
      no,
      ...member,
      ...post,
      tags: ['扫码加入'],
      join: dayText(),
      salary: 0,
    })
    no = nextEmpNo([{ no }])
  }
}

export async function keepEmployee(sql: Sql, company: number, { userId, ...employee }: Employee) {
  const [row] = await sql<{ data: string }>`
    select data from employees where company = ${company} and no = ${employee.no}`
  const before: Employee | undefined = row && JSON.parse(row.data)
  const record = {
    ...employee,
    ...stayAfter(before, employee),
    deptId: await departmentId(sql, company, employee.dept),
  }
  await sql`update employees set data = ${JSON.stringify(record)} where company = ${company} and no = ${record.no}`
  await (userId ? linkRecord(sql, company, record.no, userId) : placeMember(sql, company, record.no))
}

/** Whoever leaves does so today. Whoever comes back has been away since they left. */
function stayAfter(before: Employee | undefined, now: Employee): Stay {
  const { left, away } = before ?? now
  const worked = before !== undefined && isWorking(before)
  if (!isWorking(now)) return { left: worked ? dayText() : left, away }
  return { left: undefined, away: left && !worked ? [...(away ?? []), { left, back: dayText() }] : away }
}

/** Call `linkRecords` after the last one, unless each names its `userId`. */
export async function addEmployee(sql: Sql, company: number, { userId, ...employee }: Employee) {
  const record = { ...employee, deptId: await departmentId(sql, company, employee.dept) }
  const id = newId()
  await sql`insert into employees (company, no, id, data)
    values (${company}, ${record.no}, ${id}, ${JSON.stringify(record)})`
  if (userId) await linkRecord(sql, company, record.no, userId)
  return id
}

/** The new name also goes into the member's employee record. */
export async function renameMember(
  sql: Sql,
  caller: Caller,
  member: { id: number; name: string },
  name: string,
) {
  const { company } = caller
  await sql`update members set name = ${name}, own_name = ${member.id === caller.user}
    where company = ${company} and user_id = ${member.id}`
  const records = await employeesOf(sql, company)
  const own = records.find(({ userId }) => userId === member.id)
  if (own) await keepEmployee(sql, company, { ...own, name })
}

/** A name that is changed in a record is the member's new name too, if the caller may change that member. */
async function followName({ sql, session }: Acting, no: string, name: string) {
  const [member] = await sql<{
    id: number
    name: string
    role: ServerRole
    owner: number
    perms: string | null
  }>`
    select m.user_id as id, m.name, m.role, m.owner, r.perms from employees e
    join members m on m.company = e.company and m.user_id = e.user_id
    left join roles r on r.company = m.company and r.id = m.role_id
    where e.company = ${session.company} and e.no = ${no}`
  if (!member) return
  if (member.owner && !session.owner) refuse('主管理员的资料只能由本人修改')
  if (!mayManage(session, member)) refuse('不能修改权限高于自己的成员')
  await renameMember(sql, session, member, name)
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
function card({
  no,
  name,
  dept,
  deptId,
  pos,
  tags,
  isHead,
  join,
  ph,
  st,
  avatar,
  userId,
}: Employee): Employee {
  return { no, name, dept, deptId, pos, tags, isHead, join, ph, st, avatar, userId }
}
