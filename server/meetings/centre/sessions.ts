/** How meetings are planned, moved and called off, with their attendees, agendas, seat plans and materials. */
import { Type } from '@sinclair/typebox'
import { type Edit, isEdit } from '../../../api/edits'
import { HISTORY } from '../../../api/meetings/limits'
import { agendaByIds, minuteText, seatsOfParticipants, usableSeats } from '../../../api/meetings/rules'
import { BOOKING, SESSION } from '../../../api/meetings/states'
import {
  type AgendaItem,
  type Person,
  type Session,
  SessionFields,
  type SessionsApi,
  StatusChange,
} from '../../../api/meetings/sessions'
import { RUNS_COMPANY } from '../../../api/rights'
import { ById, Id, Saving } from '../../../api/schemas'
import { instantOf } from '../../../api/times'
import type { Reminder } from '../../../api/workbench/workbench'
import { mayUse, newToken } from '../../base/caller'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting } from '../../base/lists'
import type { Teller } from '../../base/subsystem'
import { settleNoticesOf } from '../../messaging/notices'
import { dependOnPeople } from '../../org/duties'
import { ended } from '../../org/endings'
import { activeMembers } from '../../org/people'
import { comingBookings, heldBooking } from './booking-records'
import { lengthenRoom, moveRoom } from './bookings'
import { withNames, peopleOf } from './people'
import { findRoom } from './rooms'
import {
  addAttendee,
  type Details,
  detailsOf,
  everybodyAt,
  findSession,
  idsOfAttendees,
  mustFindSession,
  mustManage,
  type SessionRow,
  tellAttendees,
  whenAndWhere,
} from './session-records'

export const sessions: Endpoints<SessionsApi> = {
  'GET /meet/sessions': {
    right: 'member',
    async run(reading) {
      const { sql, session } = reading
      const { company, user } = session
      const now = minuteText()
      const rows = await sql<SessionRow & { attendee_ids: string | null; count: number }>`
        with seen as (
          select * from meet_sessions s where company = ${company} and (
            host_id = ${user} or ${mayUse(session, RUNS_COMPANY)} = 1
            or exists (select 1 from meet_attendees a
              where a.company = s.company and a.session_id = s.id and a.user_id = ${user})
            or exists (select 1 from meet_invites i
              where i.company = s.company and i.session_id = s.id and i.to_id = ${user})))
        select s.*, (select count(*) from seen) as count,
          (select string_agg(cast(user_id as text), ',' order by place) from meet_attendees a
            where a.company = s.company and a.session_id = s.id) as attendee_ids
        from (
          select * from seen where over_at >= ${now} and status = ${SESSION.open}
          union all select * from (
            select * from seen where over_at < ${now} or status <> ${SESSION.open}
            order by start_at desc limit ${HISTORY}) past
        ) s order by start_at, id`
      const people = await peopleOf(reading)
      const list = rows.map((row) =>
        withTodaysNames(row, people, row.attendee_ids?.split(',').map(Number) ?? []),
      )
      return { list, older: (rows[0]?.count ?? 0) - list.length, uid: session.user }
    },
  },

  'GET /meet/session': {
    right: 'member',
    async run(reading, { id }) {
      const row = await mustFindSession(reading, Number(id ?? 0))
      const attendees = await idsOfAttendees(reading, row)
      return {
        ...withTodaysNames(row, await peopleOf(reading), attendees),
        booking: await heldBooking(reading, row.booking_id),
      }
    },
  },

  'GET /meet/users': {
    right: 'member',
    run: async (reading) => ({ users: await activeMembers(reading) }),
  },

  'POST /meet/session/save': {
    right: 'member',
    body: Saving({ id: Id }, SessionFields),
    async run(change, body) {
      const before = isEdit(body) ? await mustManage(change, body.id) : undefined
      const fields = isEdit(body) ? await editedSession(change, before!, body) : body
      const { row: saved, added, kept } = await saveSession(change, fields, before)
      const isMoved = before && before.start_at !== saved.start_at
      if (isMoved) await askAgain(change, saved)
      const keepsRoom = before && before.booking_id === saved.booking_id
      if (keepsRoom && isMoved) await moveRoom(change, saved, before.start_at)
      if (keepsRoom && before.over_at < saved.over_at)
        await lengthenRoom(change, saved.booking_id, saved.over_at)
      const row = isMoved ? await findSession(change, saved.id) : saved
      await tellAttendees(change, row, '📅 邀请你参加会议', added)
      if (before && whenAndWhere(before) !== whenAndWhere(row))
        await tellAttendees(change, row, '📅 会议有变更', [row.host_id, ...kept])
      return { id: row.id }
    },
  },

  'POST /meet/session/status': {
    right: 'member',
    body: StatusChange,
    async run(change, { id, status }) {
      const row = await mustManage(change, id)
      const { open, cancelled } = SESSION
      if (status === cancelled && row.status === open) await callOff(change, row)
      await change.sql`update meet_sessions set status = ${status} where company = ${row.company} and id = ${id}`
      if (status === open && row.status === cancelled)
        await tellAttendees(change, await findSession(change, id), '📅 会议已恢复')
    },
  },

  'POST /meet/session/del': {
    right: 'member',
    body: ById,
    async run(change, body) {
      const { sql } = change
      const row = await mustManage(change, body.id)
      const { company, id } = row
      if (row.status === SESSION.open) await callOff(change, row)
      await sql`delete from meet_sessions where company = ${company} and id = ${id}`
      await sql`delete from meet_attendees where company = ${company} and session_id = ${id}`
      await sql`delete from meet_invites where company = ${company} and session_id = ${id}`
    },
  },
}

/** Who has agreed to come on Monday may have no time on Tuesday. */
async function askAgain({ sql }: Acting, { company, id }: SessionRow) {
  await sql`update meet_attendees set reply = 'none', delegate_name = '' where company = ${company} and session_id = ${id}`
}

/**
 * The meeting with what its user changed. Attendees are merged: who has joined or left since the form was opened stays
 * so, unless it was this user who took them out or added them.
 */
async function editedSession(change: Acting, row: SessionRow, { was, now }: Edit<SessionFields>) {
  const attending = await idsOfAttendees(change, row)
  const { attendees: wanted = attending } = now
  const opened = new Set(now.attendees ? was.attendees : attending)
  const attendees = [
    ...attending.filter((id) => wanted.includes(id) || !opened.has(id)),
    ...wanted.filter((id) => !attending.includes(id) && !opened.has(id)),
  ]
  const { agenda_items, ...session } = withTodaysNames(row, await peopleOf(change), attending)
  const stored = { ...session, agenda_items: agendaByIds(agenda_items), attendees }
  return edited(Type.Omit(SessionFields, ['attendees']), stored, { was, now })
}

/** Stores a meeting, and answers it with the ids of its new attendees and of those who stay. */
export async function saveSession(change: Acting, edit: SessionFields, before?: SessionRow) {
  const { sql, session } = change
  const { start_at, booking_id, attendees, ...fields } = declared(SessionFields, edit)
  const { end_at } = fields
  const title = fields.title.trim() || refuse('请填会议主题')
  if (!isMinute(start_at)) refuse('请选开始时间')
  if (end_at && !isMinute(end_at)) refuse('结束时间格式不正确')
  if (end_at && end_at < start_at) refuse('结束时间不能早于开始时间')
  const seats = await seatsOfBooking(change, booking_id, before)
  const people = await peopleOf(change)
  const details: Details = {
    ...fields,
    title,
    agenda_items: fields.agenda_items.map((item, at) => checkedItem(item, at + 1, people, seats)),
  }
  const [saved] = await sql<SessionRow>`insert into meet_sessions
      (company, id, host_id, host_name, status, start_at, over_at, booking_id, data, checkin_token)
    values (${session.company}, ${before?.id ?? newId()}, ${session.user}, ${session.name}, ${SESSION.open}, ${start_at},
      ${end_at || start_at}, ${booking_id}, ${JSON.stringify(details)}, ${newToken()})
    on conflict (company, id) do update set start_at = excluded.start_at, over_at = excluded.over_at,
      booking_id = excluded.booking_id, data = excluded.data
    returning *`
  const row = saved!

  const attending = await idsOfAttendees(change, row)
  // Who takes part in an item of the agenda is invited, too.
  const onAgenda = details.agenda_items.flatMap(({ attendees }) => attendees.map(({ id }) => id))
  const wanted = withNames(people, [...new Set([...attendees, ...onAgenda])]).map(({ id }) => id)
  const dropped = attending.filter((id) => !wanted.includes(id))
  for (const id of dropped)
    await sql`delete from meet_attendees where company = ${row.company} and session_id = ${row.id} and user_id = ${id}`
  const added = wanted.filter((id) => !attending.includes(id))
  for (const id of added) await addAttendee(change, row, id)
  return { row, added, kept: attending.filter((id) => !dropped.includes(id)) }
}

const isMinute = (text: string) => text[10] === ' ' && !Number.isNaN(instantOf(text))

/**
 * The labels of the usable seats in a linked booking's room. A new link has to be to a confirmed booking of the caller's. That
 * of a meeting that was moved may wait for approval again.
 */
async function seatsOfBooking(change: Acting, id: number, before?: SessionRow) {
  if (!id) return []
  const isNew = id !== before?.booking_id
  const booking = await heldBooking(change, id)
  if (!booking || (isNew && booking.status !== BOOKING.confirmed))
    return refuse('关联的预约已取消或还未通过审批')
  if (isNew && booking.user_id !== change.session.user) refuse('只能关联自己的会议室预约')
  const room = await findRoom(change, booking.room_id)
  return usableSeats(room?.seat_layout ?? []).map(({ label }) => label)
}

function checkedItem(
  item: SessionFields['agenda_items'][number],
  seq: number,
  people: Map<number, Person>,
  usable: string[],
): AgendaItem {
  const attendees = withNames(
    people,
    item.attendees.map(({ id }) => id),
  )
  const seats = seatsOfParticipants({ attendees, seats: item.seats })
  Object.values(seats).forEach((label, at, all) => {
    if (all.indexOf(label) < at) refuse(`第${seq}项议程的座位「${label}」排给了两个人`)
    if (usable.length && !usable.includes(label))
      refuse(`第${seq}项议程的座位「${label}」已不可用，请重新排座`)
  })
  return { seq, title: item.title, start: item.start, end: item.end, attendees, seats }
}

/** The meeting with the names that people have today. Of who has left, the host and the agenda keep the name of that day. */
function withTodaysNames(row: SessionRow, people: Map<number, Person>, attendees: number[]): Session {
  const { id, host_id, status, start_at, booking_id } = row
  const { agenda_items, ...details } = detailsOf(row)
  const nameOf = (id: number, name: string) => people.get(id)?.name ?? name
  return {
    ...details,
    agenda_items: agenda_items.map((item) => ({
      ...item,
      attendees: item.attendees.map(({ id, name }) => ({ id, name: nameOf(id, name) })),
    })),
    id,
    host_id,
    host_name: nameOf(host_id, row.host_name),
    status,
    start_at,
    booking_id,
    attendees: withNames(people, attendees),
  }
}

/** Nobody comes to the meeting any more, and its room is free. */
async function callOff(change: Acting, row: SessionRow) {
  if (row.over_at < minuteText()) return
  await settleNoticesOf(change, '会议', row.id)
  await ended(change, 'meeting', row.id, {
    title: '🚫 会议已取消',
    text: `${detailsOf(row).title} · ${whenAndWhere(row)}`,
    kind: '会议',
    record: row.id,
    people: await everybodyAt(change, row),
  })
}

/** The meetings that the caller holds or attends, else their own bookings. */
export const comingMeetings: Teller<Reminder> = {
  right: 'member',
  async tell(reading) {
    const { sql, session } = reading
    const { company, user } = session
    const [rows, booked] = await Promise.all([
      sql<Pick<SessionRow, 'start_at' | 'data'>>`select start_at, data from meet_sessions s
        where company = ${company} and over_at >= ${minuteText()} and status = ${SESSION.open} and (host_id = ${user} or exists (
          select 1 from meet_attendees a where a.company = s.company and a.session_id = s.id and a.user_id = ${user}))
        order by start_at limit 3`,
      comingBookings(reading),
    ])
    const lines = rows.length
      ? rows.map((row) => `${detailsOf(row).title} · ${whenAndWhere(row)}`)
      : booked.slice(0, 3)
    return lines.length ? { icon: '🏛', title: '我的会议', lines, view: 'vMeet', tone: 'blue' } : undefined
  },
}

// Only its host lets guests into a meeting and opens its check-in.
export const meetingDuty = dependOnPeople('会议', {
  find: ({ sql, session: { company } }, { userId = 0 }) =>
    sql<SessionRow>`select * from meet_sessions where company = ${company} and host_id = ${userId}
      and status = ${SESSION.open} and over_at >= ${minuteText()} order by start_at, id`,
  // Whoever lets the host go needn't be invited, and so reads only when it is.
  name: (row: SessionRow, { session }) =>
    mayUse(session, RUNS_COMPANY) ? detailsOf(row).title : row.start_at,
  right: 'member',
  tells: { kind: '会议', record: ([first, ...others]) => (others.length ? undefined : String(first!.id)) },
  async pass({ sql }, { company, id }, next) {
    await sql`update meet_sessions set host_id = ${next.id}, host_name = ${next.name}
      where company = ${company} and id = ${id}`
    await sql`delete from meet_invites where company = ${company} and session_id = ${id} and to_id = ${next.id}`
  },
})
