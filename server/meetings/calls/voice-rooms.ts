/** Voice rooms. A room is nothing but its seats, and a user has one seat, on one page. */
import { ROOM_SEATS, type RoomNews, type RoomSignal } from '../../../api/meetings/calls'
import { type Relay, type Sender, SILENCE } from './switchboard'

/**
 * A seat also serves as an `Address`: with its `page` set, `tell` reaches just the page that sits
 * in the room, not the user's other pages.
 */
interface Seat {
  company: number
  user: number
  room: string
  page: string
  name: string
}

export async function joinRoom(relay: Relay, sender: Sender, room: string) {
  const { company, user, page, name } = sender
  // Seats that went silent are freed first, so they don't count towards a full room.
  await freeAbandonedSeats(relay, Date.now())
  // The user's own seat doesn't count, so someone in a full room can still join it again from
  // another page.
  const others = (await seatsOf(relay, company, room)).filter((seat) => seat.user !== user)
  if (others.length >= ROOM_SEATS) return void (await relay.tell(sender, { t: 'room-full' }))

  const former = await seatOf(relay, company, user)
  // The old seat must go before the insert below, since the table's key allows one per user.
  if (former) await free(relay, former)
  // `free` tells those who remain in the room, which no longer includes the former page.
  if (former && former.page !== page) await relay.tell(former, { t: 'room-left', uid: user })

  // Sent before the newcomer has a seat, so it reaches the others alone.
  await tellRoom(relay, company, room, { t: 'room-new', uid: user, name })
  await relay.sql`insert into call_seats (company, user_id, room, page, name, seen_at)
    values (${company}, ${user}, ${room}, ${page}, ${name}, ${Date.now()})`
  const members = others.map(({ user, name }) => ({ uid: user, name }))
  await relay.tell(sender, { t: 'room-joined', me: user, members, max: ROOM_SEATS })
}

export async function leaveRoom(relay: Relay, { company, user, page }: Sender) {
  const seat = await seatOf(relay, company, user)
  // A page whose seat has passed to another page must not free that one.
  if (seat?.page === page) await free(relay, seat)
}

export async function relayInRoom(
  relay: Relay,
  sender: Sender,
  { to, ...signal }: RoomSignal & { to: number },
) {
  const seat = await seatOf(relay, sender.company, sender.user)
  const receiversSeat = await seatOf(relay, sender.company, to)
  // Signals pass only between two seats of one room, and only from the page that holds the
  // sender's seat.
  if (seat?.page === sender.page && receiversSeat?.room === seat.room)
    await relay.tell(receiversSeat, { ...signal, from: sender.user, fromName: sender.name })
}

/** A seat outlasts its socket for a while, because the page connects again and doesn't join anew. */
export async function freeAbandonedSeats(relay: Relay, now: number) {
  if (now < relay.startedAt + SILENCE) return
  // Covers all companies. A seat last confirmed at 100,000 ms is freed once `now` exceeds 125,000.
  const seats = await relay.sql<Seat>`
    select company, user_id as "user", room, page, name from call_seats where seen_at < ${now - SILENCE}`
  for (const seat of seats) await free(relay, seat)
}

async function free(relay: Relay, { company, user, room }: Seat) {
  // Deleted first, so the one who leaves isn't told.
  await relay.sql`delete from call_seats where company = ${company} and user_id = ${user}`
  await tellRoom(relay, company, room, { t: 'room-left', uid: user })
}

async function tellRoom(relay: Relay, company: number, room: string, news: RoomNews) {
  for (const seat of await seatsOf(relay, company, room)) await relay.tell(seat, news)
}

function seatsOf({ sql }: Relay, company: number, room: string) {
  return sql<Seat>`select company, user_id as "user", room, page, name from call_seats
    where company = ${company} and room = ${room} order by user_id`
}

async function seatOf({ sql }: Relay, company: number, user: number) {
  const [seat] = await sql<Seat>`select company, user_id as "user", room, page, name from call_seats
    where company = ${company} and user_id = ${user}`
  return seat
}
