/**
 * Who has read a message, and reminding the others in the application. The back end knows the readers of a chat that
 * it carries. The demonstration's own chats have none, so there a reminder counts as reading.
 */
import type { Reader, Remind } from '../../../../api/messaging/chat-tools'
import { say } from '../../../kit/dialogs'
import { logAudit } from '../../../shell/session/audit'
import { myName } from '../../../shell/session/user'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import type { Chat } from '../chats'
import { membershipOf } from '../demo-groups'
import { saveMessages, type Message } from '../messages'

export const isCarried = (message: Message) => message.id !== undefined

/** Nothing when the back end didn't answer, which is told. */
export async function readersOf(chat: Chat, message: Message) {
  if (!isCarried(message)) return demoReaders(chat, message)
  const reply = await settled(apiGet(`/corp/readers?ckey=${chat.ckey}&id=${message.id}`))
  return reply.ok ? reply.data : void (await say(reply.msg || '加载失败'))
}

function demoReaders(chat: Chat, { readN = 0 }: Message) {
  const others = membershipOf(chat).members.filter((name) => name !== myName())
  const people = (chat.type === '单聊' ? [chat.name] : [myName(), ...others]).map((name) => ({ id: 0, name }))
  return { read: people.slice(0, readN), unread: people.slice(readN) }
}

/** How many have been reminded of each message. */
const reminded = new WeakMap<Message, number>()

/** Sends the notice to at most six who haven't read. Nothing when it wasn't sent, which is told. */
export async function remind(
  chat: Chat,
  message: Message,
  way: Remind['way'],
): Promise<{ people: Reader[]; unread: number } | undefined> {
  if (!isCarried(message)) return demoRemind(chat, message, way)
  const skip = reminded.get(message) ?? 0
  const reply = await settled(apiPost('/corp/remind', { ckey: chat.ckey!, id: message.id!, way, skip }))
  if (!reply.ok) return void (await say(reply.msg || '提醒失败'))
  reminded.set(message, skip + reply.data.people.length)
  return reply.data
}

async function demoRemind(chat: Chat, message: Message, way: Remind['way']) {
  const { unread } = demoReaders(chat, message)
  if (!unread.length) return void (await say('所有人已读，无需提醒'))
  const people = unread.slice(0, 6)
  if (way === 'quick' || way === 'app') {
    message.readN = Math.min(message.total!, message.readN! + people.length)
    void saveMessages(chat.id, message)
    logAudit(chat.type === '单聊' ? '单聊催读' : '群消息催读', `${chat.name} 提醒${people.length}人`)
  }
  return { people, unread: unread.length }
}

/** The banner's quick reminder. */
export async function remindUnread(chat: Chat, message: Message) {
  const reminded = await remind(chat, message, 'quick')
  if (!reminded) return
  const { people, unread } = reminded
  const done =
    chat.type === '单聊' ? `已提醒 ${chat.name} 查看消息` : `已提醒 ${people.length} 位未读成员\n${chat.name}`
  if (isCarried(message)) return say(done)
  const left = unread - people.length
  return say(
    `${done}\n${chat.type === '单聊' ? '对方已读，发送回执更新' : `（催读后部分已读，仍有 ${left} 人未读）`}`,
  )
}
