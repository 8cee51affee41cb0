/**
 * What two devices tell each other over the socket `/ws/call?token=…&page=…` to set up a call. Sound and picture
 * never pass through it. `page` is a random text that tells one open page of a user from the others, and stays the
 * same when that page connects again.
 */

import type { ServerNotice } from '../messaging/notices'
import type { ById } from '../schemas'

export type CallMode = 'audio' | 'video'

export interface Description {
  type: 'offer' | 'answer'
  sdp: string
}

export interface Candidate {
  candidate?: string
  sdpMid?: string | null
  sdpMLineIndex?: number | null
  usernameFragment?: string | null
}

/** The messages of a call between two people, without their addresses. */
export type CallSignal =
  | { t: 'call' | 'accept'; mode: CallMode }
  | { t: 'reject' | 'busy' | 'hangup' }
  | { t: 'sdp'; sdp: Description }
  | { t: 'ice'; cand: Candidate }

/** The messages between two members of a voice room, without their addresses. */
export type RoomSignal = { t: 'room-sdp'; sdp: Description } | { t: 'room-ice'; cand: Candidate }

/** From a device to the back end. */
export type Sent =
  | (CallSignal & { to: number; callId: string })
  | (RoomSignal & { to: number })
  | { t: 'room-join'; roomId: string }
  | { t: 'room-leave' }

/** The back end names the sender by the socket's session, whatever the message said. */
interface Sender {
  from: number
  fromName?: string
}

export type CallNews = (
  | CallSignal
  | { t: 'offline' }
  /** Another device of this user has answered the call. */
  | { t: 'taken' }
) &
  Sender & { callId: string }

export type RoomNews =
  | (RoomSignal & Sender)
  | { t: 'room-joined'; me: number; members: { uid: number; name: string }[]; max: number }
  | { t: 'room-new'; uid: number; name: string }
  /** With the user's own id: the seat has gone to another of their devices. */
  | { t: 'room-left'; uid: number }
  | { t: 'room-full' }

/**
 * Something that can't wait until the user looks at their notices: the gravest, how many others are unread, and the id of
 * the newest of them all.
 */
export type UrgentNews = { t: 'urgent'; others: number; newest: number } & Pick<
  ServerNotice,
  'id' | 'title' | 'content' | 'record'
>

/** From the back end to a device. */
export type News = { t: 'ready' } | CallNews | RoomNews | UrgentNews

export const ROOM_SEATS = 6

/** The code with which the back end closes a socket whose session has ended. */
export const SIGNED_OUT = 4001

export interface IceServer {
  urls: string
  username?: string
  credential?: string
}

/** A call with a colleague that has ended, as one of the two sees it. */
export interface CallRecord {
  id: number
  /** The colleague's user id, and their name today. */
  peer: number
  name: string
  mode: CallMode
  /** Seconds of talk. */
  dur: number
  /** When it ended: YYYY-MM-DD HH:MM. */
  at: string
  /** It was never answered. */
  missed: boolean
}

export interface CallHistoryApi {
  /** The newest hundred. */
  'GET /call/records': { data: CallRecord[] }
  /** Deletes the caller's own record; the colleague keeps theirs. */
  'POST /call/records/del': { body: ById; data: null }
}

export interface CallsApi {
  /** The STUN and TURN servers. The TURN credential holds for an hour. */
  'GET /call/ice': { data: IceServer[] }
}
