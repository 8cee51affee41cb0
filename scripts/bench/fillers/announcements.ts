/** 300 members, and for each year 500 announcements and 5,000 posts. */
import type { Announcement } from '../../../api/messaging/announcements'
import type { PostContent } from '../../../api/messaging/community'
import type { Acting } from '../../../server/base/lists'
import { storeAnnouncement } from '../../../server/messaging/announcements/records'
import { overYears } from './years'

/**
 * Adds the members first, since the reads of each announcement are copied from the members table
 * in one statement. The number of readers is counted once at the end, when all reads are stored.
 * The posts need none of this and come last.
 */
export async function fillAnnouncements(change: Acting, years = 1) {
  const { sql } = change
  // fillMeetings adds the same ids, 100 to 399, but skips those it finds. This insert would fail
  // on them, so of the two this one has to run first.
  for (let id = 100; id < 400; id++)
    await sql`insert into members (company, user_id, name, role) values (9, ${id}, ${`同事${id}`}, 'staff')`
  const text = '各位同事：设备定于周六检修，期间相关工序暂停。'.repeat(8)
  const common = {
    type: '通知',
    body: text,
    scope: '全员',
    by: '同事100',
    byId: 100,
  } as const
  let id = 0
  for (const { at, i } of overYears(years, 500)) {
    const own: Announcement = {
      ...common,
      id: ++id,
      at,
      title: `通知 ${id}`,
      top: false,
      needRead: true,
      files: [],
      st: 'published',
    }
    await storeAnnouncement(change, own)
    // The bound 390 leaves the last ten members, 390 to 399, without a read. Where i is 495 to 499
    // the bound is 0, and nobody has read the announcement.
    await sql`insert into announcement_reads (company, announcement, user_id, name, place)
      select company, ${id}, user_id, name, user_id from members where company = 9 and user_id < ${i > 494 && i < 500 ? 0 : 390}`
  }
  await sql`update announcements set readers = (select count(*) from announcement_reads r
    where r.company = announcements.company and r.announcement = announcements.id) where company = 9`
  id = 0
  for (const { at } of overYears(years, 5000)) {
    const post: PostContent = { name: '同事100', at, text, files: [] }
    await sql`insert into posts (company, id, user_id, sec, dept, top, data)
      values (9, ${++id}, 100, '技术交流', '生产部', 0, ${JSON.stringify(post)})`
  }
}
