/**
 * The messages of each chat, oldest first. The device keeps them in records of some fifty: a new message costs the
 * same however long its chat is. A chat opens with its newest ones; older ones follow as they are asked for.
 */
import type { MessageMore } from '../../../api/messaging/chats'
import type { User } from '../../../api/shell/session'
import { nowHM } from '../../kit/dates'
import { randomId } from '../../kit/random'
import { toast } from '../../kit/page'
import { myCompany, state } from '../../shell/session/user'
import { device } from '../../shell/storage/device'
import { decryptContent, encryptContent } from '../../shell/storage/encryption'
import { indexedStore } from '../../shell/storage/indexed-store'
import { onReload } from '../../shell/storage/lists'
import { backendAddress } from '../../kit/backend'
import { SECURITY, canEncrypt } from '../../shell/session/security'

export interface Attachment {
  name: string
  /** In words, as the chat shows it. */
  size: string
  ext?: string
  kind?: 'image' | 'video' | 'file'
  /** Where the back end keeps it. */
  url?: string
  blob?: Blob
  /** Where this page finds the content. */
  objUrl?: string
  dataUrl?: string
}

export interface Message extends Omit<MessageMore, 'file'> {
  /** The writer's name; "我" for the user's own. Ask `isOwn`, because a colleague may be called "我" too. */
  n: string
  /** The user id of the colleague who wrote it; the user's own messages have none. */
  uid?: number
  t: string
  time: string
  /** When it was written, in milliseconds. */
  ts?: number
  file?: Attachment
  recalled?: true
  /** How many have read the user's own message, and to how many it went. */
  readN?: number
  total?: number
  /** Written by the system in a colleague's name. */
  from?: 'sys'
  /** Rises within the chat; missing until the back end has the message. */
  id?: number
  /** Made by the device that wrote it, which finds it again by this. */
  once?: string
  /** On its way to the back end. */
  waits?: true
  /** Why the back end didn't take it. */
  refused?: string
  /** The file's content lies on this device. */
  kept?: true
}

/** When it was written, as a message or its chat holds it. */
export const writtenAt = (ts = Date.now()) => ({ ts, time: nowHM(new Date(ts)) })

export const isOwn = ({ n, uid }: Message) => uid === undefined && n === '我'

/** The loaded messages of each chat. */
export const MESSAGES: Record<string, Message[]> = {}

export const STORE = indexedStore<unknown>('ly_msg_v1', 'msgs')
const RECORD = 50

/**
 * Companies and people who share a device don't see each other's chats. What this page holds stays its owner's, also
 * in the moment between another sign-in and the page's reload.
 */
export function ownerKey() {
  const user = () => device.read<Partial<User>>('ly_user', {}).id ?? state.auth?.u ?? ''
  return (owner ??= `${myCompany().id ?? ''}/${user()}`)
}
let owner: string | undefined

const keyOf = (chat: string, ...more: (string | number)[]) => [ownerKey(), chat, ...more].join('/')

/** The numbers of a chat's records on the device, and how many messages each of the loaded ones holds. */
interface Shelf {
  first: number
  last: number
  oldest: number
  counts: Map<number, number>
}

const shelves = new Map<string, Promise<Shelf>>()
const turns = new Map<string, Promise<unknown>>()
/** In which record a message lies. */
const recordOf = new WeakMap<Message, number>()

onReload(() => {
  owner = undefined
  for (const chat of Object.keys(MESSAGES)) delete MESSAGES[chat]
  shelves.clear()
})

function shelfOf(chat: string) {
  let shelf = shelves.get(chat)
  if (!shelf) shelves.set(chat, (shelf = openShelf(chat)))
  return shelf
}

async function openShelf(chat: string) {
  const range = (await read(keyOf(chat))) as Partial<Shelf> | undefined
  const { first = 0, last = -1 } = range ?? {}
  const shelf: Shelf = { first, last, oldest: last + 1, counts: new Map() }
  const list = (MESSAGES[chat] ??= [])
  while (shelf.oldest > shelf.first && list.length < RECORD) await loadOlderRecord(chat, shelf)
  return shelf
}

/** A device without such storage works in memory. */
function read(key: string) {
  return STORE.get(key).catch(() => undefined)
}

async function loadOlderRecord(chat: string, shelf: Shelf) {
  // A new session may drop this list while the device reads.
  const list = MESSAGES[chat] ?? []
  const record = shelf.oldest - 1
  const stored = await read(keyOf(chat, record))
  shelf.oldest = record
  // A damaged record stays as it is, and the others are read.
  if (!Array.isArray(stored)) return
  // Two windows of one browser may each have stored a message in another record.
  const later = new Set(list.flatMap(({ id, once }) => [id, once]))
  const messages = (stored as Message[]).filter(
    ({ id, once }) => ![id, once].some((mark) => mark && later.has(mark)),
  )
  for (const message of messages) recordOf.set(message, record)
  shelf.counts.set(record, messages.length)
  list.unshift(...messages)
  contents = Promise.all([contents, ...messages.map((message) => restoreContent(chat, message))])
}

/** Whoever changes a chat's records waits for those before: the latest save is the one that stands. */
function inTurn<T>(chat: string, work: (shelf: Shelf) => Promise<T>): Promise<T> {
  const turn = (turns.get(chat) ?? Promise.resolve()).then(async () => work(await shelfOf(chat)))
  turns.set(
    chat,
    turn.catch(() => {}),
  )
  return turn
}

/** Loads the newest messages of a chat. */
export async function openMessages(chat: string): Promise<Message[]> {
  await shelfOf(chat)
  return (MESSAGES[chat] ??= [])
}

/** Loads some more from before; false when the device has no more. */
export function loadOlderMessages(chat: string): Promise<boolean> {
  return inTurn(chat, async (shelf) => {
    if (shelf.oldest <= shelf.first) return false
    await loadOlderRecord(chat, shelf)
    return true
  })
}

/** Loads everything that the device has of these chats: for searches and overviews. */
export async function loadAllMessages(chats: string[]) {
  await Promise.all(
    chats.map(async (chat) => {
      while (await loadOlderMessages(chat));
    }),
  )
}

/**
 * Stores a chat's messages; false when there was no room. Naming the new and changed ones spares the device from
 * writing all others again.
 */
export function saveMessages(chat: string, ...changed: Message[]): Promise<boolean> {
  return inTurn(chat, async (shelf) => {
    const records = arrange(MESSAGES[chat] ?? [], shelf)
    const stale = [...records].filter(
      ([record, messages]) =>
        !changed.length ||
        messages.length !== shelf.counts.get(record) ||
        messages.some((message) => changed.includes(message)),
    )
    const emptied = [...shelf.counts.keys()].filter((record) => !records.has(record))
    await Promise.all(stale.flatMap(([, messages]) => messages.map((message) => keepContent(chat, message))))
    const { first, last } = shelf
    const stored = await STORE.put(
      [keyOf(chat), { first, last }],
      ...stale.map(([record, messages]) => [keyOf(chat, record), messages.map(bare)] as [string, Message[]]),
    )
    if (!stored || !(await STORE.remove(...emptied.map((record) => keyOf(chat, record))))) return false
    for (const [record, messages] of stale) shelf.counts.set(record, messages.length)
    for (const record of emptied) shelf.counts.delete(record)
    return true
  })
}

/** The messages by the records in which they lie; new ones are given a place. */
function arrange(list: Message[], shelf: Shelf) {
  const records = new Map<number, Message[]>()
  // What the back end had from before the device's first message goes before its first record.
  const firstPlaced = list.findIndex((message) => recordOf.has(message))
  for (let at = firstPlaced - 1; at >= 0; at--) {
    if ((firstPlaced - 1 - at) % RECORD === 0) shelf.oldest = --shelf.first
    recordOf.set(list[at]!, shelf.first)
  }
  let before: number | undefined
  for (const [at, message] of list.entries()) {
    let record = recordOf.get(message)
    if (record === undefined) {
      const isAmid = at + 1 < list.length && recordOf.has(list[at + 1]!)
      const hasRoom = before !== undefined && (isAmid || records.get(before)!.length < RECORD)
      record = hasRoom ? before! : ++shelf.last
      recordOf.set(message, record)
    }
    const messages = records.get(record)
    if (messages) messages.push(message)
    else records.set(record, [message])
    before = record
  }
  return records
}

/** Contents lie in records of their own, and a page's addresses end with it. */
export function bare({ file, ...message }: Message): Message {
  if (!file) return message as Message
  const { name, size, ext, kind, url } = file
  return { ...message, file: { name, size, ext, kind, url } } as Message
}

/** Nothing of what it said stays. */
export function makeRecalled(message: Message) {
  const { n, uid, time, ts, id, once } = message
  for (const field of Object.keys(message)) delete message[field as keyof Message]
  Object.assign(message, { n, uid, t: '', time, ts, id, once, recalled: true })
}

export async function dropContent(chat: string, { kept, once }: Message) {
  if (kept) await STORE.remove(keyOf(chat, once!))
}

export async function deleteMessages(chat: string): Promise<boolean> {
  await loadAllMessages([chat])
  return inTurn(chat, async ({ first, last }) => {
    const records = Array.from({ length: last - first + 1 }, (_, at) => keyOf(chat, first + at))
    const kept = (MESSAGES[chat] ?? [])
      .filter((message) => message.kept)
      .map(({ once }) => keyOf(chat, once!))
    if (!(await STORE.remove(keyOf(chat), ...records, ...kept))) return false
    delete MESSAGES[chat]
    shelves.delete(chat)
    return true
  })
}

/** A file's content as the device keeps it: as it is, or its ciphertext with what deciphers it. */
type Content = { blob: Blob } | { enc: 1; iv: number[]; ct: ArrayBuffer; type: string }

async function keepContent(chat: string, message: Message) {
  const blob = message.file?.blob
  if (!blob || message.kept) return
  try {
    const content: Content = SECURITY.chatEnc ? await encrypted(blob) : { blob }
    message.once ??= randomId()
    if (await STORE.put([keyOf(chat, message.once), content])) message.kept = true
  } catch {
    // What should be encrypted and can't be isn't stored in the clear.
    toast('本机无法加密保存文件，离开后需重新获取', false)
  }
}

async function encrypted(blob: Blob): Promise<Content> {
  if (!canEncrypt()) throw new Error('no-crypto')
  return { enc: 1, type: blob.type, ...(await encryptContent(await blob.arrayBuffer())) }
}

async function restoreContent(chat: string, message: Message) {
  const { file, kept, once } = message
  if (file?.url) file.objUrl = backendAddress(file.url)
  if (!file || !kept) return
  const content = (await read(keyOf(chat, once!))) as Content | undefined
  try {
    if (!content) return
    file.blob =
      'blob' in content ? content.blob : new Blob([await decryptContent(content)], { type: content.type })
    file.objUrl = URL.createObjectURL(file.blob)
  } catch {
    // Without its content, the file shows as a card, or from where the back end keeps it.
  }
}

let contents: Promise<unknown> = Promise.resolve()

/** When the files of the messages loaded so far can be shown. */
export function contentsRestored() {
  return contents
}
