/** What colleagues see of the employee records, and who changes them. */
import type { Static } from '@sinclair/typebox'
import { type Edit, isEdit } from '../../api/edits'
import { HIRING } from '../../api/org/hr-rights'
import { inScope, isWorking } from '../../api/org/employee-rules'
import {
  type Employee,
  EmployeeFields,
  EmployeeList,
  EmployeeSaving,
  type EmployeesApi,
} from '../../api/org/people'
import { isPhone, plainPhone } from '../../api/phones'
import { dayText } from '../../api/times'
import type { ServerRole } from '../../api/shell/session'
import { audit, demand, type Endpoints, refuse } from '../base/endpoints'
import { mayManage } from '../base/caller'
import { edited } from '../base/edits'
import type { Acting } from '../base/lists'
import { departmentNames, NO_DEPT } from './department-ids'
import { tellWhatTheyHead } from './departments'
import {
  addEmployee,
  employeeByNo,
  employeesOf,
  enrolMembers,
  keepEmployee,
  refuseOwner,
  refuseReturner,
  renameMember,
  scopeOf,
  placeChanged,
} from './employees'
import { firstDayOf } from './past-facts'
import { logOrg } from './log'
import { activeMembers, checkedName } from './people'
import { CHANGES_OWN_PHONE, enterPhone } from './accounts/phones'
import { linkRecords } from './record-links'
import { guarded } from './accounts/standing'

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
        return {
          ...shown(employee),
          past: undefined,
          barred: userId && !members.has(userId) ? true : undefined,
        }
      })
    },
  },

  'POST /hr/emp/enrol': {
    right: 'member',
    run: (change) => enrolMembers(change),
  },

  'POST /hr/emp/save': {
    right: { module: 'hr', edit: true },
    body: EmployeeSaving,
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      await guarded(change, async () => {
        const before = await employeeByNo(change, body.no)
        if (isEdit(body)) await changeRecord(change, before ?? refuse('员工不存在'), body)
        else {
          demand(session, HIRING)
          if (before) refuse(`工号 ${body.no} 已属于${before.name}，请换一个工号`)
          const name = checkedName(body.name)
          await refuseReturner(change, { name, ph: body.ph })
          await addEmployee(sql, company, { ...body, name })
          await logOrg(sql, session, '员工', '新增', name, `${body.no} · ${placeOf(body)}`)
        }
        await linkRecords(sql, company)
      })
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
    run: (change) => guarded(change, () => addRecords(change)),
  },
}

async function addRecords({ sql, session, body }: Acting & { body: Static<typeof EmployeeList> }) {
  const kept = new Map((await employeesOf(sql, session.company)).map((employee) => [employee.no, employee]))
  const before = kept.size
  for (const employee of body.items) {
    const other = kept.get(employee.no)
    if (!other)
      await addEmployee(sql, session.company, {
        ...employee,
        name: checkedName(employee.name, `工号 ${employee.no} 的姓名`),
      })
    else if (!isSamePerson(other, employee)) refuse(`工号 ${employee.no} 已属于${other.name}，请换一个工号`)
    kept.set(employee.no, employee)
  }
  await linkRecords(sql, session.company)
  if (kept.size > before) await logOrg(sql, session, '员工', '批量新增', `${kept.size - before} 人`)
}

async function changeRecord(
  change: Acting,
  before: Employee,
  { from, ...edit }: Edit<EmployeeFields> & { from?: string },
) {
  const { sql, session } = change
  const scope = await scopeOf(change)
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
  const since = from ? firstDayOf(from) : dayText()
  await keepEmployee(sql, session.company, after, since)
  if (after.deptId !== before.deptId) await tellWhatTheyHead(change, after)
  if (placeOf(after) !== placeOf(before)) await placeChanged(change, after)
  const phone = plainPhone(after.ph ?? '')
  if (before.userId && after.ph !== before.ph && isPhone(phone)) {
    if (before.userId === session.user) refuse(CHANGES_OWN_PHONE)
    await enterPhone(change, before.userId, phone)
  }
  await logOrg(sql, session, '员工', '修改', after.name, changeText(before, after))
  if (tagsText(before) !== tagsText(after))
    await audit(change, '修改员工标签', `${after.name} · ${tagsText(after)}`)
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
