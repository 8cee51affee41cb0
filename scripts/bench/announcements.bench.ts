/** Announcements and the community of 300 members, with 500 announcements and 5,000 posts. */
import { fillAnnouncements } from './fillers/announcements'
import { bench, row } from './harness'

await bench(fillAnnouncements, async ({ time }) => {
  row('Announcements: the list of 500', await time('GET /ann/list'))
  row('  read statistics, 300 people', await time('GET /ann/stats'))
  row('  the workbench, with 5 unconfirmed', await time('GET /dashboard/cfg'))
  row('Community: the newest of 5,000 posts', await time('GET /comm/feed'))
})
