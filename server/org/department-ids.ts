/** What a department's name means: each name has one id, whether or not the department is on the chart. */
import { type WageSubject, wagesByName } from '../../api/finance/ledger/subjects'
import { isBelow } from '../../api/org/departments'
import { type Sql, newId } from '../base/database'
import type { InCompany } from '../base/lists'
import { madeIn } from '../base/made-in'

export const departmentsTables = madeIn(
  4,
  // `duty` is the name by which the system knows a department, whatever it is called today.
  `create table departments (
    company bigint not null, id bigint not null, name text not null, posts text not null, heads text not null,
    parent_id bigint not null default 0, on_chart bigint not null default 1, duty text not null default '',
    wages text not null default '', primary key (company, id), unique (company, name))`,
)

/** The departments that the system itself turns to: the one that keeps the devices, a provider's staff, the head office. */
export type Duty = '设备部' | '服务商部' | '总经办'

/** What stands in a record in place of a department. */
export const NO_DEPT = '未分组'
const NO_DEPTS = ['', '—', NO_DEPT, '未分部门', '未分配']

/** The department that a typed name means. A new one stays off the chart until somebody enters it there. */
export async function departmentId(sql: Sql, company: number, typed: string) {
  const name = typed.trim()
  if (NO_DEPTS.includes(name)) return 0
  const [row] = await sql<{ id: number }>`
    select id from departments where company = ${company} and name = ${name}`
  if (row) return row.id
  const id = newId()
  await sql`insert into departments (company, id, name, posts, heads, on_chart, wages)
    values (${company}, ${id}, ${name}, '[]', '[]', 0, ${wagesByName(name)})`
  await noteDuty(sql, company)
  return id
}

/** The department of that name; 0 where the company has none. */
export async function departmentNamed({ sql, session }: InCompany, name: string) {
  const [dept] = await sql<{ id: number }>`
    select id from departments where company = ${session.company} and name = ${name.trim()}`
  return dept?.id ?? 0
}

/** Gives each member the id of the department that was typed for them. */
export async function placeMembers(sql: Sql, company: number) {
  const placeless = await sql<{ dept: string }>`
    select dept from members where company = ${company} and dept_id = 0 and dept <> ''
    group by dept order by min(user_id)`
  for (const { dept } of placeless)
    await sql`update members set dept_id = ${await departmentId(sql, company, dept)}
      where company = ${company} and dept_id = 0 and dept = ${dept}`
}

/** A department that bears a duty's name has it from then on, unless another on the chart has it already. */
export async function noteDuty(sql: Sql, company: number) {
  await sql`update departments set duty = name where company = ${company}
    and name in ('设备部', '服务商部', '总经办', '印刷车间', '装订车间', '包装车间', '生产一部', '生产二部')
    and not exists (select 1 from departments d
      where d.company = departments.company and d.duty = departments.name and d.on_chart = 1)`
}

/** The department that has this duty; 0 where the company has none. */
export async function departmentOfDuty({ sql, session }: InCompany, duty: Duty) {
  const [dept] = await sql<{ id: number }>`
    select id from departments where company = ${session.company} and duty = ${duty}
    order by on_chart desc, id desc limit 1`
  return dept?.id ?? 0
}

/** The name by which the system knows a department, whatever it is called today; '' for most. */
export async function dutyOfDepartment({ sql, session }: InCompany, deptId = 0) {
  const [dept] = await sql<{ duty: string }>`
    select duty from departments where company = ${session.company} and id = ${deptId}`
  return dept?.duty ?? ''
}

/** Every department by its id, with the name that it has today. */
export async function departmentNames({ sql, session }: InCompany): Promise<ReadonlyMap<number, string>> {
  const rows = await sql<{ id: number; name: string }>`
    select id, name from departments where company = ${session.company}`
  return new Map(rows.map(({ id, name }) => [id, name]))
}

/** The departments that stand below this one, at whatever depth. */
export async function departmentsBelow({ sql, session }: InCompany, above: number) {
  const all = await sql<{ id: number; parent: number }>`
    select id, parent_id as parent from departments where company = ${session.company} and on_chart = 1`
  return all.flatMap(({ id }) => (isBelow(all, id, above) ? id : []))
}

/** The accounts that were chosen for the wages of departments, by the names that these have today. */
export async function wageSubjects({ sql, session }: InCompany): Promise<ReadonlyMap<string, WageSubject>> {
  const rows = await sql<{ name: string; wages: WageSubject }>`
    select name, wages from departments where company = ${session.company} and wages <> ''`
  return new Map(rows.map(({ name, wages }) => [name, wages]))
}
