/** What colleagues write, and what they have read, as it arrives. */
import { drawAgain } from '../../kit/following'
import type { CorpChat, CorpMessage } from '../../../api/messaging/chats'
import type { DataOf, Reply } from '../../../api/contract'
import { backendAddress } from '../../kit/backend'
import { toast } from '../../kit/page'
import { inTime } from '../../shell/requests/connections'
import { refill } from '../../shell/storage/lists'
import { may, state } from '../../shell/session/user'
import { apiGet, apiPost, hasEnded, sessionToken, settled } from '../../shell/requests/rest'
import { here, isOpen, show } from '../../shell/routing/routing'
import { updateBadge } from '../notices/badges'
import {
  type Chat,
  chatOnScreen,
  CHATS,
  loadChats,
  COLLEAGUES,
  colourOf,
  markRead,
  myId,
  openChat,
  saveChats,
  touchChat,
} from './chats'
import { deliver, firstReceipt, lastLine } from './delivery'
import {
  dropContent,
  deleteMessages,
  saveMessages,
  makeRecalled,
  type Message,
  MESSAGES,
  loadOlderMessages,
  openMessages,
  writtenAt,
} from './messages'
import { announceMessage } from './new-message'

/** How often to ask while the user looks at chats, and otherwise. */
const SOON = 5000
const LATER = 15_000

let timer: ReturnType<typeof setTimeout> | undefined
/** Counts the calls of `fetchNews`: only the newest sets the timer. */
let rounds = 0

/** Keeps in step with the back end from the start of the session on. */
export async function followMessages() {
  await loadChats()
  drawAgain()
  addEventListener('online', () => void fetchNews())
  document.addEventListener('visibilitychange', () => void fetchNews())
  await fetchNews()
}

/** Why the last request for the chats brought nothing: what is shown is what the device has kept. */
export let fault = ''

function noteFault<T extends Reply>(reply: T): T {
  fault = reply.ok ? '' : reply.offline ? '网络错误' : reply.msg || '加载失败'
  return reply
}

/** Asks at once, and from then on as often as the user needs it. */
export async function fetchNews() {
  clearTimeout(timer)
  timer = undefined
  const round = ++rounds
  if (!document.hidden && sessionToken() && !hasEnded() && may('chat.view')) {
    // A large file takes its time, and what colleagues write meanwhile is asked for all the same.
    void deliver()
    const chat = chatOnScreen()
    if (chat?.ckey) await fetchMessages(chat)
    // The open chat is asked for by itself; the others then wait a little longer.
    if (!chat || round % 6 === 1) await fetchChats()
  }
  if (round === rounds)
    timer = setTimeout(fetchNews, isOpen('vChatList', 'renderChat', 'vCorpChat') ? SOON : LATER)
}

/** The stamp of the last list of chats. */
let since = ''

export async function fetchChats() {
  await reportRead()
  const reply = noteFault(await inTime((signal) => apiGet(`/corp/chats?since=${since}`, signal)))
  if (!reply.ok || !reply.data) return
  const { chats, members, stamp } = reply.data
  if (members) refill(COLLEAGUES, members)
  const updated = chats.toReversed().map((given) => [given, updateChat(given)] as const)
  updateBadge()
  void saveChats()
  let isWhole = true
  for (const [{ changes, unread }, chat] of updated) {
    // What was read on another device can wait until its chat is opened.
    const isNew = changes > (chat.next ?? 0) && (unread || chat.next !== undefined)
    if (isNew && !(await fetchMessages(chat)).ok) isWhole = false
  }
  since = isWhole ? stamp : ''
}

/** Tells the back end what was read while it couldn't be reached, so that it doesn't count as unread again. */
async function reportRead() {
  for (const chat of CHATS) {
    const { ckey, readTo } = chat
    if (!ckey || !readTo) continue
    const query = `ckey=${encodeURIComponent(ckey)}&after=${readTo}&seen=${readTo}`
    const reply = await inTime((signal) => apiGet(`/corp/msgs?${query}`, signal))
    if (reply.ok && chat.readTo === readTo) chat.readTo = undefined
  }
}

/** Opens the chat that the back end carries under this key, or the list of chats where the user has none such. */
export async function openChatOf(ckey: string) {
  const findChat = () => CHATS.find((chat) => chat.ckey === ckey)
  await here(loadChats())
  if (!findChat()) await here(fetchChats())
  const chat = findChat()
  return chat ? openChat(chat.id) : show('vChatList')
}

/** Takes over what the back end says of a chat. */
function updateChat(given: CorpChat) {
  const { ckey, name, ctype, members, unread, lastAt } = given
  const isGroup = ctype === 'group'
  let chat =
    CHATS.find((each) => each.ckey === ckey) ??
    CHATS.find((each) => !each.ckey && (isGroup ? each.id === ckey : each.id === `dm_${name}`))
  if (!chat) {
    // Of two colleagues with one name, the second goes by the key.
    const isTaken = CHATS.some(({ id }) => id === `dm_${name}`)
    const id = isGroup || isTaken ? ckey : `dm_${name}`
    const type = isGroup ? '群聊' : '单聊'
    chat = { id, name, type, members, unread: 0, last: '', time: '', color: colourOf(name) }
    if (lastAt) CHATS.unshift(chat)
    else CHATS.push(chat)
  }
  Object.assign(chat, { ckey, name, members })
  // The device's own clock may run ahead, so it doesn't tell what is newer.
  if (lastAt && lastAt !== chat.lastAt && !chat.waiting) {
    touchChat(chat, lineOf(given), lastAt)
    chat.lastAt = lastAt
  }
  if (chat !== chatOnScreen()) chat.unread = unread
  if (!unread) chat.atMe = false
  return chat
}

function lineOf({ last, ctype, lastUid, lastName }: CorpChat) {
  return ctype === 'group' && lastUid !== myId() ? `${lastName}：${last}` : last
}

const fetching = new WeakMap<Chat, Promise<Reply>>()

/** Takes in what is new in a chat, one request after the other. On screen, it counts as read. */
export function fetchMessages(chat: Chat, isRead = false) {
  const fetched = (fetching.get(chat) ?? Promise.resolve()).then(() => fetchNew(chat, isRead))
  fetching.set(chat, fetched)
  return fetched
}

async function fetchNew(chat: Chat, isRead: boolean): Promise<Reply> {
  const list = await openMessages(chat.id)
  // Another window may have stored the chat without knowing that something waits in it.
  if (list.some(({ waits }) => waits)) chat.waiting = true
  const seen = isRead || (chat === chatOnScreen() && !document.hidden)
  for (;;) {
    const after = chat.next === undefined ? '' : `&after=${chat.next}`
    const reply = await inTime((signal) =>
      apiGet(`/corp/msgs?ckey=${encodeURIComponent(chat.ckey!)}${after}${seen ? '' : '&seen=0'}`, signal),
    )
    if (!reply.ok) return reply
    const { msgs, next, more, readers, seen: readBefore } = reply.data
    const { changed, arrived } = await enter(chat, list, msgs, !after)
    if (msgs.length || String(readers) !== readBy.get(chat))
      changed.push(...markReaders(chat, list, reply.data))
    readBy.set(chat, String(readers))
    const moved = chat.next !== next
    chat.next = next
    // What was read on another device is no news.
    const news = arrived.filter(({ id = 0 }) => id > readBefore)
    if (news.length) announce(chat, news)
    if (seen && chat.unread) markRead(chat)
    if (seen) chat.readTo = undefined
    if (changed.length) {
      drawAgain()
      await saveMessages(chat.id, ...changed)
    }
    // Save the position after the messages: if the page closes in between, it only fetches them again.
    if (moved) void saveChats()
    if (!after || !more) return reply
  }
}

/** Enters what is new into the chat's list, and brings up to date what stands there. `arrived` is what others wrote. */
async function enter(chat: Chat, list: Message[], msgs: CorpMessage[], isFirstLoad: boolean) {
  const changed: Message[] = []
  const arrived: Message[] = []
  for (const given of msgs) {
    if (chat.deleted?.includes(given.id)) continue
    const existing = await findMessage(chat, given)
    if (existing) {
      if (given.recalled) void dropContent(chat.id, existing)
      update(existing, given)
      changed.push(existing)
      continue
    }
    // What was taken back before this device had it is shown only among the messages of the first load.
    if (given.recalled && !isFirstLoad) continue
    const message = place(list, messageOf(given, chat))
    if (given.from_uid !== myId()) arrived.push(message)
    changed.push(message)
  }
  return { changed, arrived }
}

/** What the device already has of the message; a change to an old one is looked for among the old ones. */
async function findMessage(chat: Chat, { id, once, recalled }: CorpMessage) {
  for (;;) {
    const found = MESSAGES[chat.id]!.findLast((each) => each.id === id || (once && each.once === once))
    const oldest = MESSAGES[chat.id]!.find((each) => each.id)?.id ?? 0
    if (found || !recalled || id > oldest || !(await loadOlderMessages(chat.id))) return found
  }
}

/** Enters a message after those before it; what waits for the network stays last. */
function place(list: Message[], message: Message) {
  let at = list.length
  while (at && (list[at - 1]!.waits || (list[at - 1]!.id ?? 0) > message.id!)) at--
  list.splice(at, 0, message)
  return message
}

function messageOf(given: CorpMessage, chat: Chat): Message {
  const { id, from_uid, from_name, content, at, more = {}, once } = given
  const own = from_uid === myId()
  const { file, ...others } = more
  const message: Message = {
    ...others,
    n: own ? '我' : from_name,
    t: file || more.code ? '' : content,
    ...writtenAt(at),
    id,
    once,
  }
  if (file) message.file = { ...file, objUrl: backendAddress(file.url) }
  if (own) Object.assign(message, firstReceipt(chat))
  else message.uid = from_uid
  if (given.recalled) makeRecalled(message)
  return message
}

function update(message: Message, { id, at, recalled }: CorpMessage) {
  Object.assign(message, { id, ...writtenAt(at) })
  delete message.waits
  delete message.refused
  if (recalled) makeRecalled(message)
}

/** Up to where the others had read when the receipts were last brought up to date. */
const readBy = new WeakMap<Chat, string>()

/** Updates the receipts, newest first, and stops at a message that everyone has read: so have they the older ones. */
function markReaders({ type }: Chat, list: Message[], { readers, joined = [] }: DataOf<'GET /corp/msgs'>) {
  const changed: Message[] = []
  for (const message of list.toReversed()) {
    const { id, readN, total = 0 } = message
    if (readN === undefined || !id) continue
    if (readN >= total) break
    const addressed = readers.filter((_, at) => (joined[at] ?? 0) < id)
    const read = addressed.filter((seen) => seen >= id).length
    // A group waits neither for who has left it nor for who came later. Its sender counts as a reader.
    const now = type === '单聊' ? { readN: read, total } : { readN: read + 1, total: addressed.length + 1 }
    if (now.readN === readN && now.total === total) continue
    Object.assign(message, now)
    changed.push(message)
  }
  return changed
}

function announce(chat: Chat, arrived: Message[]) {
  const me = state.user.split('（')[0]!
  const newest = arrived.at(-1)!
  if (chat === chatOnScreen()) return
  const mention = arrived.find(({ at = [] }) => at.includes(me) || at.includes('所有人'))
  chat.atMe ||= mention && (mention.id ?? true)
  // What came before the page opened stands in the list, without a banner for each.
  if (since && !chat.muted && !isOpen('vChatList')) announceMessage(newest.n, lastLine(newest), chat.id)
}

/** Older messages from the device, else from the back end; false when these were all. */
export async function fetchOlder(chat: Chat): Promise<boolean> {
  if (await loadOlderMessages(chat.id)) return true
  const list = MESSAGES[chat.id] ?? []
  const first = list.find(({ id }) => id)
  const { ckey } = chat
  if (!ckey || !first) return false
  for (let before = first.id; ;) {
    const reply = await inTime((signal) =>
      apiGet(`/corp/msgs?ckey=${encodeURIComponent(ckey)}&before=${before}&seen=0`, signal),
    )
    if (!reply.ok || !reply.data.msgs.length) return false
    before = reply.data.msgs[0]!.id
    const older = reply.data.msgs
      .filter(({ id }) => !chat.deleted?.includes(id))
      .map((given) => messageOf(given, chat))
    if (!older.length) continue
    list.unshift(...older)
    markReaders(chat, older, reply.data)
    await saveMessages(chat.id, ...older)
    return true
  }
}

/** The back end's messages that hold the text, in the chats that this device lists. */
export async function findEverywhere(query: string) {
  const reply = await inTime((signal) => apiGet(`/corp/search?q=${encodeURIComponent(query)}`, signal))
  return reply.data?.flatMap(({ ckey, ...given }) => {
    const chat = CHATS.find((each) => each.ckey === ckey)
    return chat && !chat.deleted?.includes(given.id) ? [{ chat, message: messageOf(given, chat) }] : []
  })
}

/** Empties a chat for the user; false when it couldn't be, which is told. */
export async function clearChat(chat: Chat) {
  const { id, ckey } = chat
  const reply = ckey ? await settled(apiPost('/corp/clear', { ckey })) : undefined
  if (reply?.ok !== false && (await deleteMessages(id))) {
    chat.last = ''
    void saveChats()
    return true
  }
  toast(reply?.msg || '删除失败，请重试', false)
  return false
}
