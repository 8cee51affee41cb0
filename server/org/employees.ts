/** The employee records, and how they go with the members. */
import { digitsOf, personKey } from '../../api/hr/import-rules'
import { DEMO_COMPANY } from '../../api/demo'
import { demoEmployees } from '../../api/org/demo-employees'
import { type EmployeeState, isWorking, nextEmpNo, type Scope, type Stay } from '../../api/org/employee-rules'
import type { Employee } from '../../api/org/people'
import { isEmployee, type Who } from '../../api/org/who'
import { dayText, isDay } from '../../api/times'
import { heard } from '../base/hears'
import { type Caller, mayUse } from '../base/caller'
import { type Sql, newId } from '../base/database'
import { refuse } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'
import { madeIn } from '../base/made-in'
import { departmentId, departmentNames, departmentsBelow, NO_DEPT } from './department-ids'
import { pastAfter, recordOn } from './past-facts'
import { logOrg } from './log'
import { postOf } from './people'
import { linkRecord, linkRecords, placeMember } from './record-links'

export const employeesTables = madeIn(
  4,
  // `contract_end` is until when the labour contract of somebody who works here holds, if the record says so.
  `create table employees (
    company bigint not null, no text not null, id bigint not null, data text not null, user_id bigint,
    contract_end text not null default '', primary key (company, no));
  create index employees_in_order on employees (company, id)`,
  `create unique index employees_by_user on employees (company, user_id)`,
  `create index employees_by_contract on employees (company, contract_end) where contract_end > ''`,
)

declare module '../base/hears' {
  interface Hears {
    /** Somebody leaves or comes back. `day` is their last one, or that of their return. */
    stayChanged(change: Acting, person: Employee, day: string): Promise<unknown>
    /** Somebody has another department or post. */
    placeChanged(change: Acting, person: Employee, day: string): Promise<unknown>
  }
}

export async function placeChanged(change: Acting, person: Employee, day = dayText()) {
  for (const follow of heard('placeChanged')) await follow(change, person, day)
}

/** Whoever leaves keeps their record, and is asked nothing any more. `day` is their last one, or that of their return. */
export async function changeState(change: Acting, record: Employee, st: EmployeeState, day = dayText()) {
  const { sql, session } = change
  if (st === '离职') await refuseOwner(change, record)
  if (isWorking({ st }) !== isWorking(record)) checkMoved(record, day)
  await keepEmployee(sql, session.company, { ...record, st }, day)
  for (const follow of heard('stayChanged')) await follow(change, record, day)
  await logOrg(sql, session, '员工', st === '离职' ? '办理离职' : '办理复职', record.name)
}

function checkMoved({ join = '', left = '', st }: Employee, day: string) {
  const leaves = isWorking({ st })
  const what = leaves ? '离职日期' : '复职日期'
  if (!isDay(day)) refuse(`${what}不是有效的日期`)
  if (day > dayText()) refuse(`${what}不能晚于今天`)
  if (leaves && day < join && day < dayText()) refuse('离职日期不能早于入职日期')
  if (!leaves && day < left) refuse('复职日期不能早于离职日期')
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
export async function refuseOwner({ sql, session }: Acting, { userId = 0 }: Employee) {
  const [owner] = await sql`
    select 1 as one from members where company = ${session.company} and user_id = ${userId} and owner = 1`
  if (owner) refuse('主管理员不能办理离职，请先移交主管理员')
}

export async function employeeByNo({ sql, session }: InCompany, no: string): Promise<Employee | undefined> {
  const [row] = await sql<{ data: string; user_id: number | null }>`
    select data, user_id from employees where company = ${session.company} and no = ${no}`
  return row && { ...JSON.parse(row.data), userId: row.user_id ?? undefined }
}

/** Gives rows without a name that of the employee whose account is gone. */
export async function nameFormer<Row extends { user_id: number; name?: string | null }>(
  { sql, session: { company } }: InCompany,
  rows: readonly Row[],
) {
  const users = new Set(rows.flatMap(({ user_id, name }) => (name ? [] : user_id)))
  for (const user of users) {
    const [record] = await sql<{ data: string }>`
      select data from employees where company = ${company} and user_id = ${user}`
    const { name }: Partial<Employee> = JSON.parse(record?.data ?? '{}')
    for (const row of rows) if (row.user_id === user) row.name = name
  }
  return rows
}

/** The records as they are, or with the salary, post and department of a past day. */
export async function employeesOf(sql: Sql, company: number, day?: string): Promise<Employee[]> {
  const rows = await sql<{ data: string; user_id: number | null }>`
    select e.data, m.user_id from employees e left join members m on m.company = e.company and m.user_id = e.user_id
    where e.company = ${company} order by e.id`
  const people = rows.map(({ data, user_id }): Employee => ({
    ...JSON.parse(data),
    userId: user_id ?? undefined,
  }))
  if (day === undefined || !people.some(({ past }) => past)) return people
  const names = await departmentNames({ sql, session: { company } })
  return people.map((each) => {
    const then = recordOn(each, day)
    return then.deptId === each.deptId ? then : { ...then, dept: names.get(then.deptId!) ?? NO_DEPT }
  })
}

/** The record of the member who has this account. */
export async function employeeOf({ sql, session }: InCompany, user: number): Promise<Employee | undefined> {
  const [row] = await sql<{ data: string }>`
    select e.data from employees e join members m on m.company = e.company and m.user_id = e.user_id
    where e.company = ${session.company} and e.user_id = ${user}`
  return row && { ...JSON.parse(row.data), userId: user }
}

/** The caller's own record. */
export const ownRecord = (reading: Acting) => employeeOf(reading, reading.session.user)

/**
 * Whose records the caller keeps: an administrator everybody's, others with the right those of their own department,
 * and its head those of the departments below it too.
 */
export async function scopeOf(reading: Acting): Promise<Scope> {
  const { no = '', deptId = reading.session.deptId, isHead } = (await ownRecord(reading)) ?? {}
  const keepsRecords = mayUse(reading.session, { module: 'hr' })
  return {
    no,
    all: mayUse(reading.session, { role: 'admin', module: 'hr' }),
    dept: keepsRecords ? deptId : undefined,
    isHead,
    below: keepsRecords && isHead && deptId ? await departmentsBelow(reading, deptId) : undefined,
  }
}

/** Answers whose people the caller leads: those of their own department, and of the departments below it. */
export async function leaderOf(reading: Acting) {
  const { all, dept } = await scopeOf(reading)
  // Who belongs to no department leads nobody.
  const led = !all && dept ? [dept, ...(await departmentsBelow(reading, dept))] : []
  return ({ deptId = 0 }: { deptId?: number }) => all || led.includes(deptId)
}

/**
 * Gives every member without a record one, so that employees and members are one list. A device asks for this when it
 * misses a member, and so does every action that needs the records to be complete. Since when they work here is for HR
 * to say: an account may come years later.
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
      enrolled: dayText(),
      salary: 0,
    })
    no = nextEmpNo([{ no }])
  }
}

/** Stores a changed record. What was so before `day` stays as it was, so that no past month moves. */
export async function keepEmployee(
  sql: Sql,
  company: number,
  { userId, ...employee }: Employee,
  day = dayText(),
) {
  const [row] = await sql<{ data: string }>`
    select data from employees where company = ${company} and no = ${employee.no}`
  const before: Employee | undefined = row && JSON.parse(row.data)
  const deptId = await departmentId(sql, company, employee.dept)
  const record = { ...employee, ...stayAfter(before, employee, day), deptId }
  // The mark of a head belongs to the department, not to the person: it doesn't move along.
  if (before && before.deptId !== deptId && record.isHead === before.isHead)
    record.isHead = await isHeadOf(sql, company, deptId, { ...record, userId })
  if (before) record.past = pastAfter(before, record, day)
  await sql`update employees set data = ${JSON.stringify(record)}, contract_end = ${contractEnd(record)}
    where company = ${company} and no = ${record.no}`
  await (userId ? linkRecord(sql, company, record.no, userId) : placeMember(sql, company, record.no))
}

const contractEnd = ({ ce = '', st }: Employee) => (isWorking({ st }) && isDay(ce) ? ce : '')

/** The records of those whose labour contract ends by that day or has ended, the first to end at the top. */
export async function contractsEndingBy({ sql, session }: InCompany, day: string): Promise<Employee[]> {
  const rows = await sql<{ data: string }>`select data from employees
    where company = ${session.company} and contract_end > '' and contract_end <= ${day} order by contract_end, id`
  return rows.map(({ data }) => JSON.parse(data))
}

async function isHeadOf(sql: Sql, company: number, deptId: number, person: Employee) {
  const [dept] = await sql<{ heads: string }>`
    select heads from departments where company = ${company} and id = ${deptId}`
  return (JSON.parse(dept?.heads ?? '[]') as Who[]).some((head) => isEmployee(head, person))
}

/** Whoever comes back has been away since they left. */
function stayAfter(before: Employee | undefined, now: Employee, day: string): Stay {
  const { left, away } = before ?? now
  const worked = before !== undefined && isWorking(before)
  if (!isWorking(now)) return { left: worked ? day : left, away }
  return { left: undefined, away: left && !worked ? [...(away ?? []), { left, back: day }] : away }
}

/**
 * Two departments have become one. The records then say that their people were always in that, in earlier months too.
 */
export async function joinRecords(sql: Sql, company: number, gone: number, into: number) {
  const rows = await sql<{ no: string; data: string }>`
    select no, data from employees where company = ${company} and data like ${`%"deptId":${gone}%`}`
  for (const { no, data } of rows) {
    const record = JSON.parse(data, (key, value) => (key === 'deptId' && value === gone ? into : value))
    await sql`update employees set data = ${JSON.stringify(record)} where company = ${company} and no = ${no}`
  }
}

/** Call `linkRecords` after the last one, unless each names its `userId`. */
export async function addEmployee(sql: Sql, company: number, { userId, ...employee }: Employee) {
  const record = { ...employee, deptId: await departmentId(sql, company, employee.dept) }
  const id = newId()
  await sql`insert into employees (company, no, id, data, contract_end)
    values (${company}, ${record.no}, ${id}, ${JSON.stringify(record)}, ${contractEnd(record)})`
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
  const record = await employeeOf({ sql, session: caller }, member.id)
  if (record) await keepEmployee(sql, company, { ...record, name })
}
