/**
 * The database as the back end sees it, whichever engine runs: SQLite in a file, or a PostgreSQL server.
 * `sql` is a tagged template: values travel apart from the text, so no input can become SQL.
 */
import { madeOnce } from '../../api/made-once'
import { statesWith } from '../../api/states'
import { openPostgres } from './engines/postgres'
import { openSqlite } from './engines/sqlite'
import { type Database, Names } from './engines/types'

export { claimFolder } from './engines/sqlite'
export { type Change, type Database, Json, Names, type Sql, Unavailable, type Value } from './engines/types'

/**
 * For `status in ${states(REPORT_STATES, 'waiting')}`: the states whose table says so. No query names a state itself, so that
 * a new one counts wherever its meaning does.
 */
export const states = <State extends string, Meaning extends object>(
  table: Record<State, Meaning>,
  meaning: keyof Meaning,
) => new Names(statesWith(table, meaning))

/** Whether a statement changes nothing. */
export const onlyReads = madeOnce((text: TemplateStringsArray) => /^\s*select\b/i.test(text[0]!))

export function openDatabase(settings: { url: string; folder: string }): Promise<Database> {
  return settings.url ? openPostgres(settings.url) : openSqlite(settings.folder)
}

const SINCE = Date.UTC(2026, 0)
let last = 0

/** Between two ids there is room for what is entered anew later. */
export const ROOM = 16

/** Rises with time, differs between back ends by its last digits, and stays exact as a number. */
export function newId() {
  const now = (Date.now() - SINCE) * 4096 + Math.floor(Math.random() * 4096)
  return (last = Math.max(now, last + ROOM))
}

/** No id is below this one that was made at that time or later. */
export const firstIdAt = (time: number) => Math.max(0, (time - SINCE) * 4096)
export const timeOfId = (id: number) => SINCE + Math.floor(id / 4096)
