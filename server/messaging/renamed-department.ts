import type { Announcement } from '../../api/messaging/announcements'
import type { Sql } from '../base/database'

/** A renamed department is still addressed by its announcements, and still reads its work logs. */
export async function followRenamedDepartment(sql: Sql, company: number, from: string, to: string) {
  await sql`update work_logs set dept = ${to} where company = ${company} and dept = ${from}`
  const rows = await sql<{
    id: number
    data: string
  }>`select id, data from announcements where company = ${company}`
  for (const { id, data } of rows) {
    const announcement: Announcement = JSON.parse(data)
    if (announcement.scope !== from) continue
    await sql`update announcements set data = ${JSON.stringify({ ...announcement, scope: to })}
      where company = ${company} and id = ${id}`
  }
}
