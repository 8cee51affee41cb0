import { type Static, Type } from '@sinclair/typebox'

export const AuditEntries = Type.Object({
  entries: Type.Array(
    Type.Object({
      /** By the device's clock. */
      at: Type.String({ maxLength: 40 }),
      action: Type.String({ maxLength: 100 }),
      detail: Type.String({ maxLength: 2000 }),
    }),
    { maxItems: 500 },
  ),
})
export type AuditEntries = Static<typeof AuditEntries>

export interface AuditEntry {
  /** By the back end's clock. */
  at: string
  by: string
  action: string
  detail: string
  /** Set where a device reported the entry, which the back end can't check: the time that the device gave. */
  deviceAt?: string | null
}

export interface AuditLogApi {
  /** Administrators see the company's entries, everyone else their own. `?newest=`: so many of the back end's, and of devices'. */
  'GET /audit/list': { data: AuditEntry[] }
  'POST /audit/add': { body: AuditEntries; data: null }
}
