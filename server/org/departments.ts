/**
 * Departments with their posts, heads and parents. Everything knows a department by its id. One that only a person's
 * record names, or that was deleted, isn't on the chart, and keeps its id for the day on which it is entered again.
 */
import { SUBJECTS } from '../../api/finance/ledger/subjects'
import { RUNS_COMPANY } from '../../api/rights'
import { isWorking } from '../../api/org/employee-rules'
import { type Edit, isEdit } from '../../api/edits'
import { isBelow } from '../../api/org/departments'
import { HIRING } from '../../api/org/hr-rights'
import {
  type DepartmentsApi,
  DeptFields,
  type Employee,
  PostEdit,
  type ServerDept,
} from '../../api/org/people'
import { isEmployee, type Who, whoIs } from '../../api/org/who'
import { ById, Id, Saving } from '../../api/schemas'
import { heard } from '../base/hears'
import type { Sql } from '../base/database'
import { edited } from '../base/edits'
import { mayUse } from '../base/caller'
import { demand, type Endpoints, refuse, audit } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'
import { notify } from '../messaging/notices'
import { departmentId, noteDuty } from './department-ids'
import { dependOnPeople, type Leaver } from './duties'
import { employeesOf, enrolMembers, joinRecords, keepEmployee } from './employees'
import { logOrg } from './log'
import { activeMembers, checkedName } from './people'
import { guarded, postsAsked } from './accounts/standing'

const right = { module: 'hr', edit: true } as const

export const departments: Endpoints<DepartmentsApi> = {
  'GET /dept/list': { right: 'member', run: chartOf },

  'POST /dept/save': {
    right,
    body: Saving({ id: Id }, DeptFields),
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      const all = await departmentsOf(sql, company)
      if (isEdit(body)) {
        await guarded(change, () => changeDepartment(change, all, find(all, body.id), body))
        return chartOf(change)
      }
      const name = checkedName(body.name, '部门名称')
      refuseTaken(all, name)
      await addDepartment(sql, company, { name, parent: 0, posts: [], heads: [] })
      await logOrg(sql, session, '部门', '新增', name)
      return chartOf(change)
    },
  },

  'POST /dept/post': {
    right,
    body: PostEdit,
    again: true,
    async run(change, body) {
      const { sql, session } = change
      const dept = find(await departmentsOf(sql, session.company), body.dept)
      const posts = [...dept.posts]
      const at = body.old === undefined ? posts.length : posts.indexOf(body.old)
      if (at < 0) refuse(`岗位「${body.old}」已不存在，请刷新后再试`)
      const name = body.name === undefined ? undefined : checkedName(body.name, '岗位名称')
      posts.splice(at, 1, ...(name === undefined ? [] : [name]))
      await sql`update departments set posts = ${JSON.stringify(posts)}
        where company = ${session.company} and id = ${dept.id}`
      if (body.old !== undefined && name && name !== body.old) await renamePost(change, dept, body.old, name)
      await logOrg(
        sql,
        session,
        '部门',
        '岗位调整',
        dept.name,
        `${body.old ?? '新增'} → ${body.name ?? '删除'}`,
      )
      return chartOf(change)
    },
  },

  'POST /dept/del': {
    right: RUNS_COMPANY,
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      const dept = find(await departmentsOf(sql, company), body.id)
      // Its people keep its name, and are led from above from now on, like the departments that stood below it.
      await sql`update departments set on_chart = 0, posts = '[]', heads = '[]'
        where company = ${company} and id = ${dept.id}`
      await sql`update departments set parent_id = ${dept.parent} where company = ${company} and parent_id = ${dept.id}`
      for (const employee of await employeesOf(sql, company))
        if (employee.deptId === dept.id && employee.isHead)
          await keepEmployee(sql, company, { ...employee, isHead: false })
      await logOrg(sql, session, '部门', '删除', dept.name)
      return chartOf(change)
    },
  },
}

async function changeDepartment(change: Acting, all: ServerDept[], old: ServerDept, edit: Edit<DeptFields>) {
  const { sql, session } = change
  const people = await employeesOf(sql, session.company)
  const before = {
    ...old,
    // The form offers nobody who has left, so they are no part of what stood there.
    heads: old.heads.flatMap(
      (head) => people.find((each) => isWorking(each) && isEmployee(head, each))?.no ?? [],
    ),
  }
  const dept = edited(DeptFields, before, edit, {
    parent: (id) => all.find((each) => each.id === id)?.name,
    heads: () => namesOf(old.heads),
    wages: wagesText,
  })
  const { parent, wages = '' } = dept
  const name = dept.name === old.name ? old.name : checkedName(dept.name, '部门名称')
  if (name !== old.name) {
    refuseTaken(all, name)
    await rename(change, old, name)
  }
  if (parent !== old.parent) {
    demand(session, RUNS_COMPANY)
    checkParent(all, old, parent)
  }
  const hasHeads = 'heads' in edit.was || 'heads' in edit.now
  const heads = hasHeads ? await markedHeads(change, old.id, dept.heads) : old.heads
  await sql`update departments set parent_id = ${parent ?? 0}, heads = ${JSON.stringify(heads)}, wages = ${wages}
    where company = ${session.company} and id = ${old.id}`
  if (hasHeads) await audit(change, '设置部门主管', `${name} → ${namesOf(heads)}`)
  await logOrg(sql, session, '部门', '修改', name, changeText(old, { name, parent, heads, wages }, all))
}

function refuseTaken(all: ServerDept[], name: string) {
  if (all.some((dept) => dept.name === name)) refuse(`已有部门「${name}」`)
}

/** The departments on the chart. Their heads bear the names under which they were chosen. */
export async function departmentsOf(sql: Sql, company: number): Promise<ServerDept[]> {
  const rows = await sql<Omit<ServerDept, 'posts' | 'heads'> & { posts: string; heads: string }>`
    select id, name, parent_id as parent, posts, heads, wages from departments
    where company = ${company} and on_chart = 1 order by id`
  return rows.map((row) => ({ ...row, posts: JSON.parse(row.posts), heads: JSON.parse(row.heads) }))
}

/** The departments on the chart, with the names that their heads have today. */
async function chartOf(reading: InCompany) {
  const depts = await departmentsOf(reading.sql, reading.session.company)
  const hasOthers = depts.some(({ heads }) => heads.some(({ id }) => !id))
  const records = hasOthers ? await employeesOf(reading.sql, reading.session.company) : []
  const members = new Map((await activeMembers(reading)).map(({ id, name }) => [id, name]))
  const todays = (who: Who) => {
    const name = members.get(who.id) ?? records.find((each) => isEmployee(who, each))?.name
    return name ? { ...who, name } : who
  }
  return depts.map((dept) => ({ ...dept, heads: dept.heads.map(todays) }))
}

/** Puts a department on the chart. One that was known by its name alone, or was deleted, comes back with its people. */
export async function addDepartment(sql: Sql, company: number, dept: Omit<ServerDept, 'id' | 'wages'>) {
  const { name, parent, posts, heads } = dept
  const id = await departmentId(sql, company, name)
  await sql`update departments set on_chart = 1, parent_id = ${parent}, posts = ${JSON.stringify(posts)},
      heads = ${JSON.stringify(heads)} where company = ${company} and id = ${id}`
  await noteDuty(sql, company)
  return id
}

declare module '../base/hears' {
  interface Hears {
    /** For records that know departments: one of them is gone, and its people belong to another. */
    departmentsJoined(change: Acting, gone: number, into: number): Promise<unknown>
    /** For who asks for posts: one has a new name. `isLeft` says that other people still bear the old one. */
    postRenamed(change: Acting, from: string, to: string, isLeft: boolean): Promise<unknown>
  }
}

/** A head's people are those with the department's id, so the head can't gain any by taking over a name. */
async function rename(change: Acting, old: ServerDept, name: string) {
  const { sql, session } = change
  const { company } = session
  const people = await employeesOf(sql, company)
  // Taking the name of a department that isn't on the chart joins the people of both.
  const [former] = await sql<{ id: number }>`
    select id from departments where company = ${company} and name = ${name} and on_chart = 0`
  const joining = [old.id, former?.id ?? old.id]
  if (former) {
    await sql`delete from departments where company = ${company} and id = ${former.id}`
    await joinRecords(sql, company, former.id, old.id)
    for (const follow of heard('departmentsJoined')) await follow(change, former.id, old.id)
  }
  await sql`update departments set name = ${name} where company = ${company} and id = ${old.id}`
  await noteDuty(sql, company)

  // What is read as text everywhere keeps today's name here, and nowhere else.
  await sql`update members set dept = ${name}, dept_id = ${old.id}
    where company = ${company} and dept_id in (${old.id}, ${former?.id ?? old.id})`
  for (const employee of people)
    if (joining.includes(employee.deptId ?? 0)) await keepEmployee(sql, company, { ...employee, dept: name })
  await sql`update invites set dept = ${name} where company = ${company} and dept = ${old.name}`
  await sql`update invite_codes set dept = ${name} where company = ${company} and dept = ${old.name}`
  await sql`update applications set dept = ${name} where company = ${company} and dept = ${old.name}`
}

async function renamePost(change: Acting, { id }: ServerDept, from: string, to: string) {
  const { sql, session } = change
  const people = await employeesOf(sql, session.company)
  if (!mayUse(session, HIRING) && people.some(({ pos }) => pos === to))
    refuse(`已有员工担任「${to}」，合并岗位请联系管理层`)
  const holds = ({ pos, deptId }: Employee) => pos === from && deptId === id
  // Its holders would decide what the flows leave to that post.
  if (!session.owner && !session.perms.includes('*') && (await postsAsked(change)).includes(to)) {
    if (!mayUse(session, RUNS_COMPANY)) refuse(`「${to}」有审批权限，改名请联系有「企业设置」权限的管理层`)
    if (people.some((each) => each.userId === session.user && holds(each)))
      refuse(`「${to}」有审批权限，自己的岗位请联系主管理员调整`)
  }
  for (const employee of people)
    if (holds(employee)) await keepEmployee(sql, session.company, { ...employee, pos: to })
  await sql`update members set pos = ${to} where company = ${session.company} and dept_id = ${id} and pos = ${from}`
  const isLeft = people.some((each) => each.pos === from && !holds(each))
  for (const follow of heard('postRenamed')) await follow(change, from, to, isLeft)
}

function find(all: ServerDept[], id: number) {
  return all.find((dept) => dept.id === id) ?? refuse('该部门已被删除，请刷新后再试')
}

function checkParent(all: ServerDept[], { id }: ServerDept, parent: number) {
  if (!parent) return
  if (parent === id) refuse('不能把自己设为上级')
  if (!all.some((dept) => dept.id === parent)) refuse('上级部门不存在，请刷新后再试')
  if (isBelow(all, parent, id)) refuse('不能设自己的下级为上级（会形成循环）')
}

/** Finds the heads by their employee numbers, and keeps `isHead` in the records of the department's people in step. */
async function markedHeads(change: Acting, dept: number, numbers: string[] = []) {
  const { sql, session } = change
  const { company } = session
  const people = await employeesOf(sql, company)
  const heads = [...new Set(numbers)].map((no) =>
    whoIs(people.find((each) => each.no === no) ?? refuse('所选主管已不在员工名单中，请重新选择')),
  )
  for (const employee of people) {
    if (employee.deptId !== dept || !isWorking(employee)) continue
    const isHead = heads.some((head) => isEmployee(head, employee))
    if (isHead !== (employee.isHead ?? false)) await keepEmployee(sql, company, { ...employee, isHead })
  }
  return heads
}

/** Whoever moves somebody hears which other departments still name them as their head. */
export async function tellWhatTheyHead(change: Acting, person: Employee) {
  const depts = headed(await departmentsOf(change.sql, change.session.company), person)
  const others = depts.filter(({ id }) => id !== person.deptId).map(({ name }) => `「${name}」`)
  if (!others.length) return
  const text = `${person.name} 已调到「${person.dept}」，${others.join('、')}的主管仍是 TA。如要换人，请到部门设置里另选主管`
  await notify(change, change.session.user, '👤 调岗后仍是部门主管', text, 'info')
}

const headed = (depts: ServerDept[], person: Leaver) =>
  depts.filter(({ heads }) => heads.some((head) => isEmployee(head, person)))

export const headDuty = dependOnPeople('部门主管', {
  find: async ({ sql, session }, person) => headed(await departmentsOf(sql, session.company), person),
  name: ({ name }) => name,
  right: RUNS_COMPANY,
  tells: { kind: 'info' },
  async pass(change, dept, { id }, person) {
    const { sql, session } = change
    // Who has only just joined may have no record yet.
    await enrolMembers(change)
    const people = await employeesOf(sql, session.company)
    const next = people.find(({ userId }) => userId === id)!
    const numbers = dept.heads.flatMap((head) =>
      isEmployee(head, person) ? next.no : (people.find((each) => isEmployee(head, each))?.no ?? []),
    )
    const heads = await markedHeads(change, dept.id, numbers)
    await sql`update departments set heads = ${JSON.stringify(heads)}
      where company = ${session.company} and id = ${dept.id}`
  },
})

const namesOf = (heads: Who[]) => heads.map(({ name }) => name).join('、') || '未设置'

const wagesText = (wages: ServerDept['wages']) => SUBJECTS.get(wages)?.name ?? '按报工判断'

function changeText(
  old: ServerDept,
  { name, parent, heads, wages }: Omit<ServerDept, 'id' | 'posts'>,
  all: ServerDept[],
) {
  return [
    name !== old.name && `原名称：${old.name}`,
    parent !== old.parent && `上级：${all.find(({ id }) => id === parent)?.name ?? '顶级'}`,
    wages !== old.wages && `工资计入：${wagesText(wages)}`,
    namesOf(heads) !== namesOf(old.heads) && `主管：${namesOf(heads)}`,
  ]
    .filter(Boolean)
    .join('；')
}
