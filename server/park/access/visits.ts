/** A visit's record, and the people who hear of it: its host and the gate. */
import { randomInt } from 'node:crypto'
import type { NoticeKind } from '../../../api/messaging/notice-kinds'
import { WHEREABOUTS } from '../../../api/park/access/labels'
import type { Visit, Visitor, VisitorFields } from '../../../api/park/access/visitors'
import { dayText, HOUR, instantOf, timeText } from '../../../api/times'
import { type Sql, newId } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { madeIn } from '../../base/made-in'
import { notify, notifyAdmins } from '../../messaging/notices'
import { memberById, memberByName } from '../../org/people'

/**
 * `told_at` is when the host was told by the notice `notice_id`, and `due_at` from when the visitor waits at the gate.
 * `escalated` counts the further ways on which the host was tried. `receipt` is the hash of the secret in the address
 * at which a visitor who registered alone follows the visit.
 */
export const visitsTables = madeIn(
  2,
  `create table visitors (
    company bigint not null, id bigint not null, name text not null, phone text not null, org text not null,
    reason text not null, host text not null, host_id bigint not null, plate_no text not null, idcard text not null,
    qr text not null, visit_at text not null, status text not null default '预约', in_time text not null default '',
    out_time text not null default '', approve_status bigint not null default 0, approve_by text not null default '',
    approve_at text not null default '', approve_note text not null default '', registered_by bigint not null,
    receipt text unique, notice_id bigint not null default 0, told_at bigint not null default 0,
    due_at bigint not null default 0, escalated bigint not null default 0, gate_reminded bigint not null default 0,
    demo bigint not null default 0, primary key (company, id), unique (company, qr));
  create index visitors_by_host on visitors (company, host_id, id);
  create index visitors_by_status on visitors (company, status);
  create index visitors_waiting on visitors (due_at) where approve_status = 0`,
  `create index visitors_of_host on visitors (company, host_id, id) where approve_status = 0`,
)

export interface StoredVisit extends Visitor, Visit {
  company: number
  /** The member who registered the visit at the gate; 0 when the visitor did it alone. */
  registered_by: number
}

interface NewVisit extends Required<VisitorFields> {
  visit_at?: string
  registered_by?: number
  receipt?: string
  demo?: boolean
}

/** Adds a visit that waits for its host, with a pass code of its own. */
export async function addVisit(sql: Sql, company: number, visit: NewVisit): Promise<StoredVisit> {
  const { name, phone, org, reason, host, host_id, plate_no, idcard } = visit
  const { visit_at = timeText().slice(0, 16), registered_by = 0, receipt = null, demo = false } = visit
  const [added] = await sql<StoredVisit>`
    insert into visitors (company, id, name, phone, org, reason, host, host_id, plate_no, idcard, qr, visit_at,
      registered_by, receipt, demo)
    values (${company}, ${newId()}, ${name}, ${phone}, ${org}, ${reason}, ${host}, ${host_id}, ${plate_no}, ${idcard},
      ${newPassCode()}, ${visit_at}, ${registered_by}, ${receipt}, ${demo})
    on conflict (company, qr) do nothing returning *`
  return added ?? addVisit(sql, company, visit)
}

/** A pass ends with the day of the visit. Whoever comes late at night has some hours more. */
export const firstDayToCome = () => dayText(0, Date.now() - 4 * HOUR)
export const isPast = ({ visit_at }: Pick<Visit, 'visit_at'>) => visit_at.slice(0, 10) < firstDayToCome()

/** A visit with the name that its host has today, if the host is still a member. */
export type Hosted = StoredVisit & { host_today: string | null }

/** The host is called as they are today; a visit that is over keeps the name of its day. */
export function withHostToday<Visited extends Hosted>({ host_today, ...visit }: Visited) {
  return { ...visit, host: (!WHEREABOUTS[visit.status].over && host_today) || visit.host }
}

export async function visitOf(sql: Sql, company: number, id: number): Promise<StoredVisit> {
  const [visit] = await sql<Hosted>`
    select v.*, m.name as host_today from visitors v
    left join members m on m.company = v.company and m.user_id = v.host_id
    where v.company = ${company} and v.id = ${id}`
  return visit ? withHostToday(visit) : refuse('访客记录不存在')
}

/** Without I, L, O, 0 and 1, which a guard would mix up. */
const CODE_SIGNS = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789'

function newPassCode() {
  return Array.from({ length: 8 }, () => CODE_SIGNS[randomInt(CODE_SIGNS.length)]).join('')
}

/** The member who is meant. Only a member can confirm a visit. */
export async function hostOf(
  sql: Sql,
  company: number,
  { host = '', host_id }: { host?: string; host_id?: number },
) {
  if (!host_id && !host.trim()) refuse('请选择被访人')
  const reading = { sql, session: { company } }
  const member = host_id ? await memberById(reading, host_id) : await memberByName(reading, host)
  if (!member) refuse('被访人须是本企业的成员，请从名单中选择')
  return { host: member.name, host_id: member.id }
}

/** Asks the host to decide. The escalation counts from here. */
export async function tellHost(sql: Sql, visit: StoredVisit) {
  const { company, id, host_id } = visit
  const text = `${visitText(visit)}\n请在「消息 → 待我确认接待」中确认`
  await notify({ sql, session: { company } }, host_id, '🚪 有访客等待你确认接待', text, '接待', id)
  const now = Date.now()
  await sql`update visitors set told_at = ${now}, due_at = ${Math.max(now, instantOf(visit.visit_at))},
    escalated = 0, gate_reminded = 0,
    notice_id = (select coalesce(max(id), 0) from notices where company = ${company} and user_id = ${host_id})
    where company = ${company} and id = ${id}`
}

/**
 * The gate is whoever registered the visit, and the members whose role the company has given the park to run, such
 * as its guards. Where there is nobody of either kind, the administrators stand in.
 */
export async function tellGate(
  sql: Sql,
  { company, registered_by, id }: Pick<StoredVisit, 'company' | 'registered_by'> & { id?: number },
  title: string,
  text: string,
  kind: NoticeKind = 'visitor',
) {
  const gate = await sql<{ id: number }>`
    select m.user_id as id from members m left join roles r on r.company = m.company and r.id = m.role_id
    where m.company = ${company} and m.status = 1 and (m.user_id = ${registered_by} or r.perms like '%"park.edit"%')`
  const change = { sql, session: { company } }
  if (!gate.length) return notifyAdmins(change, title, text, kind, id)
  return notify(
    change,
    gate.map(({ id }) => id),
    title,
    text,
    kind,
    id,
  )
}

/** 王强（晨光纸业），事由：送样，来访时间：2026-12-26 15:00 */
export function visitText({ name, org, reason, visit_at }: Visit) {
  return `${name}${org && `（${org}）`}${reason && `，事由：${reason}`}，来访时间：${visit_at}`
}
