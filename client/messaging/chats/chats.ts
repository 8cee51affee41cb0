/** The chats of the user, newest first, as this device keeps them. */
import { drawAgain } from '../../kit/following'
import { directKey, peerIn } from '../../../api/messaging/chat-keys'
import type { CorpMember } from '../../../api/messaging/chats'
import { nowHM } from '../../kit/dates'
import { device } from '../../shell/storage/device'
import { onReload, refill } from '../../shell/storage/lists'
import { opened } from '../../shell/routing/openings'
import { isOpen, show } from '../../shell/routing/routing'
import { type Message, ownerKey, STORE, writtenAt } from './messages'

export interface Chat {
  id: string
  name: string
  /** As the list shows it: a chat of two, a group, or a department's group. */
  type: '单聊' | '群聊' | '部门'
  members: number
  unread: number
  /** The last message in a line, and when it came. */
  last: string
  time: string
  ts?: number
  color: string
  pinned?: boolean
  muted?: boolean
  /** Somebody has mentioned the user: in the message with this id, where the back end has it. */
  atMe?: boolean | number
  /** What the user has begun to write. */
  draft?: string
  /** Under which key the back end carries it. */
  ckey?: string
  /** Up to which change of the chat the device has its messages. */
  next?: number
  /** Up to which change the user has read here, until the back end has heard of it. */
  readTo?: number
  /** The time of the newest message that came from the back end, by the back end's clock. */
  lastAt?: number
  /** A message waits for the network. */
  waiting?: boolean
  /** The ids of messages that were deleted on this device: the back end still has them. */
  deleted?: number[]
  /** Who belongs to one of the demonstration's groups (`demo-groups.ts`), once this device has changed that. */
  membership?: Membership
}

export const CHATS: Chat[] = []

/** The members of the company: with each of them the user can have a chat. */
export const COLLEAGUES: CorpMember[] = []

export interface Membership {
  owner: string
  admin: string[]
  members: string[]
}

interface Stored {
  chats: Chat[]
  colleagues: CorpMember[]
}

let loading: Promise<void> | undefined
onReload(() => {
  refill(CHATS, [])
  refill(COLLEAGUES, [])
  loading = undefined
})

/** Loads what the device has kept; the first screen of the page that needs it asks. */
export function loadChats() {
  return (loading ??= load())
}

async function load() {
  const stored = (await STORE.get(ownerKey()).catch(() => undefined)) as Stored | undefined
  const loadedIds = new Set(CHATS.map(({ id }) => id))
  if (Array.isArray(stored?.chats)) CHATS.push(...stored.chats.filter(({ id }) => !loadedIds.has(id)))
  else {
    await (await import('./demo-traffic')).beginDemoChats()
    void saveChats()
  }
  if (Array.isArray(stored?.colleagues) && !COLLEAGUES.length) refill(COLLEAGUES, stored.colleagues)
}

/** The chats are few and small, so they are stored together. */
export async function saveChats() {
  const loaded = loadChats()
  await loaded
  // The lists have begun anew meanwhile: what is stored isn't overwritten by an empty one.
  if (loaded !== loading) return false
  windows.postMessage([ownerKey(), CHATS])
  return STORE.put([ownerKey(), { chats: CHATS, colleagues: COLLEAGUES } satisfies Stored])
}

/** The user's windows of one browser hold the same chats: none stores an older draft or pin over a newer one. */
const windows = new BroadcastChannel('ly_chats')
windows.addEventListener('message', ({ data: [owner, chats] }: MessageEvent<[string, Chat[]]>) => {
  if (owner !== ownerKey()) return
  const updated = chats.map((given) => {
    const chat = CHATS.find(({ id }) => id === given.id)
    if (!chat) return given
    const { next, waiting, draft } = chat
    // Each window has its own messages, and who is writing here goes on.
    Object.assign(chat, given, { next, waiting })
    if (chat === chatOnScreen() && document.hasFocus()) chat.draft = draft
    return chat
  })
  refill(CHATS, updated)
  drawAgain()
})

const COLOURS = ['#2563eb', '#0891b2', '#7c3aed', '#c2410c', '#15803d', '#be185d', '#4f46e5', '#a16207']

/** The same colour for the same name, on every device. */
export function colourOf(name: string) {
  const sum = [...name].reduce((sum, letter) => sum * 31 + letter.codePointAt(0)!, 7)
  return COLOURS[Math.abs(sum) % COLOURS.length]!
}

export const keyWith = (peer: number) => directKey(myId(), peer)

/** The user id of the other one in a chat of two. */
export const peerOf = ({ ckey = '' }: Pick<Chat, 'ckey'>) => peerIn(ckey, myId()) || undefined

/** The chat with a colleague; begun when there is none. The user id tells two of one name apart. */
export function directChat(name: string, peer?: number): Chat {
  const ckey = peer === undefined || peer === myId() ? undefined : keyWith(peer)
  const byName = CHATS.find((chat) => chat.type === '单聊' && chat.name === name)
  const existing = ckey ? CHATS.find((chat) => chat.ckey === ckey) : byName
  if (existing) return existing
  if (byName && !byName.ckey) return Object.assign(byName, { ckey })
  const chat: Chat = {
    id: byName ? ckey! : `dm_${name}`,
    name,
    type: '单聊',
    members: 2,
    unread: 0,
    last: '',
    time: nowHM(),
    color: colourOf(name),
    ckey,
  }
  CHATS.unshift(chat)
  return chat
}

export function companyChat(): Chat {
  const existing = CHATS.find(({ id }) => id === 'all')
  if (existing) return existing
  const name = '全员群'
  const members = COLLEAGUES.length
  const chat: Chat = {
    id: 'all',
    ckey: 'all',
    name,
    type: '群聊',
    members,
    unread: 0,
    last: '',
    time: '',
    color: colourOf(name),
  }
  CHATS.unshift(chat)
  return chat
}

/** Opens a chat at its end, at the message that mentions the user, or at one that a search has found. */
export async function openChat(id: string, sought?: Sought) {
  if (id === 'approval') return show('vApprovalChat')
  await loadChats()
  const chat = CHATS.find((each) => each.id === id)
  if (!chat) return
  sought ??= mentionIn(chat)
  markRead(chat)
  return show('renderChat', id, sought)
}

export function chatOnScreen(): Chat | undefined {
  const [open] = isOpen('renderChat', 'vCorpChat') ? opened().step.values : []
  return CHATS.find(({ id }) => id === open)
}

/** What was found may not be among the messages that the device has. */
export type Sought = Pick<Message, 'id'>

export const mentionIn = ({ atMe }: Chat): Sought | undefined =>
  typeof atMe === 'number' ? { id: atMe } : undefined

export function markRead(chat: Chat) {
  if (chat.unread) chat.readTo = chat.next
  chat.unread = 0
  chat.atMe = false
  void saveChats()
}

/** A message came or went: the chat shows it in its line, and stands first. */
export function touchChat(chat: Chat, last: string, ts = Date.now()) {
  Object.assign(chat, { last, ...writtenAt(ts) })
  const at = CHATS.indexOf(chat)
  if (at > 0) CHATS.unshift(...CHATS.splice(at, 1))
}

/** The signed-in user's id on the back end, also without a network. */
export function myId() {
  return device.read<{ id?: number }>('ly_user', {}).id ?? 0
}
