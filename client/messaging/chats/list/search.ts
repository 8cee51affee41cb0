/** Finds chats, files and messages that hold a text. */
import { html } from 'lit-html'
import type { View } from '../../../kit/page'
import { type Chat, CHATS } from '../chats'
import { type Message, MESSAGES } from '../messages'

export interface Hit {
  chat: Chat
  message: Message
}

/**
 * What this device has, and what the back end has `elsewhere`, newest first. A file found by its name is listed among the files
 * and among the messages.
 */
export function findMessages(query: string, elsewhere: readonly Hit[] = []) {
  const wanted = query.toLowerCase()
  const holds = (text: string) => text.toLowerCase().includes(wanted)
  const messages: Hit[] = []
  for (const chat of CHATS) {
    for (const message of MESSAGES[chat.id] ?? [])
      if (holds(message.t || message.file?.name || '')) messages.push({ chat, message })
  }
  for (const hit of elsewhere)
    if (!messages.some(({ chat, message }) => chat === hit.chat && message.id === hit.message.id))
      messages.push(hit)
  messages.sort((a, b) => (b.message.ts ?? 0) - (a.message.ts ?? 0))
  return {
    chats: CHATS.filter(({ name }) => holds(name)),
    files: messages.filter(({ message: { file } }) => file && holds(file.name)),
    messages,
  }
}

/** The text with every occurrence of the query marked. */
export function marked(text: string, query: string): View {
  const parts: View[] = []
  const [lower, wanted] = [text.toLowerCase(), query.toLowerCase()]
  let from = 0
  for (let at; (at = lower.indexOf(wanted, from)) >= 0; from = at + wanted.length)
    parts.push(text.slice(from, at), html`<mark>${text.slice(at, at + wanted.length)}</mark>`)
  return html`${parts}${text.slice(from)}`
}
