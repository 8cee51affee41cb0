/**
 * Rows that are read all day, kept in memory between requests. Every reader asks the database for the list's version
 * and takes in what has changed, so it answers what the database would, also beside other back ends.
 */
import { getHeapStatistics } from 'node:v8'
import { type Change, type Database, onlyReads, type Sql } from './database'
import { inSteps } from './in-steps'
import { checkingNumbers } from './input'
import { madeOnce } from '../../api/made-once'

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

/** Where the kept rows come from: one list, a part of it, or what is derived from its rows. */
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

/**
 * Characters of JSON for all companies together, which take two or three times as many bytes. What was read longest ago
 * goes first.
 */
const MOST_TEXT = getHeapStatistics().heap_size_limit / 10
/** What is held takes so much room at least. */
const LEAST_SIZE = 500
/** After more changes than these, the rows are read afresh. */
const MOST_CHANGES = 1000
/** So many rows are read at once. The texts of a whole list would keep the garbage collector busy. */
export const PAGE = 2000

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

  isBehind(name: string, version: number) {
    return (this.held.get(name)?.version ?? -1) < version
  }

  isTooLong(name: string) {
    return this.tooLong.has(name)
  }

  keep(name: string, held: Held, { most = MOST_TEXT }: Origin<unknown>) {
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
      const before = this.held.get(name)
      const near = isNear(before, version) ? before : await afresh(version, origin)
      // Also what has changed while the pages were read.
      const now = await withChanges(near, version, origin)
      this.keep(name, now, origin)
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

const memoryFor = madeOnce((database: Database) => new Memory(database))

/** The `sql` of one GET, or of one change. */
interface Remembering {
  memory?: Memory
  change?: InChange
  /** What it has asked for, until it writes something. */
  answers?: Map<string, Promise<unknown>>
}

/** What a change has read, with what it has written itself. Others may have it once the change stands. */
interface InChange {
  memory: Memory
  held: Map<string, { held: Held; origin: Origin<unknown> }>
  /** How far each list has come for this change, and single rows. Both only change by what it writes. */
  versions: Map<string, number>
  rows: Map<string, unknown>
  /** How many writes are under way, and how often one has begun. */
  writing: number
  begun: number
}

export const withMemory = (database: Database): Sql =>
  Object.assign(checkingNumbers<Sql>(database.sql), { memory: memoryFor(database), answers: new Map() })

export function withMemoryOfChange(database: Database, { sql, after }: Change): Sql {
  const change: InChange = {
    memory: memoryFor(database),
    held: new Map(),
    versions: new Map(),
    rows: new Map(),
    writing: 0,
    begun: 0,
  }
  after(() => {
    for (const [name, { held, origin }] of change.held)
      if (change.memory.isBehind(name, held.version)) change.memory.keep(name, held, origin)
  })
  const asked = checkingNumbers<Sql>((text, ...values) => {
    // A new map, as what is being read just now may miss the change.
    if (own.answers.size && !onlyReads(text)) own.answers = new Map()
    return sql(text, ...values)
  })
  const own = Object.assign(asked, { change, answers: new Map() })
  return own
}

/** What a change knows; a job and an upgrade ask the database each time. */
export const knownToChange = (sql: Sql & Remembering): Pick<InChange, 'versions' | 'rows'> | undefined =>
  sql.change

/** A change reads the same rows once. Whoever writes them puts them into `rows`, or takes them out. */
export async function readOnce<Rows>(sql: Sql, id: string, read: () => Promise<Rows>) {
  const rows = knownToChange(sql)?.rows as Map<string, Rows> | undefined
  if (rows?.has(id)) return rows.get(id)!
  const found = await read()
  // What the change has written meanwhile is newer.
  if (!rows?.has(id)) rows?.set(id, found)
  return found
}

/**
 * Gives rows their version and stores them. What is read meanwhile may have the version without the rows, so the memory
 * doesn't take it.
 */
export async function whileWriting<Written>({ change }: Sql & Remembering, write: () => Promise<Written>) {
  if (!change) return write()
  change.writing++
  change.begun++
  try {
    return await write()
  } finally {
    change.writing--
  }
}

/** What several parts of a request ask for is read once. Another name is another question. */
export function askedOnce<Found>(
  { answers }: Sql & Remembering,
  name: string,
  read: () => Promise<Found>,
): Promise<Found> {
  const found = (answers?.get(name) as Promise<Found> | undefined) ?? read()
  answers?.set(name, found)
  return found
}

/** Whatever else is kept for this database's readers can hang on it. */
export const memoryOf = (sql: Sql & Remembering) => sql.memory

/** How far each of a company's lists had come when this GET began to read them. */
export const versionsOf = (sql: Sql & Remembering, company: number) =>
  askedOnce(sql, `versions ${company}`, () => sql.memory!.versions(company))

/**
 * The rows, oldest first; undefined where they aren't held. Requests share them, so they are frozen. Until one changes,
 * the answer is the same array.
 */
export async function heldRows<Row>(sql: Sql & Remembering, origin: Origin<Row>) {
  const { company, list, part } = origin
  const name = `${company} ${list} ${part}`
  const held = sql.memory
    ? await forReading(sql, name, origin)
    : sql.change && (await forChange(sql, name, origin))
  return held?.rows as readonly Row[] | undefined
}

async function forReading(sql: Sql & Remembering, name: string, origin: Origin<unknown>) {
  if (sql.memory!.isTooLong(name)) return undefined
  const versions = await versionsOf(sql, origin.company)
  return sql.memory!.upToDate(name, versions.get(origin.list) ?? 0, origin)
}

/** A change reads in its own transaction, and never waits for others, who may be waiting for it. */
async function forChange(sql: Sql & Remembering, name: string, origin: Origin<unknown>) {
  const { memory, held, versions, writing, begun } = sql.change!
  if (memory.isTooLong(name)) return undefined
  const before = held.get(name)?.held ?? memory.get(name)
  const key = `${origin.company} ${origin.list}`
  const stored = versions.get(key) ?? (await versionFor(sql, origin))
  // A write beside this read may have told a newer one meanwhile.
  const version = versions.get(key) ?? stored
  versions.set(key, version)
  // A job may have changed the list since this change began. Then only the database knows how it was.
  if (before && before.version > version) return undefined
  if (before?.version === version) return before
  const reached = await (isNear(before, version)
    ? withChanges(before, version, origin)
    : afresh(version, origin))
  if (!writing && begun === sql.change!.begun) held.set(name, { held: reached, origin })
  return reached
}

async function versionFor(sql: Sql, { company, list }: Origin<unknown>) {
  const [now] = await sql<{ version: number }>`
    select version from list_versions where company = ${company} and list = ${list}`
  return now?.version ?? 0
}

/** So far behind, the rows are read afresh. */
const isNear = (held: Held | undefined, version: number): held is Held =>
  held !== undefined && version - held.version <= MOST_CHANGES

async function afresh(version: number, origin: Origin<unknown>): Promise<Held> {
  const entries: Entry<unknown>[] = []
  let page: Stored[] = []
  do {
    page = await origin.page(page.at(-1)?.place ?? Number.MAX_SAFE_INTEGER, PAGE)
    entries.push(...(await inSteps(page, (stored) => entryOf(stored, origin))).flat())
  } while (page.length === PAGE)
  return heldOf(version, entries.toReversed())
}

/** Takes in what has changed since, which leads to that version at least. */
async function withChanges(before: Held, least: number, origin: Origin<unknown>): Promise<Held> {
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
  return version > before.version
    ? heldOf(Math.max(version, least), entries)
    : { ...before, version: Math.max(version, least) }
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
