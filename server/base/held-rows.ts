/**
 * Rows that are read all day, kept in memory between requests. Every reader asks the database for the list's version
 * and takes in what has changed, so it answers what the database would, also beside other back ends.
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
  entries: readonly Entry<Row>[]
  rows: readonly Row[]
  size: number
}

type Stored = { place: number; data: string | null }

/** Where the rows of one list, of one part of it, or what is told of them come from. */
export interface Origin<Row> {
  company: number
  list: string
  /** Tells apart what is kept of the same list. */
  part: string
  /** At most `most` rows whose place is below `before`, newest first. */
  page(before: number, most: number): Promise<Stored[]>
  /** At most `most` rows whose version is above `since`, by rising version. */
  changes(since: number, most: number): Promise<(Stored & { version: number })[]>
  /** What is kept of a stored row; undefined for one that doesn't belong here. */
  kept(row: any): Row | undefined
  /** With more characters than these, they aren't held. */
  most?: number
}

/** Characters of JSON for all companies together. What was read longest ago goes first. */
const MOST_TEXT = 80_000_000
/** What is held takes so much room at least. */
const LEAST_SIZE = 500
/** After more changes than these, the rows are read afresh. */
const MOST_CHANGES = 1000
/** So many rows are read at once. The texts of a whole list would keep the garbage collector busy. */
const PAGE = 2000

class Memory {
  private size = 0
  private readonly held = new Map<string, Held>()
  private readonly tooLong = new Set<string>()
  private readonly coming = new Map<string, { version: number; held: Promise<Held> }>()
  private readonly asked = new Map<number, Promise<Map<string, number>>>()

  constructor(private readonly database: Database) {}

  /** The versions of a company's lists. One statement answers everybody who asks at the same moment. */
  versions(company: number) {
    let asked = this.asked.get(company)
    if (!asked) {
      asked = new Promise(setImmediate).then(async () => {
        this.asked.delete(company)
        const { text } = await this.database.json`
          select list, version from list_versions where company = ${company} order by list`
        const versions: { list: string; version: number }[] = JSON.parse(text)
        return new Map(versions.map(({ list, version }) => [list, version]))
      })
      this.asked.set(company, asked)
    }
    return asked
  }

  get(name: string) {
    const held = this.held.get(name)
    if (held) {
      this.held.delete(name)
      this.held.set(name, held)
    }
    return held
  }

  isTooLong(name: string) {
    return this.tooLong.has(name)
  }

  private keep(name: string, held: Held, most: number) {
    this.drop(name)
    if (held.size > most) return void this.tooLong.add(name)
    this.held.set(name, held)
    this.size += held.size + LEAST_SIZE
    for (const first of this.held.keys()) {
      if (this.size <= MOST_TEXT) break
      this.drop(first)
    }
  }

  private drop(name: string) {
    const held = this.held.get(name)
    if (held) this.size -= held.size + LEAST_SIZE
    this.held.delete(name)
  }

  /** Those who ask while the rows are being read wait for the same ones. */
  async upToDate(name: string, version: number, origin: Origin<unknown>): Promise<Held> {
    const held = this.get(name)
    if (held && held.version >= version) return held
    const last = this.coming.get(name)
    if (last && last.version >= version) return last.held
    const next = Promise.allSettled([last?.held]).then(async () => {
      const now = await broughtTo(version, this.held.get(name), origin)
      this.keep(name, now, origin.most ?? MOST_TEXT)
      return now
    })
    this.coming.set(name, { version, held: next })
    try {
      return await next
    } finally {
      if (this.coming.get(name)?.held === next) this.coming.delete(name)
    }
  }
}

const memories = new WeakMap<Database, Memory>()

function memoryFor(database: Database) {
  const memory = memories.get(database) ?? new Memory(database)
  memories.set(database, memory)
  return memory
}

/** The `sql` of one GET, which fills the memory, or of a change, which only looks into it: what it reads may still be undone. */
interface Remembering {
  memory?: Memory
  /** A GET asks for a company's versions once, however many lists it reads. */
  versions?: Map<number, Promise<Map<string, number>>>
  glance?: Memory
  /** The texts of single rows that a change has read or written. */
  rows?: Map<string, string | undefined>
}

export const withMemory = (database: Database): Sql =>
  Object.assign(checkingNumbers<Sql>(database.sql), { memory: memoryFor(database), versions: new Map() })

export const withGlance = (database: Database, sql: Sql): Sql =>
  Object.assign(checkingNumbers<Sql>(sql), { glance: memoryFor(database), rows: new Map() })

export const rowsOfChange = (sql: Sql & Remembering) => sql.rows

/** Whatever else is kept for this database's readers can hang on it. */
export const memoryOf = (sql: Sql & Remembering) => sql.memory

/** How far each of a company's lists had come when this GET began to read them. */
export function versionsOf({ memory, versions }: Sql & Remembering, company: number) {
  const asked = versions!.get(company) ?? memory!.versions(company)
  versions!.set(company, asked)
  return asked
}

/**
 * The rows, oldest first; undefined where they aren't held. Requests share them, so they are frozen. Until one changes,
 * the answer is the same array.
 */
export async function heldRows<Row>(sql: Sql & Remembering, origin: Origin<Row>) {
  const { company, list, part } = origin
  const name = JSON.stringify([company, list, part])
  const held = await (sql.memory ? forReading : forChange)(sql, name, origin)
  return held?.rows as readonly Row[] | undefined
}

async function forReading(sql: Sql & Remembering, name: string, origin: Origin<unknown>) {
  if (sql.memory!.isTooLong(name)) return undefined
  const versions = await versionsOf(sql, origin.company)
  return sql.memory!.upToDate(name, versions.get(origin.list) ?? 0, origin)
}

/** What the change itself has written belongs to it alone. */
async function forChange(sql: Sql & Remembering, name: string, origin: Origin<unknown>) {
  const held = sql.glance?.get(name)
  if (!held) return undefined
  const [now] = await sql<{ version: number }>`
    select version from list_versions where company = ${origin.company} and list = ${origin.list}`
  const behind = (now?.version ?? 0) - held.version
  // A job may have changed the list since this change began. Then only the database knows how it was.
  if (behind < 0 || behind > MOST_CHANGES) return undefined
  return behind ? withChanges(held, origin) : held
}

async function broughtTo(version: number, before: Held | undefined, origin: Origin<unknown>) {
  const isNear = before && version - before.version <= MOST_CHANGES
  const { version: reached, ...held } = await withChanges(
    isNear ? before : await afresh(version, origin),
    origin,
  )
  return { ...held, version: Math.max(version, reached) }
}

async function afresh(version: number, origin: Origin<unknown>): Promise<Held> {
  const entries: Entry<unknown>[] = []
  let page: Stored[] = []
  do {
    page = await origin.page(page.at(-1)?.place ?? Number.MAX_SAFE_INTEGER, PAGE)
    for (const stored of page) entries.push(...entryOf(stored, origin))
  } while (page.length === PAGE)
  return heldOf(version, entries.toReversed())
}

/** Takes in what has changed since, also what changed while the pages were read. */
async function withChanges(before: Held, origin: Origin<unknown>): Promise<Held> {
  const entries = [...before.entries]
  let { version } = before
  let changes
  do {
    changes = await origin.changes(version, MOST_CHANGES)
    for (const stored of changes) {
      const at = positionOf(stored.place, entries)
      entries.splice(at, entries[at]?.place === stored.place ? 1 : 0, ...entryOf(stored, origin))
      version = stored.version
    }
  } while (changes.length === MOST_CHANGES)
  return version === before.version ? before : heldOf(version, entries)
}

function heldOf(version: number, entries: Entry<unknown>[]): Held {
  const rows = []
  let size = 0
  for (const entry of entries) {
    rows.push(entry.row)
    size += entry.size
  }
  return { version, entries, rows, size }
}

function entryOf({ place, data }: Stored, origin: Origin<unknown>): Entry<unknown>[] {
  const whole = data && JSON.parse(data)
  const row = whole && origin.kept(whole)
  if (row === undefined || row === null) return []
  const size = row === whole ? data!.length : JSON.stringify(row).length
  return [{ place, row: frozen(row), size }]
}

/** Where the entry of that place is, or belongs. */
function positionOf(place: number, entries: readonly Entry<unknown>[]) {
  let [from, to] = [0, entries.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (entries[middle]!.place < place) from = middle + 1
    else to = middle
  }
  return from
}

function frozen<Value>(value: Value) {
  if (typeof value !== 'object' || !value) return value
  for (const key in value) frozen(value[key])
  return Object.freeze(value)
}
