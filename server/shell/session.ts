/** Accounts, companies, memberships and sessions: how people enter, change companies, and leave. */
import {
  Accept,
  type Invite,
  Login,
  Pick,
  type ServerRole,
  type SessionApi,
  Switch,
  type Device,
} from '../../api/shell/session'
import { countAttempt, countFailure } from '../base/attempts'
import { hashOf, newToken } from '../base/caller'
import { type Sql, newId } from '../base/database'
import { Beside, type Endpoints, refuse } from '../base/endpoints'
import { hashPassword } from '../base/passwords'
import { issueTicket, redeemTicket } from '../base/tickets'
import { notify } from '../messaging/notices'
import { takePhone } from '../org/accounts/phones'
import { profileOf } from '../org/accounts/profile'
import { linkRecords } from '../org/record-links'
import { signOut } from '../base/sign-outs'
import { proveCode, spendCode } from '../base/sms-codes'
import { checkPassword, rememberDevice, TOO_MANY_GUESSES } from '../base/guesses'

interface Account {
  id: number
  phone: string | null
  account: string | null
  password: string
  own_password: number
}

interface Membership {
  company: number
  name: string
  short_name: string
  role: ServerRole
  entered_at: number
}

export const session: Endpoints<SessionApi> = {
  'POST /auth/login': {
    right: 'everyone',
    body: Login,
    async steps(request, body) {
      const { sql, change, address } = request
      if (body.loginType === 'sms') {
        const proof = await proveCode(request, body.phone, body.code)
        return change(async ({ sql }) => {
          await spendCode(sql, proof)
          const [account] = await sql<Account>`
            select id, own_password from users where phone = ${body.phone} and status = 1`
          const known = account?.own_password === 1
          return welcome(sql, { phone: body.phone, user: account?.id, known, device: deviceOf(body) }, true)
        })
      }
      const login = body.account
      const [account] = await sql<Account>`
        select id, phone, account, password, own_password from users
        where (phone = ${login} or account = ${login}
          or id in (select user_id from members where new_phone = ${login} and status = 1)) and status = 1
        order by case when phone = ${login} or account = ${login} then 0 else 1 end limit 1`
      const asked = account ? undefined : await applicationOf(sql, login)
      const invite = account || asked ? undefined : await inviteOf(sql, login)
      if (invite) {
        // Someone invited has no password yet, and proves the phone by an SMS code instead.
        await countAttempt(change, `login ${address}`, { most: 300, minutes: 10 })
        return new Beside({ needJoin: true, invite: UNPROVEN })
      }
      await checkPassword(request, {
        kind: 'login',
        login,
        password: body.password,
        device: body.device_id,
        account: account ?? asked,
        advice: TOO_MANY_GUESSES,
      })
      if (!account) return refuse(NOT_DECIDED)
      return change(async ({ sql }) => {
        // Comparing takes a while, in which the password may have been reset, or the account ended.
        const [stands] = await sql`
          select 1 as one from users where id = ${account.id} and password = ${account.password} and status = 1`
        if (!stands) return refuse('账号或密码错误')
        // With the password, the holder confirms the number that a colleague has entered.
        const confirms = account.phone !== login && account.account !== login
        if (confirms) await takePhone(sql, account.id, login)
        const phone = confirms ? login : account.phone
        const known = account.own_password === 1 && !confirms
        return welcome(sql, { phone, user: account.id, known, device: deviceOf(body) }, known)
      })
    },
  },

  'POST /auth/pick': {
    right: 'everyone',
    body: Pick,
    async run({ sql }, body) {
      const user = await redeemTicket<number>(sql, 'pick', body.ticket)
      if (!user) return refuse('选择已过期，请重新登录')
      if (!(await memberOf(sql, body.companyId, user))) return refuse('你不是该企业的成员')
      return openSession(sql, user, body.companyId, body)
    },
  },

  'POST /invite/accept': {
    right: 'everyone',
    body: Accept,
    async steps({ change, address }, body) {
      const password = body.password && (await hashPassword(body.password))
      const accept = { name: `accept ${address}`, most: 30, minutes: 10 }
      return countFailure(change, [accept], () =>
        change(async ({ sql }) => {
          const proven = await redeemTicket<Proven & { invite: string }>(sql, 'join', body.inviteId)
          if (!proven) return refuse('确认已过期，请重新登录后再接受邀请')
          const [invite] = await sql<{
            company: number
            phone: string
            name: string
            dept: string
            pos: string
            role: string
            inviter: number | null
          }>`
          delete from invites where id = ${proven.invite} returning company, phone, name, dept, pos, role, inviter`
          if (!invite) return refuse('邀请已失效，请联系管理员重新邀请')
          const user = proven.known ? proven.user! : await claimPhone(sql, invite.phone, password)
          await sql`insert into members (company, user_id, name, role, dept, pos)
          values (${invite.company}, ${user}, ${invite.name}, ${invite.role}, ${invite.dept}, ${invite.pos})
          on conflict (company, user_id) do nothing`
          await linkRecords(sql, invite.company)
          const { company, name, dept, pos, inviter } = invite
          const place = [dept, pos].filter(Boolean).join(' ') || '本企业'
          await notify(
            { sql, session: { company } },
            inviter ?? [],
            '🎉 已接受邀请',
            `${name} 已加入 ${place}`,
            '账号',
          )
          return openSession(sql, user, company, proven.device)
        }),
      )
    },
  },

  'POST /auth/switch': {
    right: 'member',
    body: Switch,
    async run({ sql, session }, body) {
      if (!(await memberOf(sql, body.companyId, session.user))) return refuse('你不是该企业的成员')
      const [old] = await sql<Device>`delete from sessions where token = ${session.token}
        returning device_type, device_id, device_name`
      return openSession(sql, session.user, body.companyId, old!)
    },
  },

  'POST /auth/logout': {
    right: 'member',
    async run({ sql, session }) {
      await sql`delete from sessions where token = ${session.token}`
    },
  },

  'GET /auth/mycompanies': {
    right: 'member',
    async run({ sql, session }) {
      const rows = await sql<Membership & { official_tag: string; agent_id: number; verify_status: number }>`
        select m.company, c.name, m.role, c.official_tag, c.agent_id, c.verify_status
        from members m join companies c on c.id = m.company
        where m.user_id = ${session.user} and m.status = 1 order by c.created_at, c.id`
      return rows.map((row) => ({
        id: row.company,
        name: row.name,
        role: row.role,
        officialTag: row.official_tag,
        agentId: row.agent_id,
        verifyStatus: row.verify_status,
      }))
    },
  },

  'GET /me': { right: 'member', run: ({ sql, session }) => profileOf(sql, session.user, session.company) },
}

/** Someone who has just proven who they are: by a password, or by a phone that may have no account yet. */
interface Proven {
  phone: string | null
  user?: number
  /** The account's password is its holder's own. */
  known: boolean
  device: Device
}

/**
 * Answers a sign-in. A waiting invitation is offered beside the companies that the person already belongs to. Only
 * someone who has proven the phone sees its details, because an administrator can give an account any number.
 */
async function welcome(sql: Sql, proven: Proven, holdsPhone: boolean) {
  const { phone, user, device } = proven
  const companies = user === undefined ? [] : await membershipsOf(sql, user)
  const own = companies.length ? await enter(sql, user!, companies, device) : undefined
  const invite = phone && (await inviteOf(sql, phone))
  if (invite) {
    if (!holdsPhone) return new Beside<'POST /auth/login'>({ needJoin: true, invite: UNPROVEN }, own)
    const id = await issueTicket(sql, 'join', { ...proven, invite: invite.id }, { minutes: 10, user })
    return new Beside<'POST /auth/login'>(
      { needJoin: true, invite: { ...invite, id, known: proven.known } },
      own,
    )
  }
  if (own) return own
  if (phone && (await applicationOf(sql, phone))) return refuse(NOT_DECIDED)
  const [waiting] =
    user === undefined ? await sql`select user_id from members where new_phone = ${phone}` : []
  if (waiting) return refuse('该手机号由同事登记，还未确认。请用密码登录，或在已登录的设备上到「我的」确认')
  return refuse(user === undefined ? '该手机号没有可用的账号，请先注册' : '账号未加入任何企业，或已被停用')
}

/** Stands in for an invitation until the phone is proven, so that a stranger doesn't learn the company. */
const UNPROVEN: Invite = { id: '', company: '' }

const NOT_DECIDED = '加入申请还在等管理员审核，通过后即可登录'

/** Someone who has asked to join a company, by phone or by the account asked for. */
async function applicationOf(sql: Sql, login: string) {
  const [asked] = await sql<{ password: string }>`
    select password from applications where phone = ${login} or account = ${login} limit 1`
  return asked
}

async function inviteOf(sql: Sql, phone: string) {
  const [invite] = await sql<{ id: string; company: string; dept: string; name: string }>`
    select i.id, c.name as company, i.dept, i.name from invites i join companies c on c.id = i.company
    where i.phone = ${phone} order by i.created_at limit 1`
  return invite
}

async function addUser(sql: Sql, phone: string, password: string) {
  const id = newId()
  await sql`insert into users (id, phone, password, own_password, created_at)
    values (${id}, ${phone}, ${password}, 1, ${Date.now()})`
  return id
}

/** Gives the proven holder of a phone its account: a new one, or the existing one with a new password. */
export async function claimPhone(sql: Sql, phone: string, password: string | undefined) {
  if (!password) return refuse('请设置登录密码')
  const [user] = await sql<{ id: number }>`
    update users set password = ${password}, own_password = 1, must_change = 0 where phone = ${phone} returning id`
  if (!user) return addUser(sql, phone, password)
  await signOut(sql, user.id)
  return user.id
}

function deviceOf({ device_type, device_id, device_name }: Device): Device {
  return { device_type, device_id, device_name }
}

/** Enters the one company, or hands out a ticket for the choice among several. */
async function enter(sql: Sql, user: number, companies: Membership[], device: Device) {
  if (companies.length === 1) return openSession(sql, user, companies[0]!.company, device)
  const last = Math.max(...companies.map((each) => each.entered_at))
  return {
    needSelect: true as const,
    ticket: await issueTicket(sql, 'pick', user, { minutes: 10, user }),
    companies: companies.map((each) => ({
      id: each.company,
      name: each.name,
      shortName: each.short_name,
      role: each.role,
      isDefault: last > 0 && each.entered_at === last,
    })),
  }
}

/** A device holds one session of an account, and an account is signed in on one phone at a time. */
export async function openSession(sql: Sql, user: number, company: number, device: Partial<Device>) {
  const { device_type = 'pc', device_id = '', device_name = '' } = device
  const token = newToken()
  const now = Date.now()
  await sql`delete from sessions where user_id = ${user}
    and ((device_id = ${device_id} and device_id <> '') or (device_type = 'phone' and ${device_type} = 'phone'))`
  await sql`insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
    values (${hashOf(token)}, ${user}, ${company}, ${device_type}, ${device_id}, ${device_name}, ${now}, ${now})`
  await rememberDevice(sql, user, device_id)
  await sql`update members set entered_at = ${now} where company = ${company} and user_id = ${user}`
  return { token, ...(await profileOf(sql, user, company)) }
}

function membershipsOf(sql: Sql, user: number) {
  return sql<Membership>`
    select m.company, c.name, c.short_name, m.role, m.entered_at
    from members m join companies c on c.id = m.company
    where m.user_id = ${user} and m.status = 1 order by c.created_at, c.id`
}

export async function memberOf(sql: Sql, company: number, user: number) {
  const [member] = await sql`
    select 1 as one from members m join users u on u.id = m.user_id and u.status = 1
    where m.company = ${company} and m.user_id = ${user} and m.status = 1`
  return member !== undefined
}
