import { type Static, Type } from '@sinclair/typebox'

/** A notice from a device. It arrives under its sender's name; what the system itself tells goes through `notify`. */
export const NewNotice = Type.Object({
  /** The user id of the member it is for, or the name where the device knows no more; empty for everyone. */
  to: Type.Union([Type.Integer(), Type.String({ maxLength: 50 })], { title: '接收人' }),
  title: Type.String({ maxLength: 200 }),
  body: Type.String({ maxLength: 2000 }),
  category: Type.String({ maxLength: 30 }),
})
export type NewNotice = Static<typeof NewNotice>

export interface ServerNotice {
  id: number
  /** A `NoticeKind`. An old notice may have one that no longer exists. */
  kind: string
  title: string
  content: string
  /** The key of the one record that the notice speaks of. */
  record?: string | null
  created_at: string
  is_read: boolean
}

export const NoticeRead = Type.Object({
  id: Type.Optional(Type.Integer()),
  all: Type.Optional(Type.Literal(1)),
  /** Of all, only those of approvals. */
  of: Type.Optional(Type.Literal('approvals')),
})
export type NoticeRead = Static<typeof NoticeRead>

export interface NoticesApi {
  /**
   * The unread ones first, then the newest; `more` tells that there are others. `?of=approvals`: only notices of
   * `APPROVAL_KINDS`, also in the count.
   */
  'GET /notice/list': { data: { list: ServerNotice[]; unread: number; more?: boolean } }
  'POST /notice/read': { body: NoticeRead; data: null }
  'POST /notice/push': { body: NewNotice; data: null }
}
