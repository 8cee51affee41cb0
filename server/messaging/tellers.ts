/** What the workbench hears about notices. */
import type { Reminder } from '../../api/workbench/workbench'
import type { Teller } from '../base/subsystem'

export const unreadNotices: Teller<Reminder> = {
  right: 'member',
  async tell(sql, { company, user }) {
    const [count] = await sql<{ unread: number }>`
    select count(*) as unread from notices where company = ${company} and user_id = ${user} and is_read = 0`
    if (!count?.unread) return undefined
    const newest = await sql<{ title: string }>`
    select title from notices where company = ${company} and user_id = ${user} and is_read = 0
    order by id desc limit 2`
    return {
      icon: '🔔',
      title: `${count.unread} 条未读通知`,
      lines: newest.map(({ title }) => title),
      view: 'msg',
    }
  },
}
