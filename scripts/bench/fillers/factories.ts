/** Makes further factories of a filled one on PostgreSQL: each has its own records, and the same people work in all. */
import { Client } from 'pg'
import { openDatabase } from '../../../server/base/database'
import { openSessions } from './year'

export async function copyFactory(url: string, from: number, to: number[]) {
  await Promise.all(to.map((company) => copyRows(url, from, company)))
  const database = await openDatabase({ url, folder: '' })
  for (const company of to) await database.change(({ sql }) => openSessions(sql, company))
  await database.close()
  await settle(url)
}

/**
 * Lets PostgreSQL do at once what it would do within minutes: learn how large the new factories are, without which it
 * reads them as if they were empty, and write them to the disk.
 */
async function settle(url: string) {
  const client = new Client(url)
  await client.connect()
  await client.query('vacuum analyze')
  await client.query('checkpoint')
  await client.end()
}

async function copyRows(url: string, from: number, to: number) {
  const client = new Client(url)
  await client.connect()
  await client.query('set session_replication_role = replica; set synchronous_commit = off')
  const { rows: tables } = await client.query<{ name: string }>(
    `select table_name as name from information_schema.columns where column_name = 'company' and table_schema = 'public'`,
  )
  const copy = (table: string, key: string) =>
    // A row whose key doesn't name the company, such as a session, stays the first factory's own.
    client.query(
      `insert into ${table} select (json_populate_record(row_, json_build_object('${key}', $2::bigint))).*
       from ${table} row_ where row_.${key} = $1 on conflict do nothing`,
      [from, to],
    )
  await copy('companies', 'id')
  for (const { name } of tables) await copy(name, 'company')
  await client.end()
}
