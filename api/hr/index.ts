/*
 * Merges the HR areas' route maps into one type without adding routes of its own.
 */
import type { AssessmentsApi } from './assessments'
import type { AttendanceApi } from './attendance'
import type { DossiersApi } from './dossiers'
import type { PayrollApi } from './payroll'
import type { PunchRequestsApi } from './punch-requests'
import type { RequestsApi } from './requests'
import type { RosterApi } from './roster'
import type { StatisticsApi } from './statistics'

/**
 * With `extends`, two areas that declare one route with different types fail to compile; an
 * intersection would quietly combine them.
 */
export interface HrApi
  extends
    AssessmentsApi,
    AttendanceApi,
    DossiersApi,
    PayrollApi,
    PunchRequestsApi,
    RequestsApi,
    RosterApi,
    StatisticsApi {}
