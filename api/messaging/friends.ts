import { type Static, Type } from '@sinclair/typebox'
import { type ById, Filled, Text } from '../schemas'

/** The scanned code goes along, so that nobody can be asked by a guessed user id. */
export const FriendRequest = Type.Object({ uid: Type.Integer(), code: Text('好友码', 60) })
export const FriendMessage = Type.Object({ fid: Type.Integer(), content: Filled('消息', 20_000) })

export interface FriendCard {
  id: number
  name: string
  company: string
  dept: string
  pos: string
  realname?: boolean
}

export interface Friend extends Pick<FriendCard, 'name' | 'company' | 'realname'> {
  fid: number
  lastMsg: string | null
  unread: number
}

export type Relation = 'friend' | 'sent' | 'incoming' | 'other'

export interface FriendsApi {
  'GET /friend/list': {
    data: { requests: { reqId: number; name: string; company: string }[]; friends: Friend[] }
  }
  /** The caller's card in this company. Its code is "LYUID-" and random digits. */
  'GET /friend/qr': { data: FriendCard & { code: string } }
  /** `?code=` */
  'GET /friend/lookup': { data: FriendCard & { relation: Relation } }
  'POST /friend/add': { body: Static<typeof FriendRequest>; data: { mutual: boolean } }
  'POST /friend/accept': { body: ById; data: null }
  'POST /friend/reject': { body: ById; data: null }
  /** `?fid=&most=`: the newest messages, oldest first. Reading marks them as seen. */
  'GET /friend/msgs': { data: { me: number; msgs: { id: number; from_uid: number; content: string }[] } }
  'POST /friend/msg': { body: Static<typeof FriendMessage>; data: null }
}
