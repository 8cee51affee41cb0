/** The chats of the user, newest first. */
import { show } from '../shell/routing'
import { state } from '../shell/state'

/**
 * Holds the chats in memory and opens one: `renderChat` gets no id, so `state.chat` is set first.
 */
export interface Chat {
  id: string
  name: string
  type: '单聊' | '群聊'
  members: number
  unread: number
  last: string
  time: string
  color: string
}

export const CHATS: Chat[] = []

export function openChat(id: string) {
  state.chat = id
  return show('renderChat')
}
