/** The chats' texts, out of the device and back into it. The contents of files stay behind. */
import { type Chat, loadChats, CHATS, saveChats } from './chats'
import {
  bare,
  deleteMessages,
  loadAllMessages,
  saveMessages,
  type Message,
  MESSAGES,
  openMessages,
} from './messages'

export type ChatTexts = { chat: Chat; messages: Message[] }[]

export async function readChatTexts(): Promise<ChatTexts> {
  await loadChats()
  await loadAllMessages(CHATS.map(({ id }) => id))
  return CHATS.map((chat) => ({
    chat: { ...chat, waiting: undefined },
    // What is still on its way would be sent again from the other device.
    messages: (MESSAGES[chat.id] ?? [])
      .filter(({ waits }) => !waits)
      .map((message) => ({ ...bare(message), kept: undefined })),
  })).filter(({ messages }) => messages.length)
}

/**
 * Puts each chat back as it was; what colleagues have written or recalled since follows from the back end. A chat in
 * which something waits to be sent is left alone. False when the device had no room.
 */
export async function restoreChatTexts(texts: ChatTexts) {
  await loadChats()
  for (const { chat, messages } of texts) {
    const existing = CHATS.find(({ id, ckey }) => id === chat.id || (ckey && ckey === chat.ckey))
    if (existing?.waiting) continue
    const { id } = existing ?? chat
    await deleteMessages(id)
    const list = await openMessages(id)
    for (const message of messages) list.push(message)
    if (!(await saveMessages(id))) return false
    if (existing) Object.assign(existing, { next: chat.next, deleted: chat.deleted })
    else CHATS.push(chat)
  }
  return saveChats()
}
