/**
 * Lists that outlive the page. `keep` lives on this device, `shared` with the company on the back end. A list is
 * one object for the life of the page: loads refill it in place, so whoever holds it sees the change.
 */
import { toast } from '../kit/toast'
import { companyKey, device, type Kept } from './device'
import { myCompany } from './company'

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

/** Loads every list again: another company was entered, or the vault's key has come. */
export function reloadLists() {
  for (const reload of reloads) reload()
}

export function keep<T>({
  key,
  cap = Infinity,
  ...rows
}: { key: string; cap?: number } & Rows<T>): KeptList<T> {
  const list = [] as unknown as KeptList<T>
  let place = companyKey(key)
  /** The vault held the stored rows back when the list was loaded. */
  let heldBack = false

  function load() {
    const before = { place, added: heldBack ? [...list] : [] }
    place = companyKey(key)
    heldBack = device.isLocked(place)
    const stored = device.get(place)
    refill(list, heldBack ? [] : stored === null ? firstRows(rows) : parse<T>(place, stored))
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
      if (kept === 'locked') toast('数据保险箱未解锁，暂未保存；请用密码重新登录', false)
      return kept
    },
  })
  load()
  onReload(load)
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

/** A text that isn't a list is put aside, so that the next save doesn't overwrite it. */
function parse<T>(key: string, text: string): T[] {
  try {
    const rows = JSON.parse(text)
    if (Array.isArray(rows)) return rows
  } catch {
    // Put aside below.
  }
  device.set(`${key}.unreadable`, text)
  return []
}
