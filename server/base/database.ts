/**
 * The database as the back end sees it, whichever engine runs: SQLite in a file, or a PostgreSQL server.
 * `sql` is a tagged template: values travel apart from the text, so no input can become SQL.
 */
import { openPostgres } from './engines/postgres'
import { openSqlite } from './engines/sqlite'
import type { Database, Sql } from './engines/types'

export { type Change, type Database, Json, type Sql, Unavailable, type Value } from './engines/types'

const readers = new WeakSet<Sql>()

export async function openDatabase(settings: { url: string; folder: string }): Promise<Database> {
  const database = await (settings.url ? openPostgres(settings.url) : openSqlite(settings.folder))
  readers.add(database.sql)
  return database
}

/** Whether this `sql` sees only what stands. A change's own also sees what may still be undone. */
export const isOutsideChange = (sql: Sql) => readers.has(sql)
