/*
 * Joins the endpoint maps for doors, attendance and visits, so `GET /park/access/doors` looks up
 * to data of `Door[]`.
 */
import type { AttendanceApi } from './attendance'
import type { AccessDemoApi, DoorsApi, IntegrationApi, PersonsApi } from './doors'
import type { EscalationApi, InvitationsApi, VisitorsApi } from './visitors'

export interface AccessApi
  extends
    DoorsApi,
    PersonsApi,
    IntegrationApi,
    AccessDemoApi,
    AttendanceApi,
    VisitorsApi,
    InvitationsApi,
    EscalationApi {}
