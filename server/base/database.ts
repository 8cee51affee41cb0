/**
 * The database as the back end sees it, whichever engine runs: SQLite in a file, or a PostgreSQL server.
 * `sql` is a tagged template: values travel apart from the text, so no input can become SQL.
 */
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

export function openDatabase(settings: { url: string; folder: string }): Promise<Database> {
  return settings.url ? openPostgres(settings.url) : openSqlite(settings.folder)
}
