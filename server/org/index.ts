/** The company's people: employee records, departments, members, and how they join. */
import type { OrgApi } from '../../api/org'
import type { Endpoints } from '../base/endpoints'
import { departments, departmentsTables } from './departments'
import { employees, employeesTables } from './employees'
import { invitations, invitationsTables } from './invitations'
import { members } from './members'

export const orgTables = [...employeesTables, ...departmentsTables, ...invitationsTables]

export const org: Endpoints<OrgApi> = {
  ...employees,
  ...departments,
  ...members,
  ...invitations,

  'GET /perm/my': {
    right: 'member',
    async run({ sql, session }) {
      const [role] = await sql<{ name: string }>`
        select r.name from members m join roles r on r.company = m.company and r.id = m.role_id
        where m.company = ${session.company} and m.user_id = ${session.user}`
      return {
        perms: session.perms,
        isOwner: session.owner,
        roleName: session.owner ? '主管理员' : (role?.name ?? ''),
      }
    },
  },
}
