import { type Static, Type } from '@sinclair/typebox'

export const NewNotice = Type.Object({
  /** Display name of the member it is for; empty for everyone. */
  to: Type.String({ maxLength: 50 }),
  title: Type.String({ maxLength: 200 }),
  body: Type.String({ maxLength: 2000 }),
  category: Type.String({ maxLength: 30 }),
})
export type NewNotice = Static<typeof NewNotice>

export interface ServerNotice {
  id: number
  kind: string
  title: string
  content: string
  created_at: string
  is_read: boolean
}

export const NoticeRead = Type.Object({
  id: Type.Optional(Type.Integer()),
  all: Type.Optional(Type.Literal(1)),
})
export type NoticeRead = Static<typeof NoticeRead>

export const AuditEntries = Type.Object({
  entries: Type.Array(
    Type.Object({
      at: Type.String({ maxLength: 40 }),
      action: Type.String({ maxLength: 100 }),
      detail: Type.String({ maxLength: 2000 }),
    }),
    { maxItems: 500 },
  ),
})
export type AuditEntries = Static<typeof AuditEntries>

export interface AuditEntry {
  at: string
  by: string
  action: string
  detail: string
}

export interface NoticesApi {
  'GET /notice/list': { data: { list: ServerNotice[]; unread: number } }
  'POST /notice/read': { body: NoticeRead; data: null }
  'POST /notice/push': { body: NewNotice; data: null }
  /** Administrators see the company's entries, everyone else their own. */
  'GET /audit/list': { data: AuditEntry[] }
  'POST /audit/add': { body: AuditEntries; data: null }
}
