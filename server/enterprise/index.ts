/** Profiles and their verification, what is copied from DingTalk, and the service-provider centre. */
import type { EnterpriseApi } from '../../api/enterprise'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { decisions, waitingCases } from './decisions'
import { dingTalk, dingTalkTables, oldDingPunches } from './dingtalk'
import { profiles } from './profiles'
import { providerAccounts } from './providers/accounts'
import { leadsTables, leadsFlow } from './providers/lead-records'
import { leads } from './providers/leads'
import { expiredProviderSessions, providersTables } from './providers/sellers'
import { providerStaff } from './providers/staff'
import { verification, verificationTables } from './verification'

/**
 * Joins seven endpoint groups into one map typed by EnterpriseApi. Modules with storage of their
 * own also hand in their table statements here, and some a job: oldDingPunches deletes punches
 * older than seven days, the same span that the attendance list reads. Profiles adds endpoints
 * alone, as it works on company, member and employee rows.
 */
export const enterprise: Subsystem<EnterpriseApi> = {
  endpoints: joined(profiles, verification, decisions, dingTalk, providerAccounts, leads, providerStaff),
  tables: {
    verification: verificationTables,
    dingTalk: dingTalkTables,
    providers: providersTables,
    providerLeads: leadsTables,
  },
  waiting: [waitingCases],
  jobs: { leadsFlow, expiredProviderSessions, oldDingPunches },
}
