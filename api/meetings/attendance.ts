/** Who comes to a meeting: replies, invitations and the check-in. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Flag, Id, OneOf, Text } from '../schemas'
import { type Decision, Ids } from './fields'

export const NewReply = Type.Object({
  session_id: Id,
  status: OneOf('出席', ['ok', 'delegate']),
  delegate_name: Text('代会人姓名', 30),
})
export const Invitation = Type.Object({ session_id: Id, user_ids: Ids })
export const CheckinSwitch = Type.Object({ session_id: Id, on: Flag })
export const DoorLink = Type.Object({ session_id: Id, door_id: Id })

type ReplyStatus = 'ok' | 'delegate' | 'none'

/** Only the host is told of the others' replies and of the invitations. */
export interface Replies {
  is_host: boolean
  stats: Record<ReplyStatus, number>
  list: { name: string; status: ReplyStatus; delegate_name: string }[]
  invites: { id: number; from_name: string; to_name: string }[]
  me_in: boolean
  my_status: ReplyStatus
  my_delegate: string
}

export interface Checkins {
  is_host: boolean
  checkin_on: boolean
  /** The check-in page, as a path on the system's own address. Only the host gets it, and only while it is open. */
  url: string
  door_id: number
  door_name: string
  stats: { done: number; total: number }
  list: { name: string; done: boolean; at: string; way: 'face' | 'scan' }[]
}

export interface Door {
  id: number
  name: string
  location: string
}

/** What the page behind the QR code shows. */
export interface CheckinSheet {
  title: string
  start_at: string
  location: string
  list: {
    id: number
    name: string
    /** When the person checked in; empty until then. */
    at: string
    seats: { item: string; label: string }[]
  }[]
}

export interface RepliesApi {
  /** `?session_id=` */
  'GET /meet/session/replies': { data: Replies }
  'POST /meet/session/reply': { body: Static<typeof NewReply>; data: null }
  'POST /meet/session/invite': { body: Static<typeof Invitation>; data: null }
  'POST /meet/session/invite/handle': { body: Static<typeof Decision>; data: null }
}

export interface CheckinsApi {
  /** `?session_id=` */
  'GET /meet/session/checkins': { data: Checkins }
  'POST /meet/session/checkin/open': { body: Static<typeof CheckinSwitch>; data: null }
  'POST /meet/session/door': { body: Static<typeof DoorLink>; data: null }
  'GET /meet/doors': { data: { list: Door[] } }
  /** The token in the QR code is the secret: attendees check in without signing in. */
  'GET /meet/checkin/:token': { open: true; data: CheckinSheet }
  'POST /meet/checkin/:token': { open: true; body: Static<typeof ById>; data: CheckinSheet }
}
