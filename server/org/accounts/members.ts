/** The members of a company: who may enter it, and as what. */
import { inScope } from '../../../api/org/employee-rules'
import { INVITING } from '../../../api/org/hr-rights'
import { type Member, MemberFields, type MembersApi } from '../../../api/org/people'
import { ROLE_NAMES } from '../../../api/rights'
import { Editing } from '../../../api/schemas'
import type { ServerRole } from '../../../api/shell/session'
import { mayManage, mayUse } from '../../base/caller'
import type { Sql } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { endMembership } from '../../base/sign-outs'
import { departmentNames, NO_DEPT } from '../department-ids'
import { departmentsOf, tellWhatTheyHead } from '../departments'
import { employeeOf, keepEmployee, renameMember, scopeOf, placeChanged } from '../employees'
import { logOrg } from '../log'
import { checkedName } from '../people'
import { CHANGES_OWN_PHONE, enterPhone, takePhone } from './phones'
import { linkRecords } from '../record-links'
import { guarded } from './standing'

/** What decides, besides the level, who may change a member. */
interface Power {
  /**
   * Truthy on the main administrator's row. Others can't edit that row, whatever mayManage says
   * about them.
   */
  owner: number
  /**
   * Comes from the roles row that the member's role_id points to, and is null where the left join
   * finds none.
   */
  perms: string | null
}

export const members: Endpoints<MembersApi> = {
  'GET /member/list': {
    right: 'member',
    async run({ sql, session }) {
      const members = await sql<Omit<Member, 'mayEdit'> & Power>`
        select m.user_id as id, m.name, coalesce(m.new_phone, u.phone, '') as phone, m.dept, m.dept_id as "deptId",
          m.pos, coalesce(u.account, u.phone, '') as account, m.role, m.status, m.works, m.owner, r.perms
        from members m join users u on u.id = m.user_id
        left join roles r on r.company = m.company and r.id = m.role_id
        where m.company = ${session.company} order by m.user_id`
      // Takes owner and perms off the row once they have decided mayEdit, so the answer to
      // ordinary members doesn't carry them.
      return members.map(({ owner, perms, ...member }) => {
        // These conditions repeat what PUT /member/:id enforces: its right, mayManage, and that
        // the owner's row is for the owner alone. A change to one belongs in the other too, or the
        // list offers edits that are then refused.
        const mayEdit =
          mayUse(session, INVITING) &&
          mayManage(session, { ...member, perms }) &&
          (!owner || member.id === session.user)
        return { ...member, mayEdit }
      })
    },
  },

  'PUT /member/:id': {
    right: INVITING,
    body: Editing({}, MemberFields),
    async run(change, sent) {
      const { sql, session, params } = change
      const { company } = session
      const id = Number(params.id)
      // The phone is the entered number where one waits in new_phone, otherwise the sign-in
      // number. The comparisons with old.phone below therefore go by the number that the member
      // list shows.
      const [old] = await sql<Member & Power>`
        select m.name, m.dept, m.dept_id as "deptId", m.role, m.status, m.owner, r.perms,
          coalesce(m.new_phone, u.phone, '') as phone
        from members m join users u on u.id = m.user_id
        left join roles r on r.company = m.company and r.id = m.role_id
        where m.company = ${company} and m.user_id = ${id}`
      if (!old) return refuse('该成员不在本企业')
      if (!mayManage(session, old)) refuse('不能修改权限高于自己的成员')
      const names = await departmentNames(change)
      const body = edited(MemberFields, old, sent, {
        deptId: (dept) => names.get(dept) ?? '未分组',
        role: (role: ServerRole) => ROLE_NAMES[role],
        status: (status) => (status ? '在职' : '停用'),
      })
      if (old.owner && id !== session.user) refuse('主管理员的资料只能由本人修改')
      if (old.owner && (body.role !== old.role || !body.status)) refuse('主管理员不能停用，也不能更改角色')
      if (id === session.user && !body.status) refuse('不能停用自己的账号')
      // Refuses a change of one's own number, but not a first one: with neither new_phone nor
      // u.phone set, old.phone is empty, and the number goes on to takePhone below.
      if (id === session.user && old.phone && body.phone !== old.phone) refuse(CHANGES_OWN_PHONE)

      // An unchanged name skips checkedName, so a stored name that wouldn't pass it doesn't block
      // an edit of other fields.
      const name = body.name === old.name ? old.name : checkedName(body.name)
      const { id: deptId, name: dept } = await departmentFor(sql, company, body.deptId, old)
      if (body.phone !== old.phone) {
        // The scope is judged by the old department. Moving a member into one's own department in
        // the same request doesn't open their number.
        if (!inScope(await scopeOf(change), old)) refuse('其他部门成员的手机号请联系管理层修改')
        await (id === session.user ? takePhone(sql, id, body.phone) : enterPhone(change, id, body.phone))
      }
      if (name !== old.name) await renameMember(sql, session, { id, name: old.name }, name)
      await guarded(change, async () => {
        // Leaves out name and phone, which the calls above have dealt with.
        await sql`update members set dept = ${dept}, dept_id = ${deptId}, role = ${body.role}, status = ${body.status}
          where company = ${company} and user_id = ${id}`
        await linkRecords(sql, company)
        // Without a department, the member's row holds an empty name while the employee record
        // gets NO_DEPT.
        if (deptId !== old.deptId) await moveEmployee(change, id, { dept: dept || NO_DEPT, deptId })
      })
      if (!body.status) await endMembership(sql, company, id)
      await logOrg(sql, session, '员工', '修改成员', name, changeText(old, { ...body, name, dept }))
    },
  },

  'GET /company/employees': {
    right: 'member',
    // Unlike /member/list, this leaves out members whose account is switched off.
    run: ({ sql, session }) => sql`
      select user_id as id, name, dept as dept_name, role from members
      where company = ${session.company} and status = 1 order by user_id`,
  },
}

/** The member's employee record goes to the new department with them. */
async function moveEmployee(change: Acting, member: number, place: { dept: string; deptId: number }) {
  // A member without an employee record has nothing to move, and the edit still succeeds.
  const record = await employeeOf(change, member)
  if (!record) return
  const moved = { ...record, ...place }
  await keepEmployee(change.sql, change.session.company, moved)
  await tellWhatTheyHead(change, moved)
  await placeChanged(change, moved)
}

/**
 * Settles the id and name to store. With old.deptId 7, sending 7 or nothing keeps the old pair
 * without a lookup, so a member of a department that is gone can still be edited. Sending 0 clears
 * the department, and an id that the company doesn't have is refused.
 */
async function departmentFor(sql: Sql, company: number, id: number | undefined, old: Member) {
  if (id === undefined || id === old.deptId) return { id: old.deptId, name: old.dept }
  if (!id) return { id, name: '' }
  const dept = (await departmentsOf(sql, company)).find((each) => each.id === id)
  return dept ?? refuse('该部门已被删除，请重新选择')
}

/**
 * Unchanged fields yield false and are filtered out, so an edit without changes gives an empty
 * text. A move from no department to 仓库 reads "部门：未分组 → 仓库". The log says that the phone changed
 * but shows neither number.
 */
function changeText(old: Member, now: Pick<Member, 'name' | 'phone' | 'dept' | 'role' | 'status'>) {
  return [
    now.name !== old.name && `原姓名：${old.name}`,
    now.phone !== old.phone && '手机号已更换',
    now.dept !== old.dept && `部门：${old.dept || '未分组'} → ${now.dept || '未分组'}`,
    now.role !== old.role && `角色：${ROLE_NAMES[old.role]} → ${ROLE_NAMES[now.role]}`,
    now.status !== old.status && (now.status ? '恢复' : '停用'),
  ]
    .filter(Boolean)
    .join('；')
}
