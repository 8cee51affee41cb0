/**
 * Rows of long lists that are read whole all day, kept in memory between requests. Every read asks the database for the
 * list's version and takes in what has changed, so it answers what the database would, also beside other back ends.
 */
import type { Database, Sql } from './database'
import { checkingNumbers } from './input'

interface Entry<Row> {
  place: number
  row: Row
  size: number
}

interface Held<Row = unknown> {
  version: number
  entries: Entry<Row>[]
  rows: readonly Row[]
  size: number
  /** Characters that had to be read for it. */
  read: number
}

type Stored = { place: number; data: string | null }

/** Where the rows of one list, of one part of it, or what is told of them come from. */
interface Origin<Row> {
  name: string
  version: number
  all(): Promise<Stored[]>
  changes(since: number, most: number): Promise<Stored[]>
  /** What is kept of a stored row; undefined for one that doesn't belong here. */
  kept(row: any): Row | undefined
}

/** Characters of JSON for all companies together. What was read longest ago goes first. */
const MOST_TEXT = 80_000_000
/** A shorter list is read from the database as quickly. */
const WORTH_HOLDING = 50_000
/** After more changes than these, the rows are read afresh. */
const MOST_CHANGES = 1000

type Memory = Map<string, Held>

const memories = new WeakMap<Database, Memory>()

/** The database's `sql` with a memory, for a GET. A change never has it, since what a change reads may still be undone. */
export function withMemory(database: Database): Sql {
  if (!memories.has(database)) memories.set(database, new Map())
  return Object.assign(checkingNumbers<Sql>(database.sql), { memory: memories.get(database) })
}

export const memoryOf = (sql: Sql & { memory?: Memory }) => sql.memory

/** The rows, oldest first. Requests share them, so they are frozen. Until one changes, the answer is the same array. */
export async function heldRows<Row>(memory: Memory, origin: Origin<Row>): Promise<readonly Row[]> {
  const held = await upToDate(memory.get(origin.name) as Held<Row> | undefined, origin)
  memory.delete(origin.name)
  if (held.read >= WORTH_HOLDING) memory.set(origin.name, held)
  let size = 0
  for (const [name, each] of [...memory].toReversed())
    if ((size += each.size) > MOST_TEXT) memory.delete(name)
  return held.rows
}

async function upToDate<Row>(before: Held<Row> | undefined, origin: Origin<Row>): Promise<Held<Row>> {
  const { version } = origin
  if (before?.version === version) return before
  const isNear = before && before.version < version && version - before.version <= MOST_CHANGES
  const read = await (isNear ? origin.changes(before.version, MOST_CHANGES) : origin.all())
  const changed = new Set(read.map(({ place }) => place))
  const entries = isNear ? before.entries.filter(({ place }) => !changed.has(place)) : []
  for (const { place, data } of read) {
    const whole = data && JSON.parse(data)
    const row = whole && origin.kept(whole)
    if (row === undefined || row === null) continue
    const size = row === whole ? data!.length : JSON.stringify(row).length
    entries.push({ place, row: frozen(row), size })
  }
  entries.sort((a, b) => a.place - b.place)
  return {
    version,
    entries,
    rows: entries.map(({ row }) => row),
    size: entries.reduce((sum, { size }) => sum + size, 0),
    read: Math.max(
      before?.read ?? 0,
      read.reduce((sum, { data }) => sum + (data?.length ?? 0), 0),
    ),
  }
}

function frozen<Value>(value: Value) {
  if (typeof value !== 'object' || !value) return value
  for (const key in value) frozen(value[key])
  return Object.freeze(value)
}
