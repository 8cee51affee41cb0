/**
 * What the user has written, kept on the device and in all of the user's windows: none of them stores a chat without
 * it, and any of them delivers it, also when the window in which it was written has been closed.
 */
import { drawAgain } from '../../kit/following'
import { backendAddress } from '../../kit/backend'
import { unsaved } from '../../shell/storage/unsaved'
import { type Chat, CHATS } from './chats'
import { saveMessages, type Message, MESSAGES, openMessages, ownerKey } from './messages'

/** Call it after each change to the message. */
export async function keepWritten({ id }: Pick<Chat, 'id'>, message: Message) {
  const isGone = !MESSAGES[id]?.includes(message)
  windows.postMessage({ owner: ownerKey(), chat: id, message: portable(message), isGone } satisfies Written)
  const stored = await saveMessages(id, message)
  if (stored || !message.waits || isGone) unsaved.delete(message)
  else unsaved.add(message)
  if (!stored) drawAgain()
}

interface Written {
  owner: string
  chat: string
  message: Message
  isGone: boolean
}

const windows = new BroadcastChannel('ly_written')
windows.addEventListener('message', async ({ data }: MessageEvent<Written>) => {
  const { owner, chat: id, message, isGone } = data
  if (owner !== ownerKey()) return
  const list = await openMessages(id)
  const at = list.findIndex(({ id, once }) => (once ? once === message.once : id && id === message.id))
  // What has been delivered meanwhile comes from the back end.
  if (at < 0 && (isGone || !message.waits)) return
  if (isGone) list.splice(at, 1)
  else if (at < 0) list.push(withAddress(message))
  else {
    const written = list[at]! as Partial<Message>
    for (const field of Object.keys(written)) delete written[field as keyof Message]
    Object.assign(written, withAddress(message))
  }
  const chat = CHATS.find((each) => each.id === id)
  if (chat && message.waits && !isGone) chat.waiting = true
  drawAgain()
})

/** The address of a file's content ends with the window that made it; the content itself can be passed on. */
function portable({ file, ...message }: Message): Message {
  return file ? { ...message, file: { ...file, objUrl: undefined } } : message
}

function withAddress(message: Message) {
  const { file } = message
  if (file?.blob) file.objUrl = URL.createObjectURL(file.blob)
  else if (file?.url) file.objUrl = backendAddress(file.url)
  return message
}
