/** The company's accounts: an administrator makes, changes and ends them, and decides on applications. */
import {
  AccountEnd,
  AccountRole,
  type AccountRow,
  type AccountsApi,
  AccountStatus,
  Application,
  NewAccount,
  PasswordChange,
  type RoleText,
} from '../../../api/org/accounts'
import { passwordFault } from '../../../api/org/passwords'
import { isPhone } from '../../../api/phones'
import { ROLE_NAMES, RUNS_COMPANY } from '../../../api/rights'
import { ById } from '../../../api/schemas'
import type { ServerRole } from '../../../api/shell/session'
import { countAttempt } from '../../base/attempts'
import { type Caller, mayGiveRole, mayManage, mayUse } from '../../base/caller'
import { type Sql, newId } from '../../base/database'
import { trimmed } from '../../base/edits'
import { type Endpoints, refuse, refuseFor, audit } from '../../base/endpoints'
import { markOf, welcomeNewPassword } from '../../base/guesses'
import type { Acting, InCompany } from '../../base/lists'
import { notify, notifyThoseWho } from '../../messaging/notices'
import { hashPassword, madeUpPassword, passwordFits } from '../../base/passwords'
import { endMembership, signOut } from '../../base/sign-outs'
import { shortTime, timeText } from '../../../api/times'
import { proveCode, spendCode } from '../../base/sms-codes'
import { handOver } from '../duties'
import { changeState, employeeOf, refuseReturner } from '../employees'
import { admit, turnDown } from './invitations'
import { logOrg } from '../log'
import { checkedName } from '../people'
import { linkRecords } from '../record-links'

const roleOf = (text: RoleText) =>
  (Object.keys(ROLE_NAMES) as ServerRole[]).find((role) => ROLE_NAMES[role] === text)!

export const accounts: Endpoints<AccountsApi> = {
  'GET /account/list': {
    right: RUNS_COMPANY,
    run: accountsOf,
  },

  'GET /account/counts': {
    right: 'member',
    async run({ sql, session: { company } }) {
      const [admins] = await sql<{ count: number }>`
        select count(*) as count from members where company = ${company} and role = 'admin' and status = 1`
      const [waiting] = await sql<{ count: number }>`
        select count(*) as count from applications where company = ${company}`
      return { admins: admins!.count, waiting: waiting!.count }
    },
  },

  'POST /account/save': {
    right: RUNS_COMPANY,
    body: NewAccount,
    async steps({ change, session }, body) {
      const role = roleOf(body.r)
      if (!mayGiveRole(session, role)) refuse('不能授予高于自己的权限')
      const password = body.password || process.env.INITIAL_PASSWORD || madeUpPassword()
      refuseFor(passwordFault(password))
      const hash = await hashPassword(password)
      await change(async ({ sql }) => {
        const { u: account, ph: phone, dept } = trimmed(body)
        const name = checkedName(body.n)
        checkLogin(account, phone)
        if (phone && !isPhone(phone)) refuse('手机号格式不正确')
        const [sameLogin] = await sql`select id from users where account = ${account}`
        if (sameLogin) refuse(`账号「${account}」已存在，请更换`)
        const [samePhone] = await sql`select id from users where phone = ${phone}`
        if (samePhone) refuse('该手机号已有账号，请在通讯录中邀请对方加入')
        await refuseReturner({ sql, session }, { name, ph: phone })
        const id = newId()
        await sql`insert into users (id, account, phone, password, must_change, created_at)
          values (${id}, ${account}, ${phone || null}, ${hash}, 1, ${Date.now()})`
        await sql`insert into members (company, user_id, name, role, dept, status)
          values (${session.company}, ${id}, ${name}, ${role}, ${dept}, ${body.st === '启用'})`
        await sql`delete from invites where company = ${session.company} and phone = ${phone}`
        await welcomeNewPassword(sql, id)
        await linkRecords(sql, session.company)
        await logOrg(sql, session, '员工', '新增账号', name, `${account} · ${body.r}`)
        await audit(
          { sql, session },
          '新增账号',
          `${account} · ${name} · ${body.r}${role === 'admin' ? '（管理员）' : ''}`,
        )
      })
      return { password }
    },
  },

  'POST /account/status': {
    right: RUNS_COMPANY,
    body: AccountStatus,
    run: ({ sql, session, body }) => switchAccount({ sql, session }, body.id, body.st),
  },

  'POST /account/role': {
    right: RUNS_COMPANY,
    body: AccountRole,
    async run({ sql, session }, body) {
      const member = await subordinate(sql, session, body.id)
      const role = roleOf(body.r)
      if (!mayGiveRole(session, role)) refuse('不能授予高于自己的权限')
      await sql`update members set role = ${role} where company = ${session.company} and user_id = ${body.id}`
      await logOrg(sql, session, '员工', '修改角色', member.name, `${ROLE_NAMES[member.role]} → ${body.r}`)
      await audit({ sql, session }, '修改角色', `${member.login}：${ROLE_NAMES[member.role]} → ${body.r}`)
    },
  },

  'POST /account/reset': {
    right: RUNS_COMPANY,
    body: ById,
    async steps({ change, session }, body) {
      const password = process.env.INITIAL_PASSWORD || madeUpPassword()
      const hash = await hashPassword(password)
      await change(async ({ sql }) => {
        const member = await subordinate(sql, session, body.id)
        if (await worksElsewhere(sql, session.company, body.id))
          refuse('该账号也属于其他企业，只能由本人修改或用短信验证码重置密码')
        await sql`update users set password = ${hash}, own_password = 0, must_change = 1 where id = ${body.id}`
        await signOut(sql, body.id)
        await welcomeNewPassword(sql, body.id)
        await logOrg(sql, session, '员工', '重置密码', member.name)
        await audit({ sql, session }, '重置密码', member.login)
      })
      return { password }
    },
  },

  'POST /account/delete': {
    right: RUNS_COMPANY,
    body: AccountEnd,
    async run(change, body) {
      const { sql, session } = change
      const member = await subordinate(sql, session, body.id)
      const record = body.leaves && (await employeeOf(change, body.id))
      if (record) {
        if (!mayUse(session, { module: 'hr', edit: true })) refuse('没有办理离职的权限，请联系管理员')
        if (body.to) await handOver(change, record, body.to)
        await changeState(change, record, '离职', body.day)
      }
      const alone = !(await worksElsewhere(sql, session.company, body.id))
      await sql`delete from members where company = ${session.company} and user_id = ${body.id}`
      await endMembership(sql, session.company, body.id)
      // The user's row stays, because records refer to it. Its login and phone become free for others.
      if (alone) {
        await sql`update users set account = null, phone = null, password = '', status = 0 where id = ${body.id}`
      }
      await logOrg(sql, session, '员工', '删除账号', member.name)
    },
  },

  'POST /account/apply': {
    right: 'everyone',
    body: Application,
    async steps(request, body) {
      const { change } = request
      const { company, u: account, dept, r: text, ph: phone } = trimmed(body)
      const name = checkedName(body.n)
      const proof = await proveCode(request, phone, body.code)
      const hash = await hashPassword(body.password)
      await change(async ({ sql }) => {
        await spendCode(sql, proof)
        const [itsCompany] = await sql`select id from companies where id = ${company}`
        if (!itsCompany) refuse('没有找到该企业，请向管理员索取邀请码')
        checkLogin(account, phone)
        const login = account.toLowerCase()
        const [taken] = await sql`
          select id from users where lower(account) = ${login}
          union select id from applications where company = ${company} and lower(account) = ${login}`
        if (taken) refuse('该账号已被注册')
        const [user] = await sql`select id from users where phone = ${phone}`
        if (user) refuse('该手机号已有账号，请直接登录，或向管理员索取邀请码')
        const id = newId()
        const [kept] = await sql`
          insert into applications (company, id, account, phone, name, dept, role, password, created_at)
          values (${company}, ${id}, ${account}, ${phone}, ${name}, ${dept || '未分部门'}, ${roleOf(text)}, ${hash},
            ${Date.now()})
          on conflict (company, phone) do nothing returning id`
        if (!kept) refuse('该手机号的注册申请正在等待审核')
        const asked = `${account}（${name}）申请${text}`
        await logOrg(sql, { company, name }, '员工', '注册账号', name, `${account} 申请${text}`)
        await audit({ sql, session: { company, user: 0, name } }, '注册账号', asked)
        await notifyThoseWho(
          { sql, session: { company } },
          RUNS_COMPANY,
          '📝 新账号待审核',
          `${asked} 角色`,
          '账号',
          id,
        )
      })
    },
  },

  'POST /account/approve': {
    right: RUNS_COMPANY,
    body: ById,
    async run({ sql, session }, body) {
      const { company } = session
      const [asked] = await sql<Person & { phone: string }>`
        select id, account, phone, name, role, dept from applications where company = ${company} and id = ${body.id}`
      if (!asked) return refuse('没有这份申请，它可能已被处理')
      const user = await admit(sql, session, { ...asked, deptName: asked.dept, pos: '' })
      const text = `您的账号 ${asked.account ?? asked.phone} 已开通，可登录使用`
      await notify({ sql, session: { company } }, user, '✅ 账号审核通过', text, '账号')
      await audit({ sql, session }, '审核通过账号', asked.account ?? asked.phone)
    },
  },

  'POST /account/reject': {
    right: RUNS_COMPANY,
    body: ById,
    run: ({ sql, session, body }) => turnDown(sql, session, body.id),
  },

  'POST /auth/change-pwd': {
    right: 'member',
    body: PasswordChange,
    async steps({ sql, change, session }, body) {
      const [user] = await sql<{ password: string; login: string }>`
        select password, coalesce(account, phone, '') as login from users where id = ${session.user}`
      const tries = `password ${session.user}${markOf(user?.password)}`
      await countAttempt(change, tries, { most: 10, minutes: 10 })
      if (!user || !(await passwordFits(body.oldPwd, user.password))) return refuse('原密码不正确')
      if (body.newPwd === body.oldPwd) refuse('新密码不能与原密码相同')
      const hash = await hashPassword(body.newPwd)
      await change(async ({ sql }) => {
        const [changed] = await sql`update users set password = ${hash}, must_change = 0
          where id = ${session.user} and password = ${user.password} returning id`
        if (!changed) refuse('密码刚刚已被修改，请重新登录')
        // Whoever else knows the old password is signed out with it.
        await signOut(sql, session.user, session.token)
        await audit({ sql, session }, '修改密码', `账号 ${user.login}`)
      })
    },
  },
}

export async function switchAccount({ sql, session }: Acting, user: number, st: AccountStatus['st']) {
  const member = await subordinate(sql, session, user)
  if (user === session.user && st === '禁用') refuse('不能停用自己的账号')
  await sql`update members set status = ${st === '启用'} where company = ${session.company} and user_id = ${user}`
  if (st === '禁用') await endMembership(sql, session.company, user)
  await logOrg(sql, session, '员工', `${st}账号`, member.name)
  await audit({ sql, session }, `账号${st}`, member.login)
}

interface Person {
  id: number
  account: string | null
  phone: string | null
  name: string
  role: ServerRole
  dept: string
}
interface MemberRow extends Person {
  status: number
  owner: number
  entered_at: number
}
function personOf({ id, account, phone, name, role, dept }: Person) {
  return { id, u: account || phone || '—', n: name, r: ROLE_NAMES[role], ph: phone || '—', dept: dept || '—' }
}

/** Whether the member's account is enabled. Nothing where the caller may not switch it, as their own. */
export async function isSwitchedOn({ sql, session }: Acting, user = 0): Promise<boolean | undefined> {
  const member = await findMember(sql, session.company, user)
  const switches = member && user !== session.user && !member.owner && mayManage(session, member)
  return switches ? member.status === 1 : undefined
}

/** A member whom the caller may change: never the owner, and nobody who holds more than the caller. */
async function subordinate(sql: Sql, session: Caller, user: number) {
  const member = (await findMember(sql, session.company, user)) ?? refuse('没有这个账号，它可能已被删除')
  if (member.owner) refuse('主管理员的账号不能停用、删除、改角色或重置密码；如需更换，请先移交主管理员')
  if (!mayManage(session, member)) refuse('对方的权限高于你，请联系主管理员')
  return member
}

async function findMember(sql: Sql, company: number, user: number) {
  const [member] = await sql<{
    name: string
    login: string
    role: ServerRole
    owner: number
    status: number
    perms: string | null
  }>`
    select m.name, coalesce(u.account, u.phone, '') as login, m.role, m.owner, m.status, r.perms
    from members m join users u on u.id = m.user_id
    left join roles r on r.company = m.company and r.id = m.role_id
    where m.company = ${company} and m.user_id = ${user}`
  return member
}

/** Whether the user is also a member of another company. */
export async function worksElsewhere(sql: Sql, company: number, user: number) {
  const [other] = await sql`select 1 as one from members where user_id = ${user} and company <> ${company}`
  return other !== undefined
}

/** People sign in by login or by phone, so a login must not look like another person's phone. */
function checkLogin(account: string, phone: string) {
  checkedName(account, '登录账号')
  if (/^\d+$/.test(account) && account !== phone) refuse('登录账号不能只有数字')
}

/** The members' accounts, then those that wait for approval. */
export async function accountsOf({ sql, session }: InCompany) {
  const members = await sql<MemberRow>`
    select m.user_id as id, coalesce(u.account, u.phone) as account, coalesce(m.new_phone, u.phone) as phone, m.name, m.role, m.dept, m.status, m.owner, m.entered_at
    from members m join users u on u.id = m.user_id
    where m.company = ${session.company} order by m.owner desc, m.user_id`
  const waiting = await sql<Person>`
    select id, account, phone, name, role, dept from applications where company = ${session.company} order by id`
  return [
    ...members.map(({ entered_at: at, ...member }): AccountRow => ({
      ...personOf(member),
      st: member.status === 1 ? '启用' : '禁用',
      last: at ? shortTime(timeText(at)) : '—',
      isOwner: member.owner === 1,
    })),
    ...waiting.map((each): AccountRow => ({
      ...personOf(each),
      st: '待审核',
      last: '—',
      isOwner: false,
    })),
  ]
}
