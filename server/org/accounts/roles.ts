/** The company's own roles: what each permits, who has which, and who the one owner is. */
import { RUNS_COMPANY } from '../../../api/rights'
import { isEdit } from '../../../api/edits'
import { MODULES, type Module, type Permission } from '../../../api/modules'
import {
  Assignment,
  type CompanyRole,
  MemberId,
  type OrgLogEntry,
  type RoleChange,
  RoleFields,
  type RoleMember,
  type RolesApi,
} from '../../../api/org/roles'
import { ById, Id, Saving } from '../../../api/schemas'
import { type Caller, holds } from '../../base/caller'
import { type Sql, newId } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import { putRow } from '../../base/rows'
import { timeText } from '../../../api/times'
import { notify } from '../../messaging/notices'
import { handOverCompany } from '../duties'
import { logOrg } from '../log'
import { memberById, ownerOf } from '../people'

export const rolesTables = [
  `create table role_changes (
    company bigint not null, id bigint not null, user_name text not null, from_role text not null,
    to_role text not null, op_name text not null, created_at bigint not null, primary key (company, id));
  create unique index one_owner on members (company) where owner = 1`,
]

/** The owner's role is no row: it stands for the flag of the one member who has it. */
const OWNER_ROLE: CompanyRole = { id: 1, name: '主管理员', note: '企业唯一', perms: ['*'], isOwner: true }

export const roles: Endpoints<RolesApi> = {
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

  'GET /perm/points': {
    right: 'member',
    run: async () => Object.entries(MODULES).map(([key, name]) => ({ key: key as Module, name })),
  },

  'GET /perm/roles': {
    right: 'member',
    async run({ sql, session }) {
      const rows = await sql<{ id: number; name: string; note: string; perms: string }>`
        select id, name, note, perms from roles where company = ${session.company} order by id`
      return [OWNER_ROLE, ...rows.map((row) => ({ ...row, perms: JSON.parse(row.perms), isOwner: false }))]
    },
  },

  'GET /perm/members': {
    right: 'member',
    async run({ sql, session }) {
      const list = await sql<Omit<RoleMember, 'isOwner'> & { owner: number }>`
        select m.user_id as uid, m.name, m.dept, coalesce(u.account, '') as account,
          coalesce(m.new_phone, u.phone, '') as phone, m.role, coalesce(m.role_id, 0) as "roleId", m.owner
        from members m join users u on u.id = m.user_id
        where m.company = ${session.company} and m.status = 1 order by m.owner desc, m.user_id`
      return {
        list: list.map(({ owner, ...member }) => ({ ...member, isOwner: owner === 1 })),
        roles: await sql<{ id: number; name: string }>`
          select id, name from roles where company = ${session.company} order by id`,
      }
    },
  },

  'POST /perm/role/save': {
    right: RUNS_COMPANY,
    body: Saving({ id: Id }, RoleFields),
    async run({ sql, session }, given) {
      const { company } = session
      const id = isEdit(given) ? given.id : 0
      if (id === OWNER_ROLE.id) refuse('主管理员角色不能修改')
      const [old] = await sql<{ name: string; note: string; perms: string }>`
        select name, note, perms from roles where company = ${company} and id = ${id}`
      if (id && !old) refuse('没有这个角色，它可能已被删除')
      const before: Permission[] = old ? JSON.parse(old.perms) : []
      const body = isEdit(given)
        ? edited(RoleFields, { ...old!, perms: before.toSorted() as string[] }, given)
        : given
      const name = body.name.trim()
      if (!name) refuse('请填写角色名称')
      if (name === OWNER_ROLE.name) refuse('主管理员角色不能修改')
      const [taken] = await sql`
        select 1 as one from roles where company = ${company} and name = ${name} and id <> ${id}`
      if (taken) refuse(`已有名为「${name}」的角色`)

      const perms = [...new Set(body.perms)].map((permission) => {
        if (!isPermission(permission)) return refuse(`未知的权限：${permission}`)
        if (!before.includes(permission) && !holds(session, permission)) refuse('不能授予你自己没有的权限')
        return permission
      })
      if (before.some((permission) => !perms.includes(permission) && !holds(session, permission)))
        refuse('不能取消你自己没有的权限')
      const columns = { name, note: body.note.trim(), perms: JSON.stringify(perms) }
      await putRow(sql, 'roles', { company, id: id || newId() }, columns)
      await logOrg(sql, session, '角色', old ? '修改角色' : '新建角色', name, `${perms.length} 项权限`)
    },
  },

  'POST /perm/role/del': {
    right: 'owner',
    body: ById,
    async run({ sql, session }, body) {
      if (body.id === OWNER_ROLE.id) refuse('主管理员角色不能删除')
      // Without the role, its holders would have all that their level allows.
      const holders = await sql<{ name: string }>`
        select name from members where company = ${session.company} and role_id = ${body.id} order by user_id`
      if (holders.length)
        refuse(`还有成员属于该角色，请先为他们分配其他角色：${holders.map(({ name }) => name).join('、')}`)
      const [role] = await sql<{ name: string }>`
        delete from roles where company = ${session.company} and id = ${body.id} returning name`
      if (!role) return refuse('没有这个角色，它可能已被删除')
      await logOrg(sql, session, '角色', '删除角色', role.name)
    },
  },

  'POST /perm/assign': {
    right: 'owner',
    body: Assignment,
    async run({ sql, session }, body) {
      const { company } = session
      const member = await memberWithRole(sql, company, body.uid)
      if (member.owner) refuse('主管理员拥有全部权限，不能再分配角色')
      const [role] = await sql<{ name: string }>`
        select name from roles where company = ${company} and id = ${body.roleId}`
      if (body.roleId && !role) refuse('没有这个角色，它可能已被删除')
      await sql`update members set role_id = ${body.roleId || null} where company = ${company} and user_id = ${body.uid}`
      await logChange(sql, session, member.name, member.role, role?.name ?? '')
      await logOrg(sql, session, '角色', '分配角色', member.name, role?.name ?? '未分配')
    },
  },

  'POST /perm/transfer': {
    right: 'owner',
    body: MemberId,
    async run({ sql, session }, body) {
      const { company, user } = session
      const next = await memberWithRole(sql, company, body.uid)
      if (next.owner) refuse('对方已经是主管理员')
      if (!next.works) refuse(`${next.name} 已离职，不能成为主管理员`)
      // Asked again here: of two transfers at once, the second finds no owner to replace.
      const [former] = await sql`update members set owner = 0, role = 'admin', role_id = null
        where company = ${company} and user_id = ${user} and owner = 1 returning user_id`
      if (!former) refuse('你已不是主管理员', 403)
      await sql`update members set owner = 1, role = 'admin', role_id = null
        where company = ${company} and user_id = ${body.uid}`
      const change = { sql, session }
      const [to, from] = [await ownerOf(change), await memberById(change, user)]
      if (from) await handOverCompany(change, to, from)
      await logChange(sql, session, next.name, next.role, OWNER_ROLE.name)
      await logChange(sql, session, session.name, OWNER_ROLE.name, '')
      await logOrg(sql, session, '角色', '移交主管理员', next.name)
      const text = `${session.name} 已移交给你，原来等待主管理员处理的事项，现在由你处理`
      await notify(change, to.id, '🔑 你已成为主管理员', text, '角色')
    },
  },

  'GET /perm/changes': {
    right: 'member',
    async run({ sql, session }, query) {
      const rows = await sql<Omit<RoleChange, 'created_at'> & { created_at: number }>`
        select user_name, from_role, to_role, op_name, created_at from role_changes
        where company = ${session.company} order by id desc limit ${limitOf(query.limit, 500, 100)}`
      return rows.map((row) => ({ ...row, created_at: timeText(row.created_at) }))
    },
  },

  'GET /org/logs': {
    right: 'member',
    async run({ sql, session }, query) {
      const { module = '' } = query
      const rows = await sql<Omit<OrgLogEntry, 'created_at'> & { created_at: number }>`
        select module, action, target, detail, op_name, created_at from org_log
        where company = ${session.company} and (module = ${module} or ${module} = '')
        order by id desc limit ${limitOf(query.limit, 500, 100)}`
      return rows.map((row) => ({ ...row, created_at: timeText(row.created_at) }))
    },
  },
}

function isPermission(text: string): text is Permission {
  const [module = '', kind = '', more] = text.split('.')
  const isOfModule = Object.hasOwn(MODULES, module) && ['view', 'edit'].includes(kind) && more === undefined
  return text === '*' || isOfModule
}

/** An enabled member of the company, with the name of the company's role that they hold. */
async function memberWithRole(sql: Sql, company: number, user: number) {
  const [member] = await sql<{ name: string; owner: number; works: number; role: string }>`
    select m.name, m.owner, m.works, coalesce(r.name, '') as role
    from members m left join roles r on r.company = m.company and r.id = m.role_id
    where m.company = ${company} and m.user_id = ${user} and m.status = 1`
  return member ?? refuse('没有这名成员，或其账号已停用')
}

async function logChange(sql: Sql, { company, name }: Caller, member: string, from: string, to: string) {
  await sql`insert into role_changes (company, id, user_name, from_role, to_role, op_name, created_at)
    values (${company}, ${newId()}, ${member}, ${from}, ${to}, ${name}, ${Date.now()})`
}
