/** Bookings and meetings, each with twelve of 300 members. */
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { book } from '../../../server/meetings/centre/bookings'
import { addSampleRooms } from '../../../server/meetings/centre/rooms'
import { saveSession } from '../../../server/meetings/centre/sessions'

/**
 * Adds the members and the rooms, then walks day by day from 365 days a year back to six days
 * after today. Each room is asked for four bookings and one meeting a day: with three years, 1,102
 * days, that is 4,408 bookings and 1,102 meetings a room.
 */
export async function fillMeetings(change: Acting, years = 3) {
  const people = Array.from({ length: 300 }, (_, at) => 100 + at)
  // Members who are there already, such as those of fillAnnouncements, stay as they are.
  for (const id of people)
    await change.sql`insert into members (company, user_id, name, role) values (9, ${id}, ${`同事${id}`}, 'staff')
      on conflict (company, user_id) do nothing`
  const rooms = await addSampleRooms(change)
  for (let day = -365 * years; day < 7; day++) {
    const date = dayText(day)
    for (const room_id of rooms) {
      for (const start of ['09:00', '11:00', '14:00', '16:00'])
        await book(
          change,
          { room_id, title: '例会', date, start, end: '', attendees: 8, dept: '', note: '', remind_min: 0 },
          0,
        )
      // The same twelve, ids 100 to 111, attend each meeting, so their lists grow long while the
      // other 288 get none here.
      await saveSession(change, {
        title: '例会',
        mtype: '部门例会',
        mform: 'offline',
        location: '办公楼',
        online_url: '',
        booking_id: 0,
        start_at: `${date} 09:00`,
        end_at: `${date} 10:00`,
        attendees: people.slice(0, 12),
        agenda: '',
        agenda_items: [],
        seat_mode: 'free',
        materials: [],
        note: '',
      })
    }
  }
}
