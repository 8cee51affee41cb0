/**
 * The database as the back end sees it, whichever engine runs: SQLite in a file, or a PostgreSQL server.
 * `sql` is a tagged template: values travel apart from the text, so no input can become SQL.
 */
import { openPostgres } from './engines/postgres'
import { openSqlite } from './engines/sqlite'
import type { Database } from './engines/types'

export { claimFolder } from './engines/sqlite'
export { type Change, type Database, Json, type Sql, Unavailable, type Value } from './engines/types'

export function openDatabase(settings: { url: string; folder: string }): Promise<Database> {
  return settings.url ? openPostgres(settings.url) : openSqlite(settings.folder)
}
