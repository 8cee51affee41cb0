import { type Static, Type } from '@sinclair/typebox'

/** What a message holds beside its text. Who can't show it shows the text. */
export const MessageMore = Type.Object(
  {
    /** Names mentioned in the text. */
    at: Type.Optional(Type.Array(Type.String({ maxLength: 50 }), { maxItems: 500 })),
    /** Latitude and longitude, or the name of a place. */
    loc: Type.Optional(
      Type.Union([Type.Tuple([Type.Number(), Type.Number()]), Type.String({ maxLength: 200 })]),
    ),
    code: Type.Optional(
      Type.Object({ lang: Type.String({ maxLength: 50 }), text: Type.String({ maxLength: 100_000 }) }),
    ),
    /** A voice message's length in seconds, and its transcript. The recording is its `file`. */
    voice: Type.Optional(Type.Integer({ minimum: 1, maximum: 86_400 })),
    txt: Type.Optional(Type.String({ maxLength: 20_000 })),
    /** A stored file. */
    file: Type.Optional(
      Type.Object({
        name: Type.String({ minLength: 1, maxLength: 200 }),
        size: Type.String({ maxLength: 30 }),
        ext: Type.String({ maxLength: 200 }),
        kind: Type.Union([Type.Literal('image'), Type.Literal('video'), Type.Literal('file')]),
        url: Type.String({ pattern: '^/api/files/[\\w-]+$' }),
      }),
    ),
  },
  { additionalProperties: false },
)
export type MessageMore = Static<typeof MessageMore>

export const NewMessage = Type.Object({
  ckey: Type.String({ maxLength: 60 }),
  content: Type.String({ minLength: 1, maxLength: 20_000, title: '消息' }),
  more: Type.Optional(MessageMore),
})
export type NewMessage = Static<typeof NewMessage>

export const OneChat = Type.Object({ ckey: Type.String({ maxLength: 60 }) })
export type OneChat = Static<typeof OneChat>

export const OneMessage = Type.Object({ ckey: Type.String({ maxLength: 60 }), id: Type.Integer() })
export type OneMessage = Static<typeof OneMessage>

export interface CorpChat {
  /** See `chat-keys.ts`. */
  ckey: string
  name: string
  ctype: 'group' | 'direct'
  /** The other person of a direct chat, else 0. */
  peerUid: number
  members: number
  last: string
  /** Who wrote the last message, and when. */
  lastUid: number
  lastName: string
  lastAt: number
  unread: number
  /** Rises with each message and each recall. */
  changes: number
}

export interface CorpMember {
  id: number
  name: string
  pos: string
}

export interface CorpMessage {
  /** Rises within its chat. */
  id: number
  from_uid: number
  from_name: string
  /** Empty when it was recalled. */
  content: string
  at: number
  more?: MessageMore
  /** The key of the request that brought it. The sender's device knows its own message by this. */
  once?: string
  recalled?: true
}

export interface ChatsApi {
  /**
   * `since=` names the `stamp` of the last reply: while nothing has changed, the answer is null, and while nobody has
   * joined or left, it has no members.
   */
  'GET /corp/chats': {
    data: { me: number; chats: CorpChat[]; members?: CorpMember[]; stamp: string } | null
  }
  /**
   * The newest messages of a chat, oldest first; `after=` asks for what is new or changed since the last reply's
   * `next`, `before=` for those before a message. Reading marks them as seen; `seen=` says up to which change, 0 for none.
   */
  'GET /corp/msgs': {
    data: {
      me: number
      msgs: CorpMessage[]
      /** What the next `after` is; `more` when there is more to ask for at once. */
      next: number
      more: boolean
      /** Up to which message the caller had read before. */
      seen: number
      /** Up to which message each of the others has read. */
      readers: number[]
      /** After which message each of them came into the chat, in the same order. */
      joined?: number[]
    }
  }
  /** `?q=`: the newest messages that hold the text, or a file of that name, in all chats of the caller. */
  'GET /corp/search': { data: (CorpMessage & { ckey: string })[] }
  'POST /corp/msg': { body: NewMessage; data: { id: number; at: number } }
  /** Takes the caller's own message back. */
  'POST /corp/recall': { body: OneMessage; data: null }
  /** Empties the chat for the caller alone; it is listed again with the next message. */
  'POST /corp/clear': { body: OneChat; data: null }
}
