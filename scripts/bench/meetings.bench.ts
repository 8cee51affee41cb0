/** The meeting centre with 300 members, and three years of bookings and meetings. */
import { dayText } from '../../api/times'
import { fillMeetings } from './fillers/meetings'
import { bench, row } from './harness'

await bench(fillMeetings, async ({ page, visit, tap, time, rate }) => {
  await visit('go=dashboard')
  await page.waitForSelector('.tile')
  row('Meeting centre: opening, 3,300 meetings', await tap('会议中心', '.row'))
  row('  its list of meetings', await time('GET /meet/sessions'))
  row('  a day’s bookings of 13,000, a second', await rate(`GET /meet/bookings?date=${dayText()}`))
})
