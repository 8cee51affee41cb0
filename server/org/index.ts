/**
 * The company's people: employee records, departments, members, how they join and what they may do.
 *
 * A record that names a person keeps their user id, and passes to a colleague when they leave: write how with `dependOnPeople`,
 * and enter it as `personLeaves` in the `hears` of your subsystem. One that names a department keeps its id, and follows
 * `departmentsJoined` in the same place: two departments can become one, whose id it then takes.
 */
import { joined } from '../../api/joined'
import type { OrgApi } from '../../api/org'
import type { Subsystem } from '../base/subsystem'
import { accounts } from './accounts/accounts'
import { auditLog } from './protection/audit-log'
import { backups, backupsTables } from './protection/backups'
import { departmentsTables } from './department-ids'
import { departments, headDuty } from './departments'
import { employeesTables } from './employees'
import { expiredInviteCodes, expiredInvites, invitations, invitationsTables } from './accounts/invitations'
import { leaving } from './leaving'
import { saidFacts } from './upgrades'
import { orgLogTables } from './log'
import { members } from './accounts/members'
import { employees } from './employee-records'
import { roles, rolesTables } from './accounts/roles'
import { applicants, headCount, nobodyElse } from './todos'

export const org: Subsystem<OrgApi> = {
  endpoints: joined(
    employees,
    departments,
    members,
    invitations,
    accounts,
    roles,
    backups,
    leaving,
    auditLog,
  ),
  tables: {
    employees: employeesTables,
    departments: departmentsTables,
    invitations: invitationsTables,
    roles: rolesTables,
    orgLog: orgLogTables,
    backups: backupsTables,
  },
  upgrades: { saidFacts },
  jobs: { expiredInviteCodes, expiredInvites },
  waiting: [applicants],
  reminders: [nobodyElse],
  figures: [headCount],
  hears: {
    personLeaves: [headDuty],
  },
}
