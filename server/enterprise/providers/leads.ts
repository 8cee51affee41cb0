/** What providers do with leads. A provider sees its own and its staff's, staff only their own, and everybody the pools. */
import { PROTECT_DAYS } from '../../../api/enterprise/provider-rules'
import {
  Assignment,
  type Lead,
  LeadEdit,
  LeadFields,
  type LeadsApi,
  NewLead,
  NewVisit,
  type Visit,
} from '../../../api/enterprise/providers'
import { foldedName } from '../../../api/names'
import { ById } from '../../../api/schemas'
import { DAY, timeText } from '../../../api/times'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { checkedName } from '../../org/people'
import { edited } from '../../base/edits'
import { quotaOf } from './grades'
import {
  addLead,
  closeDeal,
  countEvent,
  detailsOf,
  IDLE,
  type LeadRow,
  leadsNamed,
  takeLead,
} from './lead-records'
import { bossOf, type Seller, sellerOf } from './sellers'

const right = 'everyone'
/** A pool is everybody's and only grows, so only the leads that entered it last are listed. */
const POOL_SHOWN = 500
const NOT_YOURS = '客户不存在，或已不在你的名下'

export const leads: Endpoints<LeadsApi> = {
  'GET /agent/leads': {
    right,
    async run(request, query) {
      const { sql } = request
      const seller = await sellerOf(request)
      const rows =
        query.scope === 'pool'
          ? await sql<LeadRow>`select * from provider_leads where provider = 0 and pool = ${query.pool ?? ''}
              order by flows_at desc limit ${POOL_SHOWN}`
          : await privateList(sql, seller, query.pool === 'staff')
      return { list: await shown(sql, seller, rows) }
    },
  },

  'GET /agent/lead/detail': {
    right,
    async run(request, query) {
      const { sql } = request
      const seller = await sellerOf(request)
      const row = await leadById(sql, Number(query.id))
      if (!row || (row.provider && !holds(seller, row))) return refuse(NOT_YOURS)
      // What another provider noted about the customer stays that provider's.
      const visits = await sql<VisitRow>`select staff_name, way, content, next_plan, at from provider_visits
        where lead_id = ${row.id} and provider = ${seller.provider} order by id desc`
      const [lead] = await shown(sql, seller, [row])
      return {
        lead: lead!,
        visits: visits.map((visit) => dated({ ...visit, lead_name: row.name })),
        me: { isBoss: !seller.staff },
      }
    },
  },

  'GET /agent/visits': {
    right,
    async run(request) {
      const { provider, staff } = await sellerOf(request)
      const visits = await request.sql<VisitRow>`
        select l.name as lead_name, v.staff_name, v.way, v.content, v.next_plan, v.at
        from provider_visits v join provider_leads l on l.id = v.lead_id
        where v.provider = ${provider} and v.staff >= ${staff} and v.staff <= ${staff || Number.MAX_SAFE_INTEGER}
        order by v.id desc limit 500`
      return visits.map(dated)
    },
  },

  'POST /agent/lead/add': {
    right,
    body: NewLead,
    async run(change, body) {
      const { sql } = change
      const seller = await sellerOf(change)
      const name = checkedName(body.name, '企业名称')
      const [namesake] = await leadsNamed(sql, name)
      if (namesake?.provider) refuseNamesake(seller, namesake)
      if (namesake) {
        // Entering a company that lies in a pool claims it, or this would get round the quota.
        await claim(sql, seller, namesake.id)
        const typed = Object.fromEntries(Object.entries(detailsOf(body)).filter(([, value]) => value))
        await sql`update provider_leads set data = ${JSON.stringify({ ...JSON.parse(namesake.data), ...typed })}
          where id = ${namesake.id}`
      } else await takeLead(sql, await addLead(sql, { ...body, name }), seller, 'new')
      return { protectDays: PROTECT_DAYS }
    },
  },

  'POST /agent/lead/update': {
    right,
    body: LeadEdit,
    async run(change, body) {
      const { sql } = change
      const seller = await sellerOf(change)
      const row = await ownLead(sql, seller, body.id)
      if (body.stage && row.stage !== 'deal') await closeDeal(sql, row.id, seller)
      if (!Object.keys({ ...body.was, ...body.now }).length) return
      const { name: typed, ...details } = edited(
        LeadFields,
        { ...JSON.parse(row.data), name: row.name },
        body,
      )
      const name = checkedName(typed, '企业名称')
      const [namesake] = foldedName(name) === foldedName(row.name) ? [] : await leadsNamed(sql, name)
      if (namesake) refuseNamesake(seller, namesake)
      const edit = {
        last_edit_by: seller.staff ? '员工' : '服务商',
        last_edit_name: seller.name,
        last_edit_at: timeText(),
      }
      await sql`update provider_leads set name = ${name}, name_key = ${foldedName(name)},
        data = ${JSON.stringify({ ...details, ...edit })} where id = ${row.id}`
    },
  },

  'POST /agent/lead/release': {
    right,
    body: ById,
    async run(change, body) {
      const { id, stage } = await ownLead(change.sql, await sellerOf(change), body.id)
      if (stage === 'deal') refuse('已成交的客户不可释放')
      await change.sql`update provider_leads set provider = 0, staff = 0, pool = 'city', stage = 'lead',
        protect_until = 0, flows_at = ${Date.now() + IDLE} where id = ${id}`
    },
  },

  'POST /agent/lead/claim': {
    right,
    body: ById,
    async run(change, body) {
      const { sql } = change
      const seller = await sellerOf(change)
      if ((await leadById(sql, body.id))?.provider !== 0) refuse('该客户已被领取')
      return claim(sql, seller, body.id)
    },
  },

  'POST /agent/lead/assign': {
    right,
    body: Assignment,
    async run(change, body) {
      const { sql } = change
      const seller = await bossOf(change)
      const { id, stage } = await ownLead(sql, seller, body.id)
      if (stage === 'deal') refuse('已成交的客户不可再分配')
      const [staff] = await sql`select id from provider_accounts
        where id = ${body.staffId} and provider = ${seller.provider} and boss = 0 and status = 1`
      if (body.staffId && !staff) refuse('员工不存在或已停用')
      await sql`update provider_leads set staff = ${body.staffId} where id = ${id}`
    },
  },

  'POST /agent/visit/add': {
    right,
    body: NewVisit,
    async run(change, body) {
      const { sql } = change
      const seller = await sellerOf(change)
      const { id, stage } = await ownLead(sql, seller, body.leadId)
      const content = body.content.trim() || refuse('请填写沟通内容')
      const now = Date.now()
      await sql`insert into provider_visits (id, lead_id, provider, staff, staff_name, way, content, next_plan, at)
        values (${newId()}, ${id}, ${seller.provider}, ${seller.staff}, ${seller.name}, ${body.way.trim()}, ${content},
          ${body.nextPlan.trim()}, ${now})`
      await sql`update provider_leads set last_visit = ${now}, flows_at = ${now + IDLE},
        stage = ${stage === 'claimed' ? 'visited' : stage} where id = ${id}`
      await countEvent(sql, seller, 'visit')
    },
  },
}

const holds = ({ provider, staff }: Seller, row: LeadRow) =>
  row.provider === provider && (!staff || row.staff === staff)

async function leadById(sql: Sql, id: number) {
  return (await sql<LeadRow>`select * from provider_leads where id = ${id}`)[0]
}

async function ownLead(sql: Sql, seller: Seller, id: number) {
  const row = await leadById(sql, id)
  return row && holds(seller, row) ? row : refuse(NOT_YOURS)
}

/** The provider's own list, or its staff's. A staff account finds only its own leads, and those on the second. */
async function privateList(sql: Sql, { provider, staff }: Seller, ofStaff: boolean) {
  if (staff && !ofStaff) return []
  const [first, last] = ofStaff ? [staff || 1, staff || Number.MAX_SAFE_INTEGER] : [0, 0]
  return sql<LeadRow>`select id, name, data, provider, staff, pool, stage, created_at, last_visit, protect_until, flows_at
    from provider_leads where provider = ${provider} and staff between ${first} and ${last} order by id desc`
}

async function claim(sql: Sql, seller: Seller, id: number) {
  const { quota, used, left } = await quotaOf(sql, seller)
  if (!left) refuse(`本月公海抢客额度已用完（${used}/${quota}）`)
  await takeLead(sql, id, seller, 'claim')
  return { protectDays: PROTECT_DAYS, quota, used: used + 1 }
}

/** A company is one lead. */
function refuseNamesake(seller: Seller, namesake: LeadRow) {
  if (!namesake.provider) refuse('该企业已在公海，请到公海领取')
  return refuse(
    namesake.provider === seller.provider
      ? '该企业已报备，无需重复录入'
      : '该企业已被其他服务商报备，仍在保护期内',
  )
}

async function shown(sql: Sql, seller: Seller, rows: LeadRow[]): Promise<Lead[]> {
  const accounts = await sql<{ id: number; boss: number; name: string }>`
    select id, boss, name from provider_accounts where provider = ${seller.provider}`
  const names = new Map(accounts.map(({ id, boss, name }) => [boss ? 0 : id, name]))
  const now = Date.now()
  return rows.map((row) => {
    const { id, name, data, provider, staff, pool, stage, created_at, last_visit, protect_until } = row
    return Object.assign(JSON.parse(data), {
      id,
      name,
      stage,
      owner_agent_id: provider,
      agent_name: provider ? names.get(0) : '',
      staff_name: staff ? names.get(staff) : '',
      pool_type: pool,
      protect_until: protect_until ? timeText(protect_until) : undefined,
      left_days: protect_until ? Math.ceil((protect_until - now) / DAY) : null,
      flow_days: daysToFlow(row, now),
      idle_days: Math.floor((now - (last_visit || created_at)) / DAY),
      last_visit: last_visit ? timeText(last_visit) : undefined,
      created_at: timeText(created_at),
    })
  })
}

/** Its protection may end sooner than the days without a visit. */
function daysToFlow({ stage, pool, protect_until, flows_at }: LeadRow, now: number) {
  if (stage === 'deal' || pool === 'area') return null
  return Math.max(0, Math.ceil((Math.min(flows_at, protect_until || Infinity) - now) / DAY))
}

type VisitRow = Omit<Visit, 'created_at'> & { at: number }
const dated = ({ at, ...visit }: VisitRow): Visit => ({ ...visit, created_at: timeText(at) })
