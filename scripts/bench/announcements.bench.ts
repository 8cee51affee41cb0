/** Announcements and the community of 300 members, with 500 announcements and 5,000 posts. */
import { fillAnnouncements } from './fillers/announcements'
import { bench, milliseconds, row } from './harness'

await bench(fillAnnouncements, async ({ time }) => {
  for (const [name, request] of [
    ['Announcements: the list of 500', 'GET /ann/list'],
    ['  read statistics, 300 people', 'GET /ann/stats'],
    ['  the workbench, with 5 unconfirmed', 'GET /dashboard/cfg'],
    ['Community: the newest of 5,000 posts', 'GET /comm/feed'],
  ] as const)
    row(name, milliseconds(await time(request)))
})
