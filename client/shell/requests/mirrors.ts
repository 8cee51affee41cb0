/**
 * The company's lists as this page sees them. A mirror is only read: an action changes the list on the back end, and
 * the next load brings what changed.
 */
import type { Reply } from '../../../api/contract'
import type { ListChanges, Window } from '../../../api/lists'
import type { ListName, Stored } from '../../../api/records'
import { apiGet, settled } from './rest'
import { device, personalKey } from '../storage/device'
import { onReload } from '../storage/lists'

/** The rows in the order of their creation. It is one array for the life of the page, refilled in place. */
export interface Mirror<Row = object> extends ReadonlyArray<Readonly<Row>> {
  /** The first row for each value of a field: `MATERIALS.by('sku').get('P-001')`. */
  by<Field extends keyof Row>(field: Field): ReadonlyMap<Row[Field], Readonly<Row>>
}

interface Held {
  name: ListName
  /** The key of a copy on the device. */
  copy?: string
  list: object[]
  cursor: string
  rows: Map<number, object>
  isLoaded: boolean
  indexes: Map<PropertyKey, Map<unknown, object>>
}

/** A copy holds only the newest rows: the device's storage is small, and unsent work needs room in it. */
const COPIED = 300

const mirrors = new Map<readonly object[], Held>()

/** The copies that are yet to be stored, with their keys. A long one takes longer than its screen, which goes first. */
const uncopied = new Map<Held, string>()

function storeCopies() {
  for (const [{ list }, key] of uncopied) device.write(key, list.slice(-COPIED))
  uncopied.clear()
}
addEventListener('pagehide', storeCopies)

/** Declare each mirror once. With `copy`, the device keeps the rows under that key, to show them without a network. */
export function mirror<Name extends ListName>(
  name: Name,
  { copy }: { copy?: string } = {},
): Mirror<Stored<Name>> {
  const held: Held = {
    name,
    copy,
    list: [],
    cursor: '',
    rows: new Map(),
    isLoaded: false,
    indexes: new Map(),
  }
  mirrors.set(held.list, held)
  return Object.defineProperty(held.list, 'by', { value: (field: string) => indexOf(held, field) }) as never
}

/** Counts the sessions of this page, so that a reply to the previous user's load is never taken for this one's. */
let session = 0
onReload(() => {
  session++
  mirrors.forEach(forget)
})

/**
 * Brings mirrors up to date, all in one request. Without a network it still succeeds when the page or the device has
 * older rows of all of them; `data.stale` tells so.
 */
export async function loadLists(
  ...lists: readonly (readonly object[])[]
): Promise<Reply<{ stale: boolean }>> {
  const all = lists.map((list) => mirrors.get(list)!)
  let refusal = ''
  for (let waiting = all; waiting.length;) {
    const asked = Object.fromEntries(waiting.map(({ name, cursor }) => [name, cursor]))
    const askedIn = session
    const reply = await settled(apiGet(`/lists?${new URLSearchParams(asked)}`))
    if (!reply.ok)
      return reply.offline && all.every(hasOlderRows) ? { ok: true, data: { stale: true } } : reply
    waiting = waiting.filter((held) => {
      const changes = reply.data[held.name]
      // Another load was answered first. This reply may be the older one, so the list is asked for again.
      if (held.cursor !== asked[held.name] || session !== askedIn) return true
      if (typeof changes === 'string') {
        refusal = changes
        forget(held)
        if (held.copy) device.remove(personalKey(held.copy))
        return false
      }
      if (changes) take(held, changes as ListChanges<object>)
      return changes?.more
    })
  }
  return refusal ? { ok: false, msg: refusal } : { ok: true, data: { stale: false } }
}

/** A part of a list that is too long to mirror, newest first. `more` tells that there are older rows in the window. */
export async function windowOf<Name extends ListName>(list: Name, window: Window = {}) {
  const given = Object.entries({ list, ...window }).filter(([, value]) => value !== undefined)
  const reply = await apiGet(`/lists/window?${new URLSearchParams(given as string[][])}`)
  return reply as Reply<{ rows: Stored<Name>[]; more: boolean }>
}

/** The newest rows of a list. The device keeps a copy under that key, which stands in while there is no network. */
export async function copiedWindow<Name extends ListName>(list: Name, copy: string, newest = COPIED) {
  const reply = await settled(windowOf(list, { newest }))
  const key = personalKey(copy)
  if (reply.ok) {
    device.write(key, reply.data.rows.slice(0, COPIED).toReversed())
    return reply
  }
  if (!reply.offline) device.remove(key)
  const rows = reply.offline && device.read<Stored<Name>[] | undefined>(key, undefined)
  return Array.isArray(rows) ? { ok: true as const, data: { rows: rows.toReversed(), more: false } } : reply
}

/** One row of a list; none for a key that the user may not see, or that is gone. */
export async function rowOf<Name extends ListName>(
  list: Name,
  key: string | number,
): Promise<Reply<Stored<Name> | undefined>> {
  const reply = await settled(windowOf(list, { key }))
  return reply.ok ? { ...reply, data: reply.data.rows[0] } : reply
}

/** How many rows a list has, or how many belong to `of`, for a screen that shows nothing else of them. */
export function countOf(list: ListName, of?: string) {
  return apiGet(`/lists/count?${new URLSearchParams({ list, ...(of && { of }) })}`)
}

/** How far a list goes now: `seen` for an action that adds to it. A form asks for it as it opens. */
export function newestIn(list: ListName) {
  return apiGet(`/lists/newest?${new URLSearchParams({ list })}`)
}

function take(held: Held, { cursor, afresh, rows, more }: ListChanges<object>) {
  held.cursor = cursor
  if (afresh) held.rows.clear()
  for (const [place, row] of rows) {
    if (row) held.rows.set(place, row)
    else held.rows.delete(place)
  }
  // Screens never see half of a list.
  if (more) return
  show(
    held,
    [...held.rows].sort(([a], [b]) => a - b).map(([, row]) => row),
  )
  if (!held.copy) return
  uncopied.set(held, personalKey(held.copy))
  setTimeout(storeCopies, 500)
}

function hasOlderRows(held: Held) {
  const copy = !held.isLoaded && held.copy && device.read<unknown>(personalKey(held.copy), undefined)
  if (Array.isArray(copy)) show(held, copy)
  return held.isLoaded
}

function show(held: Held, rows: object[]) {
  held.list.length = 0
  for (const row of rows) held.list.push(row)
  held.indexes.clear()
  held.isLoaded = true
}

function forget(held: Held) {
  uncopied.delete(held)
  show(held, [])
  Object.assign(held, { cursor: '', rows: new Map(), isLoaded: false })
}

function indexOf({ list, indexes }: Held, field: string) {
  if (!indexes.has(field)) {
    indexes.set(
      field,
      new Map(list.toReversed().map((row) => [(row as Record<string, unknown>)[field], row])),
    )
  }
  return indexes.get(field)
}
