/** The company's log of what was done, as its people read it, and what their devices add. */
import { mayUse, RUNS_COMPANY } from '../../../api/rights'
import { MOST_IN_WINDOW } from '../../../api/lists'
import { AuditEntries, type AuditEntry, type AuditLogApi } from '../../../api/org/audit-log'
import { auditFrom, type Endpoints } from '../../base/endpoints'
import { limitOf } from '../../base/input'

export const auditLog: Endpoints<AuditLogApi> = {
  // The back end's entries and the devices' have so many places each. The devices' places go round the people, newest
  // first, so that one person's flood pushes out only that person's older entries.
  'GET /audit/list': {
    right: 'member',
    run({ json, session }, query) {
      const { company, user } = session
      const seesAll = mayUse(session, RUNS_COMPANY)
      const newest = limitOf(query.newest, MOST_IN_WINDOW, 1000)
      return json<AuditEntry>`
        select at, name as "by", action, detail, device_at as "deviceAt" from audit_log
        where company = ${company} and id in (
          select id from (
            select id from audit_log
            where company = ${company} and device_at is null and (user_id = ${user} or ${seesAll} = 1)
            order by id desc limit ${newest}) of_back_end
          union all
          select id from (
            select id, row_number() over (partition by user_id order by id desc) as turn from audit_log
            where company = ${company} and device_at is not null and (user_id = ${user} or ${seesAll} = 1)
            order by turn, id desc limit ${newest}) of_devices)
        order by id desc`
    },
  },

  'POST /audit/add': {
    right: 'member',
    body: AuditEntries,
    async run(change, { entries }) {
      for (const { at, action, detail } of entries) await auditFrom(change, action, detail, at)
    },
  },
}
