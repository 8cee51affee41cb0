/** Departments with their posts, heads and parents. */
import { isBelow } from '../../api/org/departments'
import { DeptEdit, type DepartmentsApi, PostEdit, type ServerDept } from '../../api/org/people'
import { ById } from '../../api/schemas'
import type { Sql } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import { audit } from '../messaging/notices'
import { followRenamedDepartment } from '../messaging/renamed-department'
import { employeesOf, keepEmployee } from './employees'
import { logOrg } from './log'
import { checkedName } from './people'

export const departmentsTables = [
  `create table departments (
    company bigint not null, id bigint not null, name text not null, parent text not null, posts text not null,
    heads text not null, primary key (company, id), unique (company, name))`,
]

const right = { module: 'hr', edit: true } as const

export const departments: Endpoints<DepartmentsApi> = {
  'GET /dept/list': { right: 'member', run: ({ sql, session }) => departmentsOf(sql, session.company) },

  'POST /dept/save': {
    right,
    body: DeptEdit,
    async run({ sql, session, body }) {
      const { company } = session
      const all = await departmentsOf(sql, company)
      const old = body.id ? find(all, body.id) : undefined
      const name = body.name === undefined && old ? old.name : checkedName(body.name ?? '', '部门名称')
      if (all.some((dept) => dept.name === name && dept !== old)) refuse(`已有部门「${name}」`)
      if (!old) {
        await addDepartment(sql, company, { name, parent: '', posts: [], heads: [] })
        await logOrg(sql, session, '部门', '新增', name)
        return departmentsOf(sql, company)
      }
      // The people of a deleted department keep its name. Taking that name joins them to the renamed department.
      if (name !== old.name && session.role !== 'admin') {
        const isTaken = (await employeesOf(sql, company)).some(({ dept }) => dept === name)
        if (isTaken) refuse(`已有员工属于「${name}」，合并部门请联系管理层`)
      }
      const { heads = old.heads, parent = old.parent } = body
      if (parent !== old.parent) checkParent(all, old, parent)
      await sql`update departments set name = ${name}, parent = ${parent}, heads = ${JSON.stringify(heads)}
        where company = ${company} and id = ${old.id}`
      if (body.heads) {
        await markHeads(sql, company, old.name, heads)
        await audit({ sql, session }, '设置部门主管', `${name} → ${heads.join('、') || '未设置'}`)
      }
      if (name !== old.name) await renameEverywhere(sql, company, old.name, name)
      await logOrg(sql, session, '部门', '修改', name, changeText(old, { name, parent, heads }))
      return departmentsOf(sql, company)
    },
  },

  'POST /dept/post': {
    right,
    body: PostEdit,
    async run({ sql, session, body }) {
      const dept = find(await departmentsOf(sql, session.company), body.dept)
      const posts = [...dept.posts]
      const at = body.old === undefined ? posts.length : posts.indexOf(body.old)
      if (at < 0) refuse(`岗位「${body.old}」已不存在，请刷新后再试`)
      posts.splice(at, 1, ...(body.name === undefined ? [] : [checkedName(body.name, '岗位名称')]))
      await sql`update departments set posts = ${JSON.stringify(posts)}
        where company = ${session.company} and id = ${dept.id}`
      await logOrg(
        sql,
        session,
        '部门',
        '岗位调整',
        dept.name,
        `${body.old ?? '新增'} → ${body.name ?? '删除'}`,
      )
      return departmentsOf(sql, session.company)
    },
  },

  'POST /dept/del': {
    right,
    body: ById,
    async run({ sql, session, body }) {
      const dept = find(await departmentsOf(sql, session.company), body.id)
      await sql`delete from departments where company = ${session.company} and id = ${dept.id}`
      await logOrg(sql, session, '部门', '删除', dept.name)
      return departmentsOf(sql, session.company)
    },
  },
}

export async function departmentsOf(sql: Sql, company: number): Promise<ServerDept[]> {
  const rows = await sql<{ id: number; name: string; parent: string; posts: string; heads: string }>`
    select id, name, parent, posts, heads from departments where company = ${company} order by id`
  return rows.map((row) => ({ ...row, posts: JSON.parse(row.posts), heads: JSON.parse(row.heads) }))
}

export async function addDepartment(sql: Sql, company: number, dept: Omit<ServerDept, 'id'>) {
  const { name, parent, posts, heads } = dept
  await sql`insert into departments (company, id, name, parent, posts, heads)
    values (${company}, ${newId()}, ${name}, ${parent}, ${JSON.stringify(posts)}, ${JSON.stringify(heads)})`
}

function find(all: ServerDept[], id: number) {
  return all.find((dept) => dept.id === id) ?? refuse('该部门已被删除，请刷新后再试')
}

function checkParent(all: ServerDept[], { name }: ServerDept, parent: string) {
  if (!parent) return
  if (parent === name) refuse('不能把自己设为上级')
  if (!all.some((dept) => dept.name === parent)) refuse(`部门不存在：${parent}`)
  if (isBelow(all, parent, name)) refuse('不能设自己的下级为上级（会形成循环）')
}

/** Keeps `isHead` in the records of the department's people in step with its list of heads. */
async function markHeads(sql: Sql, company: number, dept: string, heads: string[]) {
  for (const employee of await employeesOf(sql, company)) {
    if (employee.dept !== dept || employee.st === '离职') continue
    const isHead = heads.includes(employee.name)
    if (isHead !== (employee.isHead ?? false)) await keepEmployee(sql, company, { ...employee, isHead })
  }
}

/** Puts the department's new name into every row that refers to it. */
async function renameEverywhere(sql: Sql, company: number, from: string, to: string) {
  await sql`update departments set parent = ${to} where company = ${company} and parent = ${from}`
  await sql`update members set dept = ${to} where company = ${company} and dept = ${from}`
  await sql`update invites set dept = ${to} where company = ${company} and dept = ${from}`
  await sql`update invite_codes set dept = ${to} where company = ${company} and dept = ${from}`
  await sql`update applications set dept = ${to} where company = ${company} and dept = ${from}`
  for (const employee of await employeesOf(sql, company)) {
    if (employee.dept === from) await keepEmployee(sql, company, { ...employee, dept: to })
  }
  await followRenamedDepartment(sql, company, from, to)
}

function changeText(old: ServerDept, { name, parent, heads }: Omit<ServerDept, 'id' | 'posts'>) {
  return [
    name !== old.name && `原名称：${old.name}`,
    parent !== old.parent && `上级：${parent || '顶级'}`,
    heads.join() !== old.heads.join() && `主管：${heads.join('、') || '未设置'}`,
  ]
    .filter(Boolean)
    .join('；')
}
