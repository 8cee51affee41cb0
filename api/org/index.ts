/*
 * Joins the endpoint maps of this folder into one type keyed by method and path.
 */
import type { AccountsApi } from './accounts'
import type { AuditLogApi } from './audit-log'
import type { BackupsApi } from './backups'
import type { LeavingApi } from './leaving'
import type { DepartmentsApi, EmployeesApi, InvitationsApi, MembersApi } from './people'
import type { RolesApi } from './roles'

/**
 * Parents may declare the same key only with identical types.
 */
export interface OrgApi
  extends
    AccountsApi,
    AuditLogApi,
    BackupsApi,
    DepartmentsApi,
    EmployeesApi,
    InvitationsApi,
    LeavingApi,
    MembersApi,
    RolesApi {}
