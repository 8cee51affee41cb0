/** Keeps docs/tables.md true: each table as all its steps together have made it. `npx vitest run tables -u` rewrites it. */
import { expect, test } from 'vitest'
import { groupBy } from '../api/groups'
import { shareTestApp } from './testing/app'

/**
 * Part of the compared page, so a change of wording here also needs `-u`. It opens the code fence
 * that the test closes after the last table.
 */
const HEAD = `# The tables as they are now

Steps in SQL have made them one after the other; this is what came of all of them (\`npx vitest run tables -u\` after
a new step). The columns in brackets are a table's key. What a list keeps (\`list('counts', …)\`) is a row of \`list_rows\`
instead, and its fields are those of its type in \`api/records.ts\`.

\`\`\`
`

interface Column {
  table: string
  name: string
  type: string
  /** The column's place in the key, from 1. */
  key: number
}

test.runIf(process.env.ENGINE === 'sqlite')('the page of tables is up to date', async () => {
  const { database } = await shareTestApp()
  // `pk` is 0 for a column outside the key, which the filter on `key` below relies on. Ordering by
  // `cid` keeps the columns as the table holds them.
  const columns = await database.sql<Column>`
    select made.name as "table", col.name, lower(col.type) as type, col.pk as key
    from sqlite_master as made join pragma_table_info(made.name) as col
    where made.type = 'table' and made.name not like 'sqlite%' order by made.name, col.cid`
  const tables = [...groupBy(columns, ({ table }) => table)].map(([table, own]) => {
    // The key may run in another order than the columns: with `a` at 2 and `b` at 1, the brackets
    // show `(b, a)`.
    const key = own.filter((column) => column.key).toSorted((a, b) => a.key - b.key)
    return `${table} (${key.map(({ name }) => name).join(', ')})\n  ${own.map(({ name, type }) => `${name} ${type}`).join(', ')}\n`
  })
  await expect(`${HEAD}${tables.join('\n')}\`\`\`\n`).toMatchFileSnapshot('../docs/tables.md')
})
