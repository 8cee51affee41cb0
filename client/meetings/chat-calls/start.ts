/** Where a call from a chat leads. */
import { say } from '../../kit/dialogs'
import { type Chat, CHATS, peerOf } from '../../messaging/chats/chats'
import { wayOf } from '../../messaging/chats/delivery'
import { show } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { callUser } from '../calls/call'
import type { Mode } from '../history/logs'

/** The demonstration acts the call out. In a real company it rings the colleague; a group meets in a voice room. */
export async function startCall(chatId: string, mode: Mode) {
  const chat = CHATS.find(({ id }) => id === chatId)
  if (!chat) return
  if (showsDemo()) return show('vCall', chatId, mode)
  return chat.type === '单聊' ? callColleague(chat, mode) : show('vMeetHome')
}

/** A real call to the other person of a chat of two. */
export function callColleague(chat: Chat, mode: Mode) {
  const peer = calledIn(chat)
  if (peer) return callUser(peer, chat.name, mode === 'video' ? 'video' : 'audio')
  return say(wayOf(chat) === 'nobody' ? `${chat.name}还没有登录账号，无法通话` : '现在无法呼叫对方')
}

/** The user id of the other person in a chat of two, when that person has an account. */
export const calledIn = (chat: Chat) => (wayOf(chat) === 'carried' ? peerOf(chat) : undefined)
