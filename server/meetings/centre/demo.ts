/** The demonstration company's rooms, with two bookings and a meeting tomorrow. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import { dayText } from '../../../api/times'
import type { Caller } from '../../base/caller'
import type { Change } from '../../base/database'
import { book } from './bookings'
import { addSampleRooms } from './rooms'
import { saveSession } from './sessions'

/**
 * Fills the demonstration company through the same functions that serve real requests, acting as
 * the first two of DEMO_PEOPLE. The order matters: bookings need the ids of the rooms just added,
 * and the meeting takes its title, place and booking id from the manager's booking.
 */
export async function demoMeetings({ sql }: Change) {
  const [owner, manager] = DEMO_PEOPLE.map(({ id, name, role }) => ({
    sql,
    session: {
      company: DEMO_COMPANY,
      user: id,
      name,
      role,
      owner: role === 'admin',
      perms: [] as string[],
    } as Caller,
  }))
  // Only newly added rooms are answered, in the order of the samples, so the first and third are
  // picked by position. With fewer than three added, as on a second run, nothing is booked.
  const [first, , small] = await addSampleRooms(owner!)
  if (!first || !small) return
  const date = dayText(1)
  const common = { date, dept: '', note: '', remind_min: 0 }
  await book(owner!, {
    ...common,
    room_id: small,
    title: '新员工安全培训',
    start: '14:00',
    end: '16:00',
    attendees: 6,
  })
  const booking = await book(manager!, {
    ...common,
    room_id: first,
    title: '生产周例会',
    start: '09:00',
    end: '10:00',
    attendees: 8,
  })

  const attendees = DEMO_PEOPLE.filter(({ role }) => role !== 'staff').map(({ id, name }) => ({ id, name }))
  // Positions count from 0, so the third attendee gets 1排3号. Both agenda items share this map.
  const seats = Object.fromEntries(attendees.map(({ id }, at) => [id, `1排${at + 1}号`]))
  await saveSession(manager!, {
    title: booking.title,
    mtype: '生产例会',
    mform: 'offline',
    location: `${booking.room_loc} ${booking.room_name}`,
    online_url: '',
    booking_id: booking.id,
    start_at: `${date} 09:00`,
    end_at: `${date} 10:00`,
    attendees: attendees.map(({ id }) => id),
    agenda: '',
    agenda_items: [
      { title: '上周产量回顾', start: '09:00', end: '09:25', attendees, seats },
      { title: '本周排产与交期', start: '09:25', end: '10:00', attendees, seats },
    ],
    seat_mode: 'seat',
    materials: [],
    note: '请各车间带上周报',
  })
}
