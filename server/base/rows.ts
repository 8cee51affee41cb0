/** Storing a row of a subsystem's own table. */
import type { Sql, Value } from './database'

/** By the names of the columns. They are written in the code: nothing that anybody has typed becomes one. */
type Columns = Record<string, Value>

/** An engine prepares each text once, and knows it again by its being the same object. */
const texts = new Map<string, TemplateStringsArray>()

/** Adds the row, or gives the one that has this key these `columns`. Only a new one gets what is `fresh`, too. */
export async function putRow(sql: Sql, table: string, key: Columns, columns: Columns, fresh: Columns = {}) {
  const row = { ...key, ...columns, ...fresh }
  const [names, changes] = [
    Object.keys(row),
    Object.keys(columns).map((name) => `${name} = excluded.${name}`),
  ]
  const begin = `insert into ${table} (${names.join(', ')}) values (`
  const end = `) on conflict (${Object.keys(key).join(', ')}) do update set ${changes.join(', ')}`
  if (!texts.has(begin + end)) {
    if (!/^[\w ,.=()]+$/.test(begin + end)) throw new Error(`No names of columns: ${names.join(', ')}`)
    const parts = [begin, ...names.slice(1).fill(', '), end]
    texts.set(begin + end, Object.assign(parts, { raw: parts }))
  }
  await sql(texts.get(begin + end)!, ...Object.values(row))
}
