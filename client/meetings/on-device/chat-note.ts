import { updateBadge } from '../../messaging/notices/badges'
import { drawAgain } from '../../kit/following'
import { type Chat, saveChats, touchChat } from '../../messaging/chats/chats'
import { saveMessages, type Message, openMessages, writtenAt } from '../../messaging/chats/messages'

/** Notes a simulated call or stream in a chat. The note stays on this device: no colleague is sent it. */
export async function noteInChat(chat: Chat, text: string, last: string) {
  const message: Message = { n: '我', t: text, ...writtenAt() }
  touchChat(chat, last)
  ;(await openMessages(chat.id)).push(message)
  drawAgain()
  updateBadge()
  await Promise.all([saveMessages(chat.id, message), saveChats()])
}
