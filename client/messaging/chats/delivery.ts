/** What the user writes, on its way to the colleagues. It shows at once, and waits where there is no network. */
import { drawAgain } from '../../kit/following'
import type { MessageMore } from '../../../api/messaging/chats'
import type { Reply } from '../../../api/contract'
import { inTime } from '../../shell/requests/connections'
import { isDemoCompany } from '../../shell/storage/lists'
import { unsaved } from '../../shell/storage/unsaved'
import { newKey } from '../../shell/requests/request-keys'
import { apiPost, hasEnded, sessionToken, postWithKey, settled } from '../../shell/requests/rest'
import { type Chat, CHATS, loadChats, COLLEAGUES, keyWith, myId, saveChats, touchChat } from './chats'
import {
  type Attachment,
  contentsRestored,
  type Message,
  MESSAGES,
  openMessages,
  writtenAt,
} from './messages'
import { uploadData } from '../uploads'
import { keepWritten } from './written'

/** Enters a message that the user has written, and sends it on its way. */
export function send(chat: Chat, said: Partial<Message>) {
  const message: Message = {
    n: '我',
    t: '',
    ...writtenAt(),
    ...firstReceipt(chat),
    ...said,
    once: newKey(),
    waits: true,
  }
  MESSAGES[chat.id]!.push(message)
  touchChat(chat, lastLine(message), message.ts)
  resend(chat, message)
}

/** Tries it again after a refusal. */
export function resend(chat: Chat, message: Message) {
  delete message.refused
  message.waits = chat.waiting = true
  drawAgain()
  void keepWritten(chat, message)
  void saveChats()
  void deliver()
}

/** Of two people, one has to read it; in a group, the sender is counted as a reader. */
export function firstReceipt({ type, members }: Chat) {
  return type === '单聊' ? { readN: 0, total: 1 } : { readN: 1, total: members }
}

export function lastLine({ t, code, file, voice }: Message) {
  if (voice) return `[语音] ${voice}"`
  if (code) return `[代码] ${code.text.replace(/\s+/g, ' ').slice(0, 20)}`
  return file ? `[文件] ${file.name}` : t
}

/** What the user leaves behind on signing out. */
export async function unsentText() {
  await loadChats()
  const lists = await Promise.all(CHATS.filter(({ waiting }) => waiting).map(({ id }) => openMessages(id)))
  const count = lists.flat().filter((message) => message.waits && !unsaved.has(message)).length
  return count ? `还有 ${count} 条消息未送达，你下次在本机登录后会继续发送。` : ''
}

const delivering = new Map<Chat, Promise<void>>()

/**
 * Delivers what waits: that of a chat in the order in which it was written, and no chat after the large file of another
 * one. Without a network it goes on waiting.
 */
export async function deliver() {
  await Promise.all(CHATS.filter(({ waiting }) => waiting).map(deliverIn))
}

function deliverIn(chat: Chat) {
  const going = delivering.get(chat) ?? deliverAll(chat).finally(() => delivering.delete(chat))
  delivering.set(chat, going)
  return going
}

async function deliverAll(chat: Chat) {
  for (;;) {
    const message = (await openMessages(chat.id)).find(({ waits }) => waits)
    if (!message) {
      delete chat.waiting
      return void saveChats()
    }
    const way = wayOf(chat)
    if (way === 'unknown') return
    if (way === 'carried' && !(await post(chat, message))) return
    if (way === 'nobody') message.refused = `${chat.name}还没有登录账号，收不到消息`
    // A note to oneself has no reader. Only the demonstration acts readers out.
    if (way === 'here' && sessionToken() && !isDemoCompany()) message.readN = message.total = undefined
    delete message.waits
    void keepWritten(chat, message)
    drawAgain()
  }
}

/** Where a chat's messages go: to the back end, nowhere (a chat with nobody else in it), or not at all. */
export function wayOf(chat: Chat): 'carried' | 'here' | 'unknown' | 'nobody' {
  // Who works on the device alone for a while has an account: their messages wait for the next sign-in.
  if (!sessionToken()) return myId() ? 'unknown' : 'here'
  if (!chat.ckey && chat.type === '单聊') {
    const peer = COLLEAGUES.find(({ name }) => name === chat.name)?.id
    if (peer === myId()) return 'here'
    if (peer) chat.ckey = keyWith(peer)
  }
  if (chat.ckey) return 'carried'
  if (!COLLEAGUES.length) return 'unknown'
  return isDemoCompany() ? 'here' : 'nobody'
}

/** False when there was no answer. */
async function post({ ckey = '' }: Chat, message: Message) {
  const { file, once = newKey() } = message
  if (file && !file.url) {
    // After a reload, the device gives the content back first.
    await contentsRestored()
    const stored = await upload(file, once)
    if (!stored.ok) return refuse(message, stored)
    file.url = stored.data.url
  }
  const said = { ckey, content: lastLine(message), more: moreOf(message) }
  const reply = await inTime((signal) => postWithKey(once, '/corp/msg', said, signal))
  if (!reply.ok) return refuse(message, reply)
  const { id, at } = reply.data
  // The device's own clock may be wrong.
  Object.assign(message, { id, ...writtenAt(at) })
  // Taken back while it was on its way.
  if (message.recalled) await settled(apiPost('/corp/recall', { ckey, id }))
  return true
}

function refuse(message: Message, { offline, msg }: { offline?: boolean; msg?: string }) {
  if (offline || hasEnded()) return false
  message.refused = msg || '发送失败'
  return true
}

/** Under the message's key, a second upload answers the same address, so the message too stays the same request. */
async function upload({ name, blob }: Attachment, key: string): Promise<Reply<{ url: string }>> {
  const data = blob && (await uploadData(blob))
  if (!data) return { ok: false, msg: '文件无法读取，可能已被移动或修改' }
  return inTime(
    (signal) => postWithKey(key, '/files', { data, name: name.slice(0, 200), chat: true }, signal),
    data.length,
  )
}

function moreOf({ at, loc, code, file, voice, txt }: Message): MessageMore | undefined {
  const more: MessageMore = {}
  if (at?.length) more.at = at
  if (loc) more.loc = loc
  if (code) more.code = code
  if (voice) more.voice = voice
  if (txt) more.txt = txt
  if (file?.url) {
    const { name, size, ext = '', kind = 'file', url } = file
    more.file = { name: name.slice(0, 200), size, ext: ext.slice(0, 200), kind, url }
  }
  return Object.keys(more).length ? more : undefined
}
