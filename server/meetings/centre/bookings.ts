/** Bookings of meeting rooms: making, approving and cancelling one, and its reminder. */
import { type BookingsApi, NewBooking } from '../../../api/meetings/bookings'
import { Decision } from '../../../api/meetings/fields'
import type { RoomFields } from '../../../api/meetings/rooms'
import { minuteText, minutesOf } from '../../../api/meetings/rules'
import { BOOKING, type BookingStatus, SESSION } from '../../../api/meetings/states'
import { ById } from '../../../api/schemas'
import { clockText, dayText, instantOf, MINUTE } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Job } from '../../base/jobs'
import type { Acting } from '../../base/lists'
import type { Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { dependOn } from '../../org/endings'
import {
  roomAdministration,
  bookerOf,
  type BookingRow,
  mustFindBooking,
  describe,
  isOver,
  ownBookings,
  asBookings,
} from './booking-records'
import { findRoom } from './rooms'
import type { SessionRow } from './session-records'

export const bookings: Endpoints<BookingsApi> = {
  'GET /meet/bookings': {
    right: 'member',
    async run(reading, query) {
      const { sql, session } = reading
      const rows = query.mine
        ? await ownBookings(reading)
        : await sql<BookingRow>`select * from meet_bookings
            where company = ${session.company} and day = ${String(query.date ?? dayText())} and status <= ${BOOKING.confirmed}
            order by starts, id`
      return { list: await asBookings(reading, rows) }
    },
  },

  'GET /meet/mybookings': {
    right: 'member',
    async run(reading) {
      const rows = (await ownBookings(reading)).filter(({ status }) => status === BOOKING.confirmed)
      return { list: await asBookings(reading, rows) }
    },
  },

  'GET /meet/pending': {
    right: 'member',
    run: async (reading) => ({ list: await asBookings(reading, await pendingFor(reading)) }),
  },

  'POST /meet/book': {
    right: 'member',
    body: NewBooking,
    async run(change, body) {
      const row = await book(change, body)
      const waits = row.status === BOOKING.waiting
      await tellAdmins(change, row, waits ? '📝 会议室预约待审批' : '📅 会议室有新预约', waits)
      return { id: row.id, need_approve: waits }
    },
  },

  'POST /meet/approve': {
    right: 'member',
    body: Decision,
    async run(change, { id, action }) {
      const row = await mustFindBooking(change, id)
      if (!(await roomAdministration(change))(row)) refuse('只有该会议室的管理员可以审批')
      if (row.status !== BOOKING.waiting) refuse('该预约已处理或已取消')
      const agreed = action === 'ok'
      if (agreed && !(await findRoom(change, row.room_id))) refuse('会议室已删除，只能拒绝')
      await setStatus(change, row, agreed ? BOOKING.confirmed : BOOKING.refused)
      // A meeting that was moved has asked for its room again.
      if (!agreed) await takeRoomFromMeetings(change, row)
      await notify(
        change,
        row.user_id,
        agreed ? '✅ 会议室预约已通过' : '❌ 会议室预约被拒绝',
        describe(row),
        '会议室',
        agreed ? row.id : undefined,
      )
    },
  },

  'POST /meet/cancel': {
    right: 'member',
    body: ById,
    async run(change, { id }) {
      const { session } = change
      const row = await mustFindBooking(change, id)
      const isOwn = row.user_id === session.user
      if (!isOwn && !(await roomAdministration(change))(row)) refuse('只有预约人或会议室管理员可以取消')
      if (row.status > BOOKING.confirmed) refuse('该预约已取消或已被拒绝')
      await setStatus(change, row, BOOKING.cancelled)
      await takeRoomFromMeetings(change, row)
      await tellAdmins(change, row, '🚫 会议室预约已取消')
      if (!isOwn)
        await notify(change, row.user_id, `🚫 ${session.name}取消了你的会议室预约`, describe(row), '会议室')
    },
  },
}

/** The room of a meeting that isn't held is free for others. */
export const bookingOfMeeting = dependOn('meeting', {
  async find({ sql, session }, id) {
    const rows = await sql<BookingRow>`select b.* from meet_bookings b
      join meet_sessions s on s.company = b.company and s.booking_id = b.id
      where s.company = ${session.company} and s.id = ${id} and b.status <= ${BOOKING.confirmed}`
    return rows
      .filter((row) => !isOver(row, Date.now()))
      .map((row) => ({ row, label: `会议室预约 ${describe(row)}`, people: [] }))
  },
  async end(change, { row }) {
    await setStatus(change, row, BOOKING.cancelled)
    await emptyPlaces(change, row)
    await tellAdmins(change, row, '🚫 会议室预约已取消')
  },
})

/**
 * A meeting was moved, and its room goes along where it is free then. Otherwise the room is given up, and everybody hears
 * that the place is open.
 */
export async function moveRoom(change: Acting, meeting: SessionRow, from: string) {
  const { booking_id: id, start_at: to } = meeting
  const row = id ? await mustFindBooking(change, id) : undefined
  const [day, start] = [to.slice(0, 10), to.slice(11)]
  if (!row || row.status > BOOKING.confirmed || (row.day === day && row.starts <= start && start < row.ends))
    return
  const room = await findRoom(change, row.room_id)
  // The room may have been booked from some minutes before the meeting on.
  const startMinute = minutesOf(row.starts) + minutesOf(start) - minutesOf(from.slice(11))
  const starts = clockText(startMinute)
  const ends = clockText(startMinute + minutesOf(row.ends) - minutesOf(row.starts))
  const hours = { date: day, start: starts, end: ends }
  const isOpen = room && startMinute >= room.open_h * 60 && minutesOf(ends) <= room.close_h * 60
  if (!isOpen || (await bookingAt(change, room.id, hours, row.id))) {
    await setStatus(change, row, BOOKING.cancelled)
    await tellAdmins(change, row, '🚫 会议室预约已取消')
    const text = `${row.room_name} 在 ${to} 不能用，原预约已取消，请另订会议室`
    await notify(change, change.session.user, '📅 会议改期后没有会议室', text, '会议室')
    return takeRoomFromMeetings(change, row, meeting.id)
  }
  const moved = instantOf(`${day} ${starts}`) - instantOf(`${row.day} ${row.starts}`)
  await change.sql`update meet_bookings set day = ${day}, starts = ${starts}, ends = ${ends}, status = ${firstStatus(room)},
      remind_at = remind_at + ${moved} where company = ${row.company} and id = ${id}`
  const news = room.need_approve ? '📝 会议室预约改期待审批' : '📅 会议室预约已改期'
  await tellAdmins(change, { ...row, day, starts, ends }, news, room.need_approve === 1)
}

/** A meeting that takes longer keeps its room while that is free. Otherwise its planner hears from when on it isn't. */
export async function lengthenRoom(change: Acting, id: number, until: string) {
  const row = id ? await mustFindBooking(change, id) : undefined
  const [day, ends] = [until.slice(0, 10), until.slice(11)]
  if (!row || row.status > BOOKING.confirmed || row.day !== day || ends <= row.ends) return
  const room = await findRoom(change, row.room_id)
  const isOpen = room && minutesOf(ends) <= room.close_h * 60
  const other = await bookingAt(change, row.room_id, { date: day, start: row.ends, end: ends }, row.id)
  if (!isOpen || other) {
    const why = other ? `${other.starts} 起已被${await bookerOf(change, other)}预约` : '那时不开放'
    const text = `${row.title} · ${row.room_name}只订到 ${row.ends}，${why}`
    return notify(change, change.session.user, '📅 会议比会议室预约的时间长', text, '会议室', row.id)
  }
  await change.sql`update meet_bookings set ends = ${ends}, status = ${firstStatus(room)} where company = ${row.company} and id = ${id}`
  const news = room.need_approve ? '📝 会议室预约延长待审批' : '📅 会议室预约已延长'
  await tellAdmins(change, { ...row, ends }, news, room.need_approve === 1)
}

/** Nobody must go to a room that a colleague may book for the same hour. Answers the coming meetings that have lost it. */
async function emptyPlaces({ sql, session }: Acting, { id: booking, room_name }: BookingRow) {
  const meetings = await sql<{ id: number; host_id: number; status: number; over_at: string; data: string }>`
    update meet_sessions set booking_id = 0 where company = ${session.company} and booking_id = ${booking}
    returning id, host_id, status, over_at, data`
  const coming = []
  for (const { id, host_id, status, over_at, data } of meetings) {
    const details: { title: string; location: string } = JSON.parse(data)
    if (status !== SESSION.open || over_at < minuteText()) continue
    if (details.location.includes(room_name))
      await sql`update meet_sessions set data = ${JSON.stringify({ ...details, location: '' })}
        where company = ${session.company} and id = ${id}`
    coming.push({ id, host_id, title: details.title })
  }
  return coming
}

/** The people of a meeting that was `moved` hear of its new time and place together. */
async function takeRoomFromMeetings(change: Acting, row: BookingRow, moved?: number) {
  const { sql, session } = change
  for (const { id, host_id, title } of await emptyPlaces(change, row)) {
    if (id === moved) continue
    const guests = await sql<{ user_id: number }>`
      select user_id from meet_attendees where company = ${session.company} and session_id = ${id}`
    const others = [host_id, ...guests.map(({ user_id }) => user_id)].filter((user) => user !== session.user)
    await notify(change, others, '📅 会议地点待定', `${title} · 原定的${row.room_name}已取消预约`, '会议', id)
  }
}

/** Changes run as if they were alone, so of two bookings that are sent at once the second sees the first. */
export async function book(change: Acting, booking: NewBooking, now = Date.now()) {
  const { sql, session } = change
  const { date, start, attendees, dept, note, remind_min } = booking
  const room = (await findRoom(change, booking.room_id)) ?? refuse('会议室不存在或已删除')
  const title = booking.title.trim() || refuse('请填会议主题')
  const end = booking.end && booking.end !== start ? booking.end : clockText(minutesOf(start) + 60)
  const begins = instantOf(`${date} ${start}`) || refuse('日期格式不正确')
  if (end < start) refuse('结束时间不能早于开始时间')
  if (minutesOf(start) < room.open_h * 60 || minutesOf(end) > room.close_h * 60)
    refuse(`该会议室的开放时间是 ${room.open_h}:00-${room.close_h}:00`)
  // The hour that is running can still be booked.
  if (begins + 60 * MINUTE <= now || `${date} ${end}` <= minuteText(now)) refuse('不能预约已经过去的时间')
  const other = await bookingAt(change, room.id, { date, start, end })
  if (other) refuse(`${other.starts}-${other.ends} 已被${await bookerOf(change, other)}预约`)
  const [row] =
    await sql<BookingRow>`insert into meet_bookings (company, id, room_id, room_name, room_loc, user_id, user_name,
      title, day, starts, ends, attendees, dept, note, status, remind_at)
    values (${session.company}, ${newId()}, ${room.id}, ${room.name}, ${room.location}, ${session.user}, ${session.name},
      ${title}, ${date}, ${start}, ${end}, ${attendees}, ${dept}, ${note}, ${firstStatus(room)},
      ${remind_min && begins > now ? begins - remind_min * MINUTE : null})
    returning *`
  return row!
}

/** A booking that is new or has changed its hours waits where the room's administrators have to agree. */
const firstStatus = ({ need_approve }: Pick<RoomFields, 'need_approve'>) =>
  need_approve ? BOOKING.waiting : BOOKING.confirmed

/** The first other booking that holds the room then. */
async function bookingAt(
  { sql, session }: Acting,
  room: number,
  { date, start, end }: Pick<NewBooking, 'date' | 'start' | 'end'>,
  except = 0,
) {
  const [other] = await sql<BookingRow>`select * from meet_bookings
    where company = ${session.company} and day = ${date} and room_id = ${room} and status <= ${BOOKING.confirmed}
      and starts < ${end} and ends > ${start} and id <> ${except} order by starts`
  return other
}

/** A booking that is approved late is reminded of then. One that is over by now is not. */
export const bookingReminders: Job = {
  every: 30_000,
  async run({ sql }, now) {
    const today = dayText(0, now)
    const due = await sql<BookingRow>`update meet_bookings set remind_at = null
      where remind_at <= ${now} and (status <> ${BOOKING.waiting} or day < ${today}) returning *`
    for (const row of due) {
      if (row.status === BOOKING.confirmed && !isOver(row, now))
        await notify({ sql, session: row }, row.user_id, '⏰ 会议即将开始', describe(row), '会议室', row.id)
    }
  },
}

export const waitingBookings: Waiting<'booking'> = {
  type: 'booking',
  icon: '🏛',
  name: '会议室预约',
  title: '同事预约了你管理的会议室，同意后才能使用',
  sub: '有会议室预约等待审批',
  right: 'member',
  async find(reading, most) {
    const all = await pendingFor(reading)
    const first = await asBookings(reading, all.slice(0, most))
    const items = first.map(({ id, title, room_name, user_name, date, start, end }) => ({
      id,
      name: title,
      room: room_name,
      by: user_name,
      time: `${date} ${start}-${end}`,
    }))
    return { count: all.length, items }
  },
}

async function pendingFor(reading: Acting) {
  const rows = await reading.sql<BookingRow>`select * from meet_bookings
    where company = ${reading.session.company} and day >= ${dayText()} and status = ${BOOKING.waiting} order by day, starts, id`
  return rows.filter(await roomAdministration(reading))
}

/** Only what waits for them leads the room's administrators to the booking: nowhere else do they find it. */
async function tellAdmins(change: Acting, row: BookingRow, title: string, waits = false) {
  const { company, user } = change.session
  const admins = await change.sql<{ id: number }>`
    select user_id as id from meet_room_admins where company = ${company} and room = ${row.room_id} and user_id <> ${user}`
  await notify(
    change,
    admins.map(({ id }) => id),
    title,
    `${await bookerOf(change, row)}：${describe(row)}`,
    '会议室',
    waits ? row.id : undefined,
  )
}

async function setStatus(change: Acting, { company, id }: BookingRow, status: BookingStatus) {
  await settleNoticesOf(change, '会议室', id)
  await change.sql`update meet_bookings set status = ${status} where company = ${company} and id = ${id}`
}
