import type { Announcement } from '../../api/messaging/announcements'
import type { Hears } from '../base/hears'
import type { InCompany } from '../base/lists'

export const moveMessages: Hears['departmentsJoined'] = async (change, gone, into) => {
  const { sql, session } = change
  await sql`update work_logs set dept_id = ${into} where company = ${session.company} and dept_id = ${gone}`
  await renewAnnouncements(change, async (each) =>
    each.deptId === gone ? { ...each, deptId: into } : undefined,
  )
}

async function renewAnnouncements(
  { sql, session: { company } }: InCompany,
  renew: (announcement: Announcement) => Promise<Announcement | undefined>,
) {
  const rows = await sql<{ id: number; data: string }>`
    select id, data from announcements where company = ${company}`
  for (const { id, data } of rows) {
    const renewed = await renew(JSON.parse(data))
    if (renewed)
      await sql`update announcements set data = ${JSON.stringify(renewed)} where company = ${company} and id = ${id}`
  }
}
