/** Copies a filled SQLite database into PostgreSQL, which takes a fraction of the time of filling it again. */
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { Client } from 'pg'
import { openDatabase } from '../base/database'
import { tables } from '../subsystems'

const ROWS_AT_ONCE = 10_000

export async function copyToPostgres(folder: string, url: string) {
  const from = new Sqlite(join(folder, 'factory.db'), { readonly: true })
  const database = await openDatabase({ url, folder })
  await database.migrate(asFarAs(from))
  await database.close()

  const names = from
    .prepare<[], string>(`select name from sqlite_schema where type = 'table' and name not like 'sqlite%'`)
    .pluck()
    .all()
  await Promise.all(
    [1, 2, 3, 4].map(async () => {
      const to = new Client(url)
      // When one copy fails, the server ends the others' connections; the first failure is the one to read.
      to.on('error', () => {})
      await to.connect()
      // The tables come in any order, so their references are not checked.
      await to.query('set session_replication_role = replica; set synchronous_commit = off')
      for (let table; (table = names.shift());) {
        // A table that later steps drop isn't made any more.
        const { rows } = await to.query('select to_regclass($1) as made', [table])
        if (rows[0].made) await copyTable(from, to, table)
      }
      await to.end()
    }),
  )
  from.close()
}

/** The steps by which the copied database's tables were made. Later ones are left to whoever opens the copy. */
function asFarAs(from: Sqlite.Database) {
  const taken = from.prepare<[string], number>('select max(step) from migrations where subsystem = ?').pluck()
  return Object.fromEntries(
    Object.entries(tables).map(([subsystem, steps]) => [
      subsystem,
      steps.slice(0, taken.get(subsystem) ?? 0),
    ]),
  )
}

async function copyTable(from: Sqlite.Database, to: Client, table: string) {
  const columns = from.prepare(`select * from ${table}`).columns()
  const fields = columns.map(({ name, type }) =>
    type?.toLowerCase() === 'blob' ? `'${name}', '\\x' || hex("${name}")` : `'${name}', "${name}"`,
  )
  const after = from.prepare<[number], { last: number | null; json: string }>(`
    select max(place_) as last, json_group_array(json_object(${fields.join()})) as json
    from (select rowid as place_, * from ${table} where rowid > ? order by rowid limit ${ROWS_AT_ONCE})`)
  const insert = `insert into ${table} select * from json_populate_recordset(null::${table}, $1) on conflict do nothing`
  for (let part = after.get(0)!; part.last !== null; part = after.get(part.last)!)
    await to.query(insert, [part.json])
  await to.query(`vacuum analyze ${table}`)
}
