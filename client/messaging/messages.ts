/** The messages of each chat, oldest first, as this device keeps them. */
import { indexedStore } from '../shell/indexed-store'

export interface Attachment {
  name: string
  /** In words, as the chat shows it. */
  size: string
  blob?: Blob
  objUrl?: string
  dataUrl?: string
}

export interface Message {
  /** Who wrote it. */
  n: string
  t: string
  time: string
  file?: Attachment
}

export const MSGS: Record<string, Message[]> = {}

const STORE = indexedStore<Message[]>('ly_msg_v1', 'msgs')

/** Stores the messages of one chat. */
export function idbSave(chat: string) {
  return STORE.put([chat, MSGS[chat] ?? []])
}
