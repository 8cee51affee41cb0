/** A provider's sales staff. Their accounts open the centre only, and are no members of any company. */
import { NewStaff, type ProviderStaffApi, type Staff, StaffEdit } from '../../../api/enterprise/providers'
import { ById } from '../../../api/schemas'
import type { Sql } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { hashPassword, madeUpPassword } from '../../base/passwords'
import { checkedName } from '../../org/people'
import { addAccount, bossOf, setPassword, signOutSeller, unusedCode } from './sellers'

/**
 * The endpoints themselves let everyone through; `bossOf`, called first in each handler, is what
 * keeps staff accounts out.
 */
const right = 'everyone'
const MOST_STAFF = 200

export const providerStaff: Endpoints<ProviderStaffApi> = {
  'GET /agent/staff/list': {
    right,
    async run(request) {
      const { provider } = await bossOf(request)
      // The left join keeps staff without leads, and `count(l.id)` skips their null row, so they
      // show 0.
      return request.sql<Staff>`
        select a.id, a.name, a.status, a.account, a.account as phone, a.code, count(l.id) as lead_cnt,
          count(case when l.stage = 'deal' then 1 end) as deal_cnt, 0 as deal_amt
        from provider_accounts a left join provider_leads l on l.provider = a.provider and l.staff = a.id
        where a.provider = ${provider} and a.boss = 0 group by a.id order by a.id`
    },
  },

  'POST /agent/staff/add': {
    right,
    body: NewStaff,
    async steps(request, body) {
      const { provider, level } = await bossOf(request)
      // `bossOf` has already refused staff accounts, so this `level` is the one stored for the
      // provider itself.
      if (level === 'staff') refuse('业务顾问不能添加员工')
      const { phone: account, region } = body
      const name = checkedName(body.name, '员工姓名')
      const password = body.password || madeUpPassword()
      const hash = await checkedHash(password)
      return request.change(async ({ sql }) => {
        const [holder] = await sql`select id from provider_accounts where account = ${account}`
        if (holder) refuse('该手机号已有服务商账号')
        // Accounts with status 0 count too: with 199 rows one more is added, with 200 none.
        const staff = await sql`select id from provider_accounts where provider = ${provider} and boss = 0`
        if (staff.length >= MOST_STAFF) refuse(`最多添加 ${MOST_STAFF} 名员工`)
        const code = await unusedCode(sql)
        await addAccount(sql, { provider, boss: false, name, account, code, hash, region })
        // The table keeps only the hash, so this answer is where a made-up password can be read.
        return { account, password, code }
      })
    },
  },

  'POST /agent/staff/update': {
    right,
    body: StaffEdit,
    // An undefined field stays as it is, while an empty password counts as given and fails the
    // length check.
    async steps(request, { id, password, status }) {
      const { provider } = await bossOf(request)
      const hash = password === undefined ? undefined : await checkedHash(password)
      return request.change(async ({ sql }) => {
        // This has to come first, because the updates below go by id alone and would reach any
        // provider's account.
        await checkOwnStaff(sql, provider, id)
        if (hash) await setPassword(sql, id, hash)
        if (status !== undefined) await sql`update provider_accounts set status = ${status} where id = ${id}`
        // Deleting the sessions means that an old token stays dead even if the account is enabled
        // again.
        if (status === 0) await signOutSeller(sql, id)
      })
    },
  },

  'POST /agent/staff/del': {
    right,
    body: ById,
    async run(change, body) {
      const { sql } = change
      const { provider } = await bossOf(change)
      await checkOwnStaff(sql, provider, body.id)
      await sql`delete from provider_accounts where id = ${body.id}`
      await signOutSeller(sql, body.id)
      // Staff 0 stands for the provider itself, so the leads stay with it instead of pointing to a
      // deleted account.
      await sql`update provider_leads set staff = 0 where provider = ${provider} and staff = ${body.id}`
    },
  },
}

function checkedHash(password: string) {
  return password.length < 6 ? refuse('密码至少6位') : hashPassword(password)
}

/**
 * `boss = 0` keeps the provider's own account out of reach, and another provider's staff get the
 * same answer as an unknown id.
 */
async function checkOwnStaff(sql: Sql, provider: number, id: number) {
  const [account] =
    await sql`select id from provider_accounts where id = ${id} and provider = ${provider} and boss = 0`
  if (!account) refuse('员工不存在')
}
