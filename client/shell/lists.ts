/**
 * Lists that outlive the page. `keep` lives on this device, `shared` with the company on the back end. A list is
 * one object for the life of the page: loads refill it in place, so whoever holds it sees the change.
 */
import { toast } from '../kit/toast'
import { companyKey, device, type Kept, onUnlock, personalKey, raw } from './device'
import { myCompany } from './company'
import { offerUnlock } from './unlock'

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

interface Keep {
  key: string
  /** The list keeps that many rows, those at its front. */
  cap?: number
  /** Everyone who uses the device has rows of their own. */
  personal?: boolean
}

export function keep<T>({ key, cap = Infinity, personal = false, ...rows }: Keep & Rows<T>): KeptList<T> {
  const list = [] as unknown as KeptList<T>
  const placeNow = () => (personal ? personalKey(key) : companyKey(key))
  let place = placeNow()
  /** The vault held the stored rows back when the list was loaded. */
  let heldBack = false
  /** It was locked when the list was last saved. */
  let unsaved = false

  function load() {
    const before = { place, added: heldBack ? [...list] : [] }
    place = placeNow()
    heldBack = device.isLocked(place)
    refill(list, heldBack ? [] : (readRows<T>(place) ?? firstRows(rows)))
    if (heldBack) void offerUnlock('read')
    // What was entered while the vault was locked joins the rows that it has given back.
    if (before.place === place && before.added.length) {
      list.unshift(...before.added)
      if (!heldBack) list.save()
    }
  }

  Object.defineProperty(list, 'save', {
    value(): Kept {
      if (list.length > cap) list.length = cap
      // Rows that couldn't be read are not overwritten by what the page shows in their place.
      const kept = heldBack ? 'locked' : device.write(place, list)
      if (kept === 'full') toast('设备存储空间已满，未能保存', false)
      unsaved = kept === 'locked'
      if (unsaved) void offerUnlock('save')
      return kept
    },
  })
  load()
  onReload(load)
  onUnlock(() => (heldBack ? load() : unsaved && list.save()))
  return list
}

export function refill<T>(list: T[], rows: T[]) {
  list.length = 0
  for (const row of rows) list.push(row)
}

export function firstRows<T>({ demo, initial }: Rows<T>): T[] {
  return (isDemoCo() || myCompany().id === undefined ? demo?.() : undefined) ?? initial?.() ?? []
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
