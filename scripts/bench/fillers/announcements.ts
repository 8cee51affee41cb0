/** 300 members with 500 announcements and 5,000 posts. */
import type { Announcement } from '../../../api/messaging/announcements'
import type { PostContent } from '../../../api/messaging/community'
import { timeText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { store } from '../../../server/messaging/announcements/records'

export async function fillAnnouncements(change: Acting) {
  const { sql } = change
  for (let id = 100; id < 400; id++)
    await sql`insert into members (company, user_id, name, role) values (9, ${id}, ${`同事${id}`}, 'staff')`
  const text = '各位同事：设备定于周六检修，期间相关工序暂停。'.repeat(8)
  const common = {
    type: '通知',
    body: text,
    scope: '全员',
    by: '同事100',
    byId: 100,
    at: timeText(),
  } as const
  for (let id = 1; id <= 500; id++) {
    const own: Announcement = {
      ...common,
      id,
      title: `通知 ${id}`,
      top: false,
      needRead: true,
      files: [],
      st: 'published',
    }
    await store(change, own)
    await sql`insert into announcement_reads (company, announcement, user_id, name, place)
      select company, ${id}, user_id, name, user_id from members where company = 9 and user_id < ${id > 495 ? 0 : 390}`
  }
  const post: PostContent = { name: '同事100', at: timeText(), text, files: [] }
  for (let id = 1; id <= 5000; id++) {
    await sql`insert into posts (company, id, user_id, sec, dept, top, data)
      values (9, ${id}, 100, '技术交流', '生产部', 0, ${JSON.stringify(post)})`
  }
}
