/** The bookings of meeting rooms as they are stored, and as the screens show them. */
import type { Booking } from '../../../api/meetings/bookings'
import { minuteText } from '../../../api/meetings/rules'
import { BOOKING } from '../../../api/meetings/states'
import { dayText, instantOf, MINUTE } from '../../../api/times'
import { mayUse } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { dependOnPeople } from '../../org/duties'
import { memberById } from '../../org/people'
import { peopleOf } from './people'
import { KEEPS_ROOMS } from './rooms'

export const bookingsTables = [
  `create table meet_bookings (
    company bigint not null, id bigint not null, room_id bigint not null, room_name text not null,
    room_loc text not null, user_id bigint not null, user_name text not null, title text not null, day text not null,
    starts text not null, ends text not null, attendees bigint not null, dept text not null, note text not null,
    status bigint not null, remind_at bigint, primary key (company, id));
  create index meet_bookings_by_day on meet_bookings (company, day);
  create index meet_bookings_to_remind on meet_bookings (remind_at) where remind_at is not null`,
]

export interface BookingRow extends Omit<Booking, 'date' | 'start' | 'end' | 'can_ctrl' | 'can_approve'> {
  company: number
  day: string
  starts: string
  ends: string
}

export const ownBookings = (reading: Acting) => bookingsOf(reading, reading.session.user)

function bookingsOf({ sql, session }: InCompany, user: number) {
  return sql<BookingRow>`select * from meet_bookings
    where company = ${session.company} and day >= ${dayText()} and user_id = ${user} and status <= ${BOOKING.confirmed}
    order by day, starts, id`
}

const comingOf = async (reading: InCompany, user: number) =>
  (await bookingsOf(reading, user)).filter((row) => !isOver(row, Date.now()))

export const bookingDuty = dependOnPeople('会议室预约', {
  find: (reading, { userId = 0 }) => comingOf(reading, userId),
  name: ({ title }) => title,
  right: 'member',
  tells: { kind: '会议室', record: ([first]) => String(first!.id) },
  pass: ({ sql }, { company, id }, next) =>
    sql`update meet_bookings set user_id = ${next.id}, user_name = ${next.name}
      where company = ${company} and id = ${id}`,
})

async function findBooking({ sql, session }: Acting, id: number) {
  const [row] =
    await sql<BookingRow>`select * from meet_bookings where company = ${session.company} and id = ${id}`
  return row
}

export const mustFindBooking = async (reading: Acting, id: number) =>
  (await findBooking(reading, id)) ?? refuse('预约不存在')

/** A booking that holds its room, as the caller sees it. */
export async function heldBooking(reading: Acting, id: number) {
  const row = await findBooking(reading, id)
  return row && row.status <= BOOKING.confirmed ? (await asBookings(reading, [row]))[0] : undefined
}

export async function asBookings(reading: Acting, rows: BookingRow[]): Promise<Booking[]> {
  const people = rows.length ? await peopleOf(reading) : new Map()
  const administers = rows.some(({ status }) => status === BOOKING.waiting)
    ? await roomAdministration(reading)
    : undefined
  return rows.map((row) => {
    const { id, room_id, room_name, room_loc, title, user_id, user_name, attendees, status } = row
    return {
      id,
      room_id,
      room_name,
      room_loc,
      title,
      date: row.day,
      start: row.starts,
      end: row.ends,
      user_id,
      user_name: people.get(user_id)?.name ?? user_name,
      attendees,
      status,
      can_ctrl: user_id === reading.session.user && isRunning(row),
      can_approve: status === BOOKING.waiting && administers?.(row) === true,
    }
  })
}

/**
 * Answers a function that tells whether the caller administers a booking's room. Whoever keeps the rooms stands in for
 * a room without an administrator, whose bookings would otherwise wait for ever.
 */
export async function roomAdministration({ sql, session }: Acting) {
  const admins = await sql<{ room: number; user_id: number }>`
    select a.room, a.user_id from meet_room_admins a
    join members m on m.company = a.company and m.user_id = a.user_id and m.status = 1 and m.works = 1
    where a.company = ${session.company}`
  const keepsRooms = mayUse(session, KEEPS_ROOMS)
  return ({ room_id }: BookingRow) => {
    const ofRoom = admins.filter(({ room }) => room === room_id)
    return ofRoom.length ? ofRoom.some(({ user_id }) => user_id === session.user) : keepsRooms
  }
}

/** Who has left keeps the name of that day. */
export const bookerOf = async (reading: Acting, { user_id, user_name }: BookingRow) =>
  (await memberById(reading, user_id))?.name ?? user_name

/** One line for each of the caller's bookings that isn't over. */
export async function comingBookings(reading: Acting) {
  return (await comingOf(reading, reading.session.user)).map(describe)
}

export const describe = ({ title, room_name, day, starts, ends }: BookingRow) =>
  `${title} · ${room_name} · ${day} ${starts}-${ends}`

export const isOver = ({ day, ends }: BookingRow, now: number) => `${day} ${ends}` <= minuteText(now)

/** A confirmed booking lends the room's devices from ten minutes before its start to its end. */
export function isRunning(row: BookingRow, now = Date.now()) {
  return (
    row.status === BOOKING.confirmed &&
    instantOf(`${row.day} ${row.starts}`) - 10 * MINUTE <= now &&
    !isOver(row, now)
  )
}
