/** What is stored of meetings and their attendees, who may read or change one, and how its people are told of it. */
import { minuteText } from '../../../api/meetings/rules'
import { SESSION } from '../../../api/meetings/states'
import type { Session } from '../../../api/meetings/sessions'
import { RUNS_COMPANY } from '../../../api/rights'
import { mayUse } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { notify } from '../../messaging/notices'

export const sessionsTables = madeIn(
  2,
  // Whoever came to a meeting stands on its sheet by `name` also after their account has gone.
  `create table meet_sessions (
    company bigint not null, id bigint not null, host_id bigint not null, host_name text not null,
    status bigint not null, start_at text not null, over_at text not null, booking_id bigint not null,
    data text not null, checkin_token text not null unique, checkin_on bigint not null default 0,
    door_id bigint not null default 0, primary key (company, id));
  create index meet_sessions_by_end on meet_sessions (company, over_at);
  create index meet_sessions_by_start on meet_sessions (company, start_at);
  create table meet_attendees (
    company bigint not null, session_id bigint not null, user_id bigint not null, place bigint not null,
    reply text not null default 'none', delegate_name text not null default '', scanned_at bigint not null default 0,
    name text not null default '', primary key (company, session_id, user_id));
  create table meet_invites (
    company bigint not null, id bigint not null, session_id bigint not null, from_id bigint not null,
    to_id bigint not null, primary key (company, id), unique (company, session_id, to_id))`,
)

export interface SessionRow extends Pick<
  Session,
  'id' | 'host_id' | 'host_name' | 'status' | 'start_at' | 'booking_id'
> {
  company: number
  /** The end, or the start of a meeting without one. */
  over_at: string
  data: string
  checkin_token: string
  checkin_on: number
  door_id: number
}

/** What the `data` column holds. */
export type Details = Omit<Session, keyof SessionRow | 'attendees'>
export const detailsOf = ({ data }: Pick<SessionRow, 'data'>): Details => JSON.parse(data)

export async function findSession({ sql, session }: Acting, id: number) {
  const [row] =
    await sql<SessionRow>`select * from meet_sessions where company = ${session.company} and id = ${id}`
  return row ?? refuse('会议不存在或已删除')
}

/** A meeting that the caller holds, attends or is invited to; administrators see all. To others, it isn't there. */
export async function mustFindSession(reading: Acting, id: number) {
  const { sql, session } = reading
  const row = await findSession(reading, id)
  if (row.host_id === session.user || mayUse(session, RUNS_COMPANY)) return row
  const [takesPart] = await sql`
    select 1 as one from meet_attendees
      where company = ${session.company} and session_id = ${id} and user_id = ${session.user}
    union all select 1 from meet_invites
      where company = ${session.company} and session_id = ${id} and to_id = ${session.user}`
  return takesPart ? row : refuse('会议不存在或已删除')
}

export async function mustHost(reading: Acting, id: number) {
  const row = await mustFindSession(reading, id)
  return row.host_id === reading.session.user ? row : refuse('只有会议发起人可以操作')
}

export async function mustManage(reading: Acting, id: number) {
  const row = await mustFindSession(reading, id)
  const may =
    row.host_id === reading.session.user ||
    mayUse(reading.session, { role: 'manager', module: 'office', edit: true })
  return may ? row : refuse('只有会议发起人或主管可以操作')
}

interface Attendee {
  id: number
  name: string
  reply: 'ok' | 'delegate' | 'none'
  delegate_name: string
  /** 0 until the attendee has checked in by the QR code. */
  scanned_at: number
}

/** In the order in which they were added, without those who have left the company. */
export function attendeesOf(sql: Acting['sql'], { company, id, over_at }: SessionRow) {
  const isOver = over_at < minuteText() ? 1 : 0
  return sql<Attendee>`select a.user_id as id, coalesce(m.name, a.name) as name, a.reply, a.delegate_name, a.scanned_at
    from meet_attendees a left join members m on m.company = a.company and m.user_id = a.user_id
    where a.company = ${company} and a.session_id = ${id}
      and (m.status = 1 or (${isOver} = 1 and coalesce(m.name, a.name) <> '')) order by a.place`
}

export const idsOfAttendees = async ({ sql }: Acting, row: SessionRow) =>
  (await attendeesOf(sql, row)).map(({ id }) => id)

/** An invitation that waited for this person is settled by it. */
export async function addAttendee({ sql }: Acting, { company, id }: SessionRow, user: number) {
  await sql`insert into meet_attendees (company, session_id, user_id, place, name)
    values (${company}, ${id}, ${user}, ${newId()},
      coalesce((select name from members where company = ${company} and user_id = ${user}), '')) on conflict (company, session_id, user_id) do nothing`
  await sql`delete from meet_invites where company = ${company} and session_id = ${id} and to_id = ${user}`
}

export const everybodyAt = async (reading: Acting, row: SessionRow) => [
  row.host_id,
  ...(await idsOfAttendees(reading, row)),
]

/**
 * Tells some people, or the host and all attendees, but never the caller. Nobody is told of a meeting that is over or was called
 * off: who sets a new time for that still has to restore it.
 */
export async function tellAttendees(change: Acting, row: SessionRow, news: string, ids?: number[]) {
  if (row.status !== SESSION.open || row.over_at < minuteText()) return
  const others = (ids ?? (await everybodyAt(change, row))).filter((id) => id !== change.session.user)
  await notify(change, others, news, `${detailsOf(row).title} · ${whenAndWhere(row)}`, '会议', row.id)
}

export function whenAndWhere(row: Pick<SessionRow, 'start_at' | 'data'>) {
  const { mform, location } = detailsOf(row)
  return `${row.start_at} · ${mform === 'online' ? '线上会议' : location || '地点待定'}`
}
