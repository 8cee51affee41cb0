/** Finds what is stored as JSON, and lets the compiler say whether it fits the types by which today's code reads it. */
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { JSON_COLUMNS } from './json-columns'
import { unfitting } from './typed-json'

export interface StoredJson {
  /** The list, or the table and column: "customers", "shifts.data". */
  place: string
  json: string
  table: string
  /** The whole row in which it stands. */
  row: Record<string, unknown>
}

export function* storedJson(folder: string): Generator<StoredJson> {
  const database = new Sqlite(join(folder, 'factory.db'), { readonly: true })
  const tables = database.prepare<[], string>(`select name from sqlite_schema where type = 'table'`).pluck()
  for (const table of tables.all())
    for (const row of database.prepare<[], StoredJson['row']>(`select * from ${table}`).iterate())
      for (const [column, json] of Object.entries(row))
        if (typeof json === 'string' && isJson(json))
          yield { place: table === 'list_rows' ? String(row.list) : `${table}.${column}`, json, table, row }
  database.close()
}

/** JSON that nobody has entered would never be held against its type. */
export function refuseUnknownJson(folder: string) {
  for (const { place, table } of storedJson(folder))
    if (table !== 'list_rows' && !(place in JSON_COLUMNS))
      throw new Error(`Enter in server/testing/json-columns.ts what JSON ${place} holds`)
}

/** Why some of it doesn't fit: "chainOrders: Property 'colour' is missing in older rows but required in type 'ChainOrder'". */
export const misfits = (stored: readonly StoredJson[]) => unfitting(stored.map(typed), 'older rows')

/** What fits. */
export function fitting(stored: readonly StoredJson[]) {
  const complaints = unfitting(
    stored.map((each, at) => ({ ...typed(each), place: String(at) })),
    'a row',
  )
  const wrong = new Set(complaints.map((text) => Number.parseInt(text)))
  return stored.filter((_, at) => !wrong.has(at))
}

const typed = ({ place, json }: StoredJson) => ({ place, json, type: `(Lists & Columns)['${place}']` })

function isJson(text: string) {
  if (!/^[{[]/.test(text)) return false
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
