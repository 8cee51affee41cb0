import { type Static, Type } from '@sinclair/typebox'
import { OneOf } from '../schemas'
import { type CorpMessage, OneMessage } from './chats'

export const Forward = Type.Object({ ...OneMessage.properties, to: Type.String({ maxLength: 60 }) })

export const Remind = Type.Object({
  ...OneMessage.properties,
  /** `quick` is the in-app reminder of the chat's banner. */
  way: OneOf('提醒方式', ['quick', 'app', 'sms', 'tel']),
  /** How many were reminded of this message before: the next ones have their turn. */
  skip: Type.Integer({ minimum: 0, maximum: 1e6 }),
})
export type Remind = Static<typeof Remind>

export const Reach = Type.Object({
  ...OneMessage.properties,
  uid: Type.Integer(),
  way: OneOf('提醒方式', ['sms', 'tel']),
})

export const Speech = Type.Object({
  /** A WAV file of 16 kHz, one channel and 16 bits, in Base64. */
  audio: Type.String({ minLength: 1, title: '语音' }),
})

export interface Reader {
  id: number
  name: string
}

export interface GroupMember {
  /** The user id. The demonstration's groups hold people who have none. */
  id?: number
  name: string
  dept: string
  pos: string
  role: 'owner' | 'admin' | 'member'
}

export interface ChatToolsApi {
  'GET /corp/members': { data: GroupMember[] }
  /** `?ckey=`: the chat's messages that carry a file, oldest first. */
  'GET /corp/files': { data: Pick<CorpMessage, 'id' | 'at' | 'more'>[] }
  /** Sends a message on as a new one of the caller's. A file is copied, so that it outlives a recall of the first. */
  'POST /corp/forward': { body: Static<typeof Forward>; data: null }
  /** `?ckey=&id=`: who has read the caller's own message. In a group, the caller is among the readers. */
  'GET /corp/readers': { data: { read: Reader[]; unread: Reader[] } }
  /** Sends a notice to at most six of those who haven't read. `unread` counts all who haven't. */
  'POST /corp/remind': { body: Remind; data: { people: Reader[]; unread: number } }
  /** Reminds one person by SMS or by a call. The back end knows the number. */
  'POST /corp/remind/phone': { body: Static<typeof Reach>; data: 'reached' | 'noPhone' | 'notConfigured' }
}

export interface SpeechApi {
  'POST /asr': { body: Static<typeof Speech>; data: null; beside: { text: string } }
}
