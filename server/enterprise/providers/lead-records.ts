/** How leads are stored, how they change hands, and how idle ones flow on. */
import { INACTIVE_DAYS, PROTECT_DAYS } from '../../../api/enterprise/provider-rules'
import type { Lead, NewLead, Pool } from '../../../api/enterprise/providers'
import { DAY, HOUR } from '../../../api/times'
import { type Sql, newId } from '../../base/database'
import type { Job } from '../../base/jobs'
import { madeIn } from '../../base/made-in'
import type { Seller } from './sellers'
import { foldedName } from '../../../api/names'

export const leadsTables = madeIn(
  2,
  // A lead lies with a provider, or (provider 0) in a pool. `customer` is its company once that has registered, and
  // `flows_at` is when it moves on unless somebody visits it. The events are what grades and quotas count.
  `create table provider_leads (
    id bigint primary key, name text not null, name_key text not null, data text not null,
    provider bigint not null default 0, staff bigint not null default 0, pool text not null default 'city',
    stage text not null default 'lead', customer bigint not null default 0, created_at bigint not null,
    last_visit bigint not null default 0, protect_until bigint not null default 0, flows_at bigint not null);
  create index provider_leads_by_name on provider_leads (name_key);
  create table provider_visits (
    id bigint primary key, lead_id bigint not null, provider bigint not null, staff bigint not null,
    staff_name text not null, way text not null, content text not null, next_plan text not null, at bigint not null);
  create index provider_visits_by_provider on provider_visits (provider, id);
  create index provider_visits_by_lead on provider_visits (lead_id);
  create table provider_events (provider bigint not null, staff bigint not null, kind text not null, at bigint not null);
  create index provider_events_by_provider on provider_events (provider, at)`,
  `create index provider_leads_by_place on provider_leads (provider, pool, flows_at)`,
)

export interface LeadRow {
  id: number
  name: string
  /** JSON of the fields that only describe it. */
  data: string
  provider: number
  staff: number
  pool: Pool | ''
  stage: Lead['stage']
  customer: number
  created_at: number
  last_visit: number
  protect_until: number
  flows_at: number
}

export const IDLE = INACTIVE_DAYS * DAY
type Holder = Pick<Seller, 'provider' | 'staff'>

/**
 * Staff list → provider's list → city pool → provincial pool → regional pool. Each step counts from when the one before
 * was due, so one round catches up on any pause. A lead whose protection has ended goes straight to the city pool.
 */
export const leadsFlow: Job = {
  every: HOUR,
  async run({ sql }, now) {
    await sql`update provider_leads set staff = 0, flows_at = flows_at + ${IDLE}
      where staff <> 0 and stage <> 'deal' and flows_at <= ${now}`
    await sql`update provider_leads set provider = 0, staff = 0, pool = 'city', stage = 'lead', protect_until = 0,
        flows_at = case when flows_at < protect_until then flows_at else protect_until end + ${IDLE}
      where provider <> 0 and stage <> 'deal' and (flows_at <= ${now} or protect_until <= ${now})`
    await sql`update provider_leads set pool = 'province', flows_at = flows_at + ${IDLE}
      where provider = 0 and pool = 'city' and flows_at <= ${now}`
    await sql`update provider_leads set pool = 'area' where provider = 0 and pool = 'province' and flows_at <= ${now}`
  },
}

export function leadsNamed(sql: Sql, name: string) {
  return sql<LeadRow>`select * from provider_leads where name_key = ${foldedName(name)} order by provider desc`
}

type Entered = NewLead & { industry?: string; scale?: string }

/** What the column `data` holds of a lead as it was entered. */
export function detailsOf(lead: Entered) {
  const { contact, phone, region, remark, industry = '', scale = '' } = lead
  const address = {
    pool_province: lead.province,
    pool_city: lead.city,
    pool_district: lead.district,
    pool_street: lead.street,
  }
  return { contact, phone, region, remark, industry, scale, ...address }
}

/** Stores a lead in the city pool, and answers its id. */
export async function addLead(sql: Sql, lead: Entered) {
  const [id, now] = [newId(), Date.now()]
  await sql`insert into provider_leads (id, name, name_key, data, created_at, flows_at)
    values (${id}, ${lead.name}, ${foldedName(lead.name)}, ${JSON.stringify(detailsOf(lead))}, ${now}, ${now + IDLE})`
  return id
}

/** Moves a lead into a private list. Its protection and its idle days begin anew. */
export async function takeLead(sql: Sql, id: number, holder: Holder, kind: 'new' | 'claim') {
  const now = Date.now()
  await sql`update provider_leads set provider = ${holder.provider}, staff = ${holder.staff}, pool = '',
    stage = 'claimed', created_at = ${now}, last_visit = 0, protect_until = ${now + PROTECT_DAYS * DAY},
    flows_at = ${now + IDLE} where id = ${id}`
  await countEvent(sql, holder, kind)
}

export async function closeDeal(sql: Sql, id: number, holder: Holder) {
  await sql`update provider_leads set stage = 'deal', protect_until = 0 where id = ${id}`
  await countEvent(sql, holder, 'deal')
}

export async function countEvent(
  sql: Sql,
  { provider, staff }: Holder,
  kind: 'new' | 'claim' | 'visit' | 'deal',
) {
  await sql`insert into provider_events (provider, staff, kind, at) values (${provider}, ${staff}, ${kind}, ${Date.now()})`
}
