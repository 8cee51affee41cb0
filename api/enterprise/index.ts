/*
 * Gathers the area's request maps into one interface; the same request declared with conflicting
 * types in two maps would not compile.
 */
import type { DecisionsApi } from './decisions'
import type { DingTalkApi } from './dingtalk'
import type { ProfilesApi } from './profiles'
import type { LeadsApi, ProviderAccountsApi, ProviderStaffApi } from './providers'
import type { VerificationApi } from './verification'

export interface EnterpriseApi
  extends
    ProfilesApi,
    VerificationApi,
    DecisionsApi,
    DingTalkApi,
    ProviderAccountsApi,
    LeadsApi,
    ProviderStaffApi {}
