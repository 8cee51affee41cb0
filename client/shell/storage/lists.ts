/**
 * Lists that are kept on this device; the company's lists are mirrors (`shell/mirrors.ts`). A list is one object for
 * the life of the page: loads refill it in place, so whoever holds it sees the change.
 */
import { toast } from '../../kit/toast'
import { companyKey, device, type Kept, onUnlock, personalKey, raw } from './device'
import { myCompany } from '../company'
import { isStopped } from '../rest'
import { offerUnlock } from './unlock'
import { _indWalk } from '../industry-words'

export interface Rows<T> {
  /** Rows of the demonstration company, and of a device without a company. */
  demo?: () => T[]
  /** The few rows with which every company begins. */
  initial?: () => T[]
}

export type KeptList<T> = T[] & {
  /** Stores the list; the answer says whether it could be. What couldn't be stored stays on the page. */
  save(): Kept
}

const reloads: (() => void)[] = []

export function onReload(reload: () => void) {
  reloads.push(reload)
}

/** Loads every list again: another company was entered. */
export function reloadLists() {
  for (const reload of reloads) reload()
}

/** What the device didn't take. Who leaves the page would lose it, and is asked. */
export const unsaved = new Set<object>()
addEventListener('beforeunload', (event) => {
  if (unsaved.size && !isStopped()) event.preventDefault()
})

interface Keep {
  key: string
  /** The list keeps that many rows, those at its front. */
  cap?: number
  /** Everyone who uses the device has rows of their own. */
  personal?: boolean
}

export function keep<T>({ key, cap = Infinity, personal = false, ...rows }: Keep & Rows<T>): KeptList<T> {
  const list = [] as unknown as KeptList<T>
  let place = ''
  let known: Known<T> | undefined

  function load() {
    place = personal ? personalKey(key) : companyKey(key)
    known = undefined
    unsaved.delete(list)
    list.length = 0
    if (device.isLocked(place)) void offerUnlock('read')
    else catchUp()
  }

  /** Takes in what stands on the device. Another window may have stored rows that this one hasn't seen. */
  function catchUp() {
    const stored = raw(place)
    // Where someone has cleared the storage, this page has the only copy.
    if (known && (stored === null || stored === known.stored)) return
    const theirs = readRows<T>(place) ?? firstRows(rows)
    const text = JSON.stringify(theirs)
    refill(list, known || list.length ? join(list, theirs, known) : theirs)
    known = { stored, text, rows: theirs }
  }

  Object.defineProperty(list, 'save', {
    value(): Kept {
      unsaved.add(list)
      if (device.isLocked(place)) {
        void offerUnlock('save')
        return 'locked'
      }
      catchUp()
      if (list.length > cap) list.length = cap
      const text = JSON.stringify(list)
      const kept = device.set(place, text)
      if (kept === 'kept') {
        known = { stored: raw(place), text, rows: [...list] }
        unsaved.delete(list)
      } else toast('设备存储空间已满，未能保存', false)
      return kept
    },
  })
  load()
  onReload(load)
  onUnlock(() => {
    catchUp()
    if (unsaved.has(list)) list.save()
  })
  return list
}

/** A list as the device had it when this page last read or wrote it. */
interface Known<T> {
  /** What stood there, enciphered or not. */
  stored: string | null
  text: string
  /** The page's own rows, which may have changed since. */
  rows: T[]
}

/**
 * The rows that another window has stored, with what was entered, changed and deleted here since both had the same.
 * A row that both have changed stands twice: neither loses what it says. `theirs` gets this page's rows in place of
 * equal ones, so that whoever holds one still changes the list.
 */
function join<T>(here: T[], theirs: T[], known?: Known<T>): T[] {
  const textOf = (row: T) => JSON.stringify(row)
  const texts = known ? (JSON.parse(known.text) as T[]).map(textOf) : []
  const before = new Map(texts.map((text, at) => [text, known!.rows[at]!]))
  for (const [at, row] of theirs.entries()) theirs[at] = before.get(textOf(row)) ?? row
  const [isHere, isTheirs, wasHere] = [new Set(here), new Set(theirs), new Set(known?.rows)]
  const isSettled = (row: T) => isTheirs.has(row) || before.get(textOf(row)) === row
  return [
    ...here.filter((row) => !isSettled(row)),
    ...theirs.filter((row) => isHere.has(row) || !wasHere.has(row)),
  ]
}

export function refill<T>(list: T[], rows: T[]) {
  list.length = 0
  for (const row of rows) list.push(row)
}

/**
 * What a list begins with. Demonstration rows come in the words of the device's industry, unless they are to be
 * stored on the back end (`asWritten`), where devices of other industries read them too.
 */
export function firstRows<T>({ demo, initial }: Rows<T>, { asWritten = false } = {}): T[] {
  if (!demo || !showsDemo()) return initial?.() ?? []
  return asWritten ? demo() : _indWalk(demo())
}

/** The demonstration company: its empty lists are filled with demonstration rows. */
export function isDemoCo() {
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
  return isDemoCo() || myCompany().id === undefined
}
