/** Becoming a service provider, entering the centre, and a provider's own record. */
import { DEPOSIT } from '../../../api/enterprise/provider-rules'
import {
  Application,
  type ProviderAccountsApi,
  ProviderDetails,
  ProviderLogin,
  type Team,
} from '../../../api/enterprise/providers'
import { Editing } from '../../../api/schemas'
import { isBelow } from '../../../api/org/departments'
import { countAttempt } from '../../base/attempts'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { departmentOfDuty } from '../../org/department-ids'
import { departmentsOf } from '../../org/departments'
import { checkedName } from '../../org/people'
import { declared, edited } from '../../base/edits'
import { proveCode, spendCode } from '../../base/sms-codes'
import { checkPassword, rememberDevice, TOO_MANY_GUESSES } from '../../base/guesses'
import { hasOperator, tellOperator } from '../operator'
import { assessmentOf, quotaOf } from './grades'
import { bossOf, lendToken, providerOf, sellerOf, signInSeller } from './sellers'

const right = 'everyone'
const WITH_A_PHOTO = 2_000_000
/** A provider's team is the department of this name, with those below it. */
const TEAM_NAME = '服务商部'

export const providerAccounts: Endpoints<ProviderAccountsApi> = {
  'GET /agent/whoami': {
    right: 'member',
    async run({ sql, session }) {
      const provider = await providerOf(sql, session)
      if (!provider) return { agent: false }
      const { id, stage } = provider
      if (stage === 'open') return { agent: true, token: lendToken(session) }
      if (stage !== 'contract') return { agent: false, pending: true, stage }
      return { agent: false, pending: 'sign', stage, depositAmount: DEPOSIT, contractNo: `FW${id}` }
    },
  },

  'GET /agent/team': {
    right: 'member',
    async run({ sql, session }) {
      const isAgent = (await providerOf(sql, session))?.stage === 'open'
      const depts = isAgent ? await departmentsOf(sql, session.company) : []
      const teamId = isAgent ? await departmentOfDuty({ sql, session }, TEAM_NAME) : 0
      const team = depts.find(({ id }) => id === teamId)
      if (!team) return { isAgent, deptName: TEAM_NAME }
      const all = await sql<NonNullable<Team['members']>[number] & { deptId: number }>`
        select m.name, m.dept as "deptName", m.dept_id as "deptId", coalesce(u.account, u.phone, '') as account, m.role
        from members m join users u on u.id = m.user_id
        where m.company = ${session.company} and m.status = 1 order by m.user_id`
      const members = all.filter(({ deptId }) => deptId === team.id || isBelow(depts, deptId, team.id))
      return { isAgent, deptId: team.id, deptName: team.name, members }
    },
  },

  'GET /agent/program': { right, run: async ({ sql }) => ({ runs: await hasOperator(sql) }) },

  'POST /agent/apply': {
    right,
    body: Application,
    limit: WITH_A_PHOTO,
    async steps({ sql, change, address }, body) {
      if (!(await hasOperator(sql))) refuse('平台未开通服务商申请')
      await countAttempt(change, `provider application ${address}`, { most: 10, minutes: 60 })
      const { license_img, ...details } = declared(Application, body)
      const name = checkedName(details.name, '公司名称')
      if (!details.license_no.trim()) refuse('请填写营业执照号（统一社会信用代码）')
      if (!license_img) refuse('请上传营业执照照片')
      checkedName(details.owner_name, '负责人姓名')
      return change(async ({ sql }) => {
        const id = newId()
        const [added] = await sql`insert into providers (id, name, phone, level, data, license_img, asked_at)
          values (${id}, ${name}, ${details.phone}, ${details.level}, ${JSON.stringify(details)}, ${license_img}, ${Date.now()})
          on conflict (phone) do nothing returning id`
        if (!added) refuse('该手机号已提交过申请，请勿重复提交')
        await tellOperator({ sql }, { kind: 'provider', id, name })
      })
    },
  },

  'POST /agent/login': {
    right,
    body: ProviderLogin,
    async steps(request, body) {
      const { change } = request
      const holder = 'password' in body ? await passwordHolder(request, body) : undefined
      const proof = 'password' in body ? undefined : await proveCode(request, body.phone, body.code)
      return change(async ({ sql }) => {
        if (proof) await spendCode(sql, proof)
        const { id, status } = await (holder ? unchanged(sql, holder) : accountOfPhone(sql, proof!.phone))
        if (status !== 1) refuse('账号已停用，请联系所属服务商')
        await rememberDevice(sql, id, body.device_id)
        return { token: await signInSeller(sql, id) }
      })
    },
  },

  'GET /agent/my': {
    right,
    async run(request) {
      const { name, level, code } = await sellerOf(request)
      // The operator opens the centre only once the deposit is paid. Nothing bills companies, so nothing is earned.
      const agent = { name, level, code, deposit_status: 1, deposit_amount: DEPOSIT }
      return { agent, summary: { pend: 0, paid: 0 }, commissions: [] }
    },
  },

  'GET /agent/kpi': {
    right,
    run: async (request) => ({ current: await assessmentOf(request.sql, await sellerOf(request)) }),
  },

  'GET /agent/quota': { right, run: async (request) => quotaOf(request.sql, await sellerOf(request)) },

  'GET /agent/profile': {
    right,
    async run(request) {
      const { provider, staff, name, level, code } = await sellerOf(request)
      const details = declared(ProviderDetails, await applicationOf(request.sql, provider))
      return { profile: { ...details, name, level, code, status: 1 }, isBoss: !staff }
    },
  },

  'POST /agent/profile/save': {
    right,
    body: Editing({}, ProviderDetails),
    limit: WITH_A_PHOTO,
    async run(change, body) {
      const { sql } = change
      const { provider } = await bossOf(change)
      const { license_img, ...details } = edited(ProviderDetails, await applicationOf(sql, provider), body)
      await sql`update providers set data = ${JSON.stringify(details)}, license_img = ${license_img} where id = ${provider}`
    },
  },
}

interface Account {
  id: number
  status: number
}

interface Holder extends Account {
  password: string
}

async function passwordHolder(
  request: Parameters<typeof checkPassword>[0],
  login: Extract<ProviderLogin, { password: string }>,
): Promise<Holder> {
  const account = login.account.toUpperCase()
  const [holder] = await request.sql<Holder>`
    select id, password, status from provider_accounts where account = ${account}`
  return checkPassword(request, {
    kind: 'provider login',
    login: account,
    password: login.password,
    device: login.device_id,
    account: holder,
    advice: TOO_MANY_GUESSES,
  })
}

/** Comparing a password takes a while, in which it may have been replaced, or the account disabled. */
async function unchanged(sql: Sql, { id, password }: Holder) {
  const [account] = await sql<Account>`
    select id, status from provider_accounts where id = ${id} and password = ${password}`
  return account ?? refuse('账号或密码错误')
}

/** A provider is known by the phone of its application, its staff by the one that is their account. */
async function accountOfPhone(sql: Sql, phone: string) {
  const [account] = await sql<Account>`
    select a.id, a.status from provider_accounts a join providers p on p.id = a.provider
    where (a.boss = 1 and p.phone = ${phone}) or (a.boss = 0 and a.account = ${phone}) order by a.boss desc limit 1`
  return account ?? refuse('该手机号没有服务商账号')
}

async function applicationOf(sql: Sql, provider: number): Promise<Application> {
  const [row] = await sql<{ data: string; license_img: string }>`
    select data, license_img from providers where id = ${provider}`
  return { ...JSON.parse(row!.data), license_img: row!.license_img }
}
