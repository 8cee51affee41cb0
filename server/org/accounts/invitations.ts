/** How people join a company: with a code and a manager's approval, or invited by name and phone. */
import { randomInt } from 'node:crypto'
import { INVITING } from '../../../api/org/hr-rights'
import {
  type Applicant,
  Application,
  ByPhone,
  Decision,
  DirectInvite,
  type InvitationsApi,
  NewCode,
  type SentInvite,
} from '../../../api/org/people'
import { DAY, timeText } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import { type Caller, hashOf, newToken } from '../../base/caller'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { pruning } from '../../base/jobs'
import { checkPassword, TOO_MANY_GUESSES } from '../../base/guesses'
import { hashPassword } from '../../base/passwords'
import { madeIn } from '../../base/made-in'
import { settleNoticesOf } from '../../messaging/notices'
import { refuseReturner } from '../employees'
import { logOrg } from '../log'
import { checkedName } from '../people'
import { linkRecords } from '../record-links'
import { checkInvited, guarded } from './standing'

/**
 * An application holds the password of a new account, or the `user_id` of an applicant who already has one. Whoever is invited
 * by name and phone stands in `invites`, one of the session's tables.
 */
export const invitationsTables = madeIn(
  2,
  // `account` and `role` are what an applicant from the sign-in card asks for.
  `create table invite_codes (
    code text primary key, company bigint not null, dept text not null, expires_at bigint not null);
  create table applications (
    company bigint not null, id bigint not null, user_id bigint, name text not null, phone text not null,
    password text not null, dept text not null, created_at bigint not null,
    account text, role text not null default 'staff', primary key (company, id), unique (company, phone))`,
)

export const expiredInviteCodes = pruning(
  (sql, now) => sql`delete from invite_codes where expires_at < ${now}`,
)

/** How long an invitation stands. */
const INVITED_FOR = 30 * DAY
export const expiredInvites = pruning(
  (sql, now) => sql`delete from invites where created_at < ${now - INVITED_FOR}`,
)

const right = INVITING

export const invitations: Endpoints<InvitationsApi> = {
  'POST /company/invite/create': {
    right,
    body: NewCode,
    // Each code is for other people.
    again: false,
    async run({ sql, session }, body) {
      const code = newCode()
      const now = Date.now()
      await sql`insert into invite_codes (code, company, dept, expires_at)
        values (${hashOf(code)}, ${session.company}, ${body.deptName}, ${now + body.expireDays * DAY})`
      await logOrg(sql, session, '员工', '生成邀请码', body.deptName, `有效期 ${body.expireDays} 天`)
      return { code }
    },
  },

  'POST /company/invite/direct': {
    right,
    body: DirectInvite,
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      if (await isMember(sql, company, body.phone)) refuse('该手机号已是本企业成员')
      await refuseReturner(change, { name: body.name, ph: body.phone })
      await checkInvited(change, body)
      // A second invitation takes the first one's place.
      await sql`delete from invites where company = ${company} and phone = ${body.phone}`
      const name = checkedName(body.name)
      await sql`insert into invites (id, company, inviter, phone, name, dept, pos, role, created_at)
        values (${newToken()}, ${company}, ${session.user}, ${body.phone}, ${name}, ${body.deptName}, ${body.pos},
          ${body.role}, ${Date.now()})`
      await logOrg(sql, session, '员工', '邀请', name, `${body.deptName} ${body.pos}`.trim())
    },
  },

  'GET /company/invite/sent': {
    right,
    async run({ sql, session }) {
      const rows = await sql<Omit<SentInvite, 'created_at'> & { created_at: number }>`
        select i.name, i.phone, i.dept, i.pos, i.role, coalesce(m.name, '') as "by", i.created_at
        from invites i left join members m on m.company = i.company and m.user_id = i.inviter
        where i.company = ${session.company} order by i.created_at desc`
      return rows.map((row) => ({ ...row, created_at: timeText(row.created_at) }))
    },
  },

  'POST /company/invite/withdraw': {
    right,
    body: ByPhone,
    async run({ sql, session }, body) {
      const [invite] = await sql<{ name: string }>`
        delete from invites where company = ${session.company} and phone = ${body.phone} returning name`
      if (!invite) return refuse('该邀请已被接受或撤回')
      await logOrg(sql, session, '员工', '撤回邀请', invite.name)
    },
  },

  'GET /company/invite/pending': {
    right,
    async run({ sql, session }) {
      const rows = await sql<Omit<Applicant, 'created_at'> & { created_at: number }>`
        select id, name, phone, dept as dept_name, '' as pos, role, created_at
        from applications where company = ${session.company} order by id`
      return rows.map((row) => ({ ...row, created_at: timeText(row.created_at) }))
    },
  },

  'POST /company/invite/approve': {
    right,
    body: Decision,
    async run({ sql, session }, body) {
      if (body.action === 'reject') await turnDown(sql, session, body.id)
      else await admit(sql, session, body)
    },
  },

  'GET /company/invite/info': {
    right: 'everyone',
    async run({ sql }, query) {
      const { name, dept } = await companyOfCode(sql, query.code ?? '')
      return { companyName: name, deptName: dept }
    },
  },

  'POST /company/invite/join': {
    right: 'everyone',
    body: Application,
    async steps(request, body) {
      const { sql, change } = request
      const { company, dept } = await companyOfCode(sql, body.code)
      const name = checkedName(body.name)
      // A whole factory may join from one address. Only whoever has the code can fill the list of applicants.
      await countAttempt(change, `join ${company}`, { most: 2000, minutes: 60 })
      const [account] = await sql<{ id: number; password: string }>`
        select id, password from users where phone = ${body.phone}`
      if (account)
        await checkPassword(request, {
          kind: 'login',
          login: body.phone,
          password: body.password,
          account,
          refusal: '该手机号已有账号，请填写该账号的登录密码',
          advice: TOO_MANY_GUESSES,
        })
      const password = account ? '' : await hashPassword(body.password)
      return change(async ({ sql }) => {
        if (await isMember(sql, company, body.phone)) refuse('该手机号已是本企业成员')
        const [kept] = await sql`
          insert into applications (company, id, user_id, name, phone, password, dept, created_at)
          values (${company}, ${newId()}, ${account?.id ?? null}, ${name}, ${body.phone}, ${password},
            ${dept}, ${Date.now()})
          on conflict (company, phone) do nothing returning id`
        if (!kept) refuse('该手机号已提交过申请，请等待管理员审核')
        return { account: body.phone }
      })
    },
  },
}

type Newcomer = Omit<Extract<Decision, { action: 'approve' }>, 'action'>

/** Makes an applicant a member, with the approver's corrections. Answers the user's id. */
export async function admit(
  sql: Sql,
  session: Caller,
  { id, phone, role, deptName, pos, ...edit }: Newcomer,
) {
  const { company } = session
  const application = await takeApplication(sql, company, id)
  if (await isMember(sql, company, phone, application.user_id ?? 0)) refuse('该手机号已是本企业成员')
  const user = application.user_id ?? (await newAccount(sql, application, phone))
  if (application.user_id && phone !== application.phone) refuse('申请人已有账号，手机号只能由本人更换')
  const name = checkedName(edit.name)
  await refuseReturner({ sql, session }, { name, ph: phone })
  // The applicant confirms a corrected number with the password: it may be the approver's own.
  const corrected = phone === application.phone ? null : phone
  await guarded({ sql, session }, async () => {
    await sql`insert into members (company, user_id, name, role, dept, pos, new_phone)
      values (${company}, ${user}, ${name}, ${role}, ${deptName}, ${pos}, ${corrected})`
    await linkRecords(sql, company)
  })
  await sql`delete from invites where company = ${company} and phone = ${phone}`
  await logOrg(sql, session, '员工', '通过加入', name, `${deptName} ${pos}`.trim())
  return user
}

export async function turnDown(sql: Sql, session: Caller, id: number) {
  const { name } = await takeApplication(sql, session.company, id)
  await logOrg(sql, session, '员工', '拒绝加入', name)
}

interface StoredApplication {
  user_id: number | null
  account: string | null
  name: string
  phone: string
  password: string
}

async function takeApplication(sql: Sql, company: number, id: number) {
  const [application] = await sql<StoredApplication>`
    delete from applications where company = ${company} and id = ${id}
    returning user_id, account, name, phone, password`
  await settleNoticesOf({ sql, session: { company } }, '账号', id)
  return application ?? refuse('该申请已被处理')
}

/** Sixty bits in letters that can be read out and typed. */
function newCode() {
  const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
  return `LYJOIN-${Array.from({ length: 12 }, () => letters[randomInt(letters.length)]).join('')}`
}

async function companyOfCode(sql: Sql, code: string) {
  const [found] = await sql<{ company: number; name: string; dept: string }>`
    select i.company, c.name, i.dept from invite_codes i join companies c on c.id = i.company
    where i.code = ${hashOf(code.trim().toUpperCase())} and i.expires_at >= ${Date.now()}`
  return found ?? refuse('邀请码无效或已过期，请联系管理员重新生成')
}

async function isMember(sql: Sql, company: number, phone: string, user = 0) {
  const [member] = await sql`
    select m.user_id from members m join users u on u.id = m.user_id
    where m.company = ${company} and (u.phone = ${phone} or u.id = ${user})`
  return member !== undefined
}

/** The phone may have got an account since the application, whose password the applicant hasn't proven. */
async function newAccount(sql: Sql, application: StoredApplication, phone: string) {
  const { password } = application
  // A login that only repeats the number isn't kept.
  const account = application.account === application.phone ? null : application.account
  const [taken] = await sql`select id from users where phone = ${phone}`
  if (taken) refuse('该手机号已有账号，请拒绝本次申请，并请对方用该账号的密码重新申请')
  const [sameLogin] = await sql`select id from users where account = ${account}`
  if (sameLogin) refuse(`账号「${account}」已被他人使用，请拒绝本次申请，并请对方换一个账号重新申请`)
  const id = newId()
  await sql`insert into users (id, account, phone, password, created_at)
    values (${id}, ${account}, ${phone === application.phone ? phone : null}, ${password}, ${Date.now()})`
  return id
}
