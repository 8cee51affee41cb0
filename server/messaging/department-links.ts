import { ANNOUNCEMENT_SCOPES } from '../../api/messaging/announcement-rules'
import type { Announcement } from '../../api/messaging/announcements'
import type { InCompany } from '../base/lists'
import type { Upgrade } from '../base/upgrades'
import { departmentId } from '../org/department-ids'
import { onDepartmentsJoined } from '../org/departments'

/** Announcements and work logs once named their department, and now know it by its id. */
export const linkDepartments: Upgrade = async ({ sql, session: { company } }) => {
  const logs = await sql<{ dept: string }>`
    select distinct dept from work_logs where company = ${company} and dept_id = 0`
  for (const { dept } of logs)
    await sql`update work_logs set dept_id = ${await departmentId(sql, company, dept)}
      where company = ${company} and dept = ${dept} and dept_id = 0`
  await renewAnnouncements({ sql, session: { company } }, async (announcement) => {
    const { scope, deptId } = announcement
    if (!scope || deptId || ANNOUNCEMENT_SCOPES.some((each) => each === scope)) return undefined
    return { ...announcement, deptId: await departmentId(sql, company, scope) }
  })
}

onDepartmentsJoined(async (change, gone, into) => {
  const { sql, session } = change
  await sql`update work_logs set dept_id = ${into} where company = ${session.company} and dept_id = ${gone}`
  await renewAnnouncements(change, async (each) =>
    each.deptId === gone ? { ...each, deptId: into } : undefined,
  )
})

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
