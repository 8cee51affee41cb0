/**
 * Lists that are kept on this device; the company's lists are mirrors (`shell/requests/mirrors.ts`). A list is one object for
 * the life of the page: loads refill it in place, so whoever holds it sees the change.
 */
import { toast } from '../../kit/page'
import { companyKey, device, type Kept, onUnlock, personalKey, raw } from './device'
import { myCompany } from '../session/user'
import { isStopped } from '../requests/rest'
import { unsaved } from './unsaved'

export interface Rows<T> {
  /** Rows of the demonstration company, and of a device without a company. */
  demo?: () => T[]
  /** The few rows with which every company begins. */
  initial?: () => T[]
}

export type KeptList<T> = T[] & {
  /** Stores the list; the answer says whether it could be. What couldn't be stored stays on the page. */
  save(): Kept
  /**
   * The row as it stands now, in whatever window it was changed last; nothing when it was deleted. What acts on a row
   * after a question or a form asks for it here, and reckons from there.
   */
  now(row: Partial<T>): T | undefined
}

/** Few devices have a vault, so its dialogs load when one is locked. */
const offerUnlock = (to: 'read' | 'save') =>
  void import('./unlock').then((dialogs) => dialogs.offerUnlock(to))

const reloads: (() => void)[] = []

export function onReload(reload: () => void) {
  reloads.push(reload)
}

/** Loads every list again: another company was entered. */
export function reloadLists() {
  for (const reload of reloads) reload()
}

addEventListener('beforeunload', (event) => {
  if (unsaved.size && !isStopped()) event.preventDefault()
})

interface Keep<T> extends Rows<T> {
  /** What tells a row from all others, in every window. Names and a log's entries, which never change, have none. */
  key: keyof T | null
  /** The list keeps that many rows, those at its front. */
  cap?: number
  /** Everyone who uses the device has rows of their own. */
  personal?: boolean
  /** An emptied list has its demonstration rows again at the next start. */
  neverEmpty?: boolean
}

export function keep<T>(name: string, options: Keep<T>): KeptList<T> {
  const { key, cap = Infinity, personal = false, neverEmpty = false, ...rows } = options
  const list = [] as unknown as KeptList<T>
  let place = ''
  let known: Known | undefined

  function load() {
    place = personal ? personalKey(name) : companyKey(name)
    known = undefined
    unsaved.delete(list)
    list.length = 0
    if (device.isLocked(place)) offerUnlock('read')
    else catchUp()
  }

  /** Takes in what stands on the device; true when another window has stored something that this one hadn't seen. */
  function catchUp() {
    if (device.isLocked(place)) return false
    const stored = raw(place)
    // Where someone has cleared the storage, this page has the only copy.
    if (known && (stored === null || stored === known.stored)) return false
    const found = readRows<T>(place)
    const isBegun = found && (found.length || known || !neverEmpty)
    const theirs = [...byKey(isBegun ? found : firstRows(rows), key).values()]
    const text = JSON.stringify(theirs)
    refill(list, join(list, theirs, known ? JSON.parse(known.text) : [], key))
    known = { stored, text }
    return true
  }

  function save(): Kept {
    unsaved.add(list)
    if (device.isLocked(place)) {
      offerUnlock('save')
      return 'locked'
    }
    catchUp()
    if (list.length > cap) list.length = cap
    const text = JSON.stringify(list)
    const kept = device.set(place, text)
    if (kept === 'kept') {
      known = { stored: raw(place), text }
      unsaved.delete(list)
    } else toast('设备存储空间已满，未能保存', false)
    return kept
  }

  function now(row: Partial<T>) {
    catchUpAll()
    if (list.includes(row as T)) return row as T
    const own = key === null ? undefined : row[key]
    return own === undefined ? undefined : list.find((each) => each[key!] === own)
  }

  Object.defineProperties(list, { save: { value: save }, now: { value: now } })
  load()
  catchUps.push(catchUp)
  onReload(load)
  onUnlock(() => {
    catchUp()
    if (unsaved.has(list)) list.save()
  })
  return list
}

const catchUps: (() => boolean)[] = []
/** An action often changes several lists, so all of them are brought up to date together. */
const catchUpAll = () => catchUps.filter((catchUp) => catchUp()).length > 0

/** Another window has changed some. */
addEventListener('storage', catchUpAll)

/** A list as the device had it when this page last read or wrote it. */
interface Known {
  /** What stood there, enciphered or not. */
  stored: string | null
  text: string
}

/**
 * The rows that another window has stored, with what was entered, changed and deleted here since both had the rows
 * `before`. Rows keep their identity: what the other window changed in one comes into this page's own, so that whoever
 * holds it sees the change.
 */
function join<T>(here: T[], theirs: T[], before: T[], key: keyof T | null): T[] {
  const [mine, were, stored] = [byKey(here, key), byKey(before, key), byKey(theirs, key)]
  const rows: T[] = []
  for (const [own, row] of stored) {
    const held = mine.get(own)
    // A row that both had, and only one has now, was deleted.
    if (!were.has(own)) rows.push(row)
    else if (held !== undefined) rows.push(takeIn(held, were.get(own)!, row))
  }
  const entered = [...mine].filter(([own, row]) => !were.has(own) && !isSame(row, stored.get(own)))
  const added = byKey(
    entered.map(([, row]) => row),
    key,
    stored,
  )
  return [...added.values(), ...rows]
}

/** Each field is as the window has it that changed it; one that both have changed, as this one has it. */
function takeIn<T>(row: T, was: T, theirs: T): T {
  if (typeof row !== 'object') return row
  const [mine, before, now] = [row, was, theirs] as Record<string, unknown>[]
  for (const field of Object.keys({ ...before, ...now }))
    if (isSame(mine![field], before![field])) mine![field] = now![field]
  return row
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/**
 * The rows by their keys, of which none stands twice. Two windows may have given one number to two rows: the later one
 * gets the next that is free, also among `taken`. A row without a key goes by what it says.
 */
function byKey<T>(rows: T[], key: keyof T | null, taken = new Map<unknown, T>()) {
  const found = new Map<unknown, T>()
  const isTaken = (own: unknown) => found.has(own) || taken.has(own)
  for (const row of rows) {
    const given = key === null ? undefined : row[key]
    let own: unknown = given ?? JSON.stringify(row)
    if (given === undefined) while (isTaken(own)) own = `${own} `
    if (typeof own === 'number') {
      while (isTaken(own)) own++
      row[key!] = own as T[keyof T]
    }
    if (!isTaken(own)) found.set(own, row)
  }
  return found
}

export function refill<T>(list: T[], rows: T[]) {
  list.length = 0
  for (const row of rows) list.push(row)
}

/** What a list begins with. */
export function firstRows<T>({ demo, initial }: Rows<T>): T[] {
  return demo && showsDemo() ? demo() : (initial?.() ?? [])
}

/** The demonstration company: its empty lists are filled with demonstration rows. */
export function isDemoCompany() {
  const { id, name = '' } = myCompany()
  return Number(id) === 8 || name.includes('演示')
}

/** Nothing when none are stored. What isn't a list is put aside as it is, so that the next save doesn't overwrite it. */
function readRows<T>(key: string): T[] | undefined {
  const stored = raw(key)
  if (stored === null) return undefined
  const rows = device.read<unknown>(key, undefined)
  if (Array.isArray(rows)) return rows
  device.set(`${key}.unreadable`, stored)
  return []
}

/** Invented rows and acted-out people appear in the demonstration company, and on a device without a company. */
export function showsDemo() {
  return isDemoCompany() || myCompany().id === undefined
}
