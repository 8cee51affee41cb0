import { ANN_SCOPES } from '../../api/messaging/announcement-rules'
import type { Announcement } from '../../api/messaging/announcements'
import type { Upgrade } from '../base/upgrades'
import { departmentId } from '../org/department-ids'

/** Announcements and work logs once named their department, and now know it by its id. */
export const linkDepartments: Upgrade = async ({ sql, session: { company } }) => {
  const logs = await sql<{ dept: string }>`
    select distinct dept from work_logs where company = ${company} and dept_id = 0`
  for (const { dept } of logs)
    await sql`update work_logs set dept_id = ${await departmentId(sql, company, dept)}
      where company = ${company} and dept = ${dept} and dept_id = 0`
  const rows = await sql<{ id: number; data: string }>`
    select id, data from announcements where company = ${company}`
  for (const { id, data } of rows) {
    const announcement: Announcement = JSON.parse(data)
    const { scope, deptId } = announcement
    if (!scope || deptId || ANN_SCOPES.some((each) => each === scope)) continue
    const linked = { ...announcement, deptId: await departmentId(sql, company, scope) }
    await sql`update announcements set data = ${JSON.stringify(linked)} where company = ${company} and id = ${id}`
  }
}
