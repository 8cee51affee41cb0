/** The meeting centre with 300 members, and three years of bookings and meetings. */
import { dayText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { book } from '../../server/meetings/centre/bookings'
import { addSampleRooms } from '../../server/meetings/centre/rooms'
import { saveSession } from '../../server/meetings/centre/sessions'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
  const people = Array.from({ length: 300 }, (_, at) => 100 + at)
  for (const id of people)
    await change.sql`insert into members (company, user_id, name, role) values (9, ${id}, ${`同事${id}`}, 'staff')`
  const rooms = await addSampleRooms(change)
  for (let day = -1095; day < 7; day++) {
    const date = dayText(day)
    for (const room_id of rooms) {
      for (const start of ['09:00', '11:00', '14:00', '16:00'])
        await book(
          change,
          { room_id, title: '例会', date, start, end: '', attendees: 8, dept: '', note: '', remind_min: 0 },
          0,
        )
      await saveSession(change, {
        id: 0,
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

await bench(fill, async ({ page, visit, tap, ask, rate }) => {
  await visit('go=dashboard')
  await page.waitForSelector('.tile')
  row('Meeting centre: opening, 3,300 meetings', milliseconds(await tap('会议中心', '.row')))
  const times = []
  for (let round = 0; round < 21; round++) times.push((await ask('GET /meet/sessions')).time)
  row('  its list of meetings', milliseconds(times.toSorted((a, b) => a - b)[10]!))
  row(
    '  a day’s bookings of 13,000, a second',
    (await rate(`GET /meet/bookings?date=${dayText()}`)).toLocaleString('en'),
  )
})
