/**
 * Keeps the demonstration at work: each night, what nobody has changed moves on by a day, and each month has its
 * vouchers. Otherwise all its boards would be empty and all maintenance overdue a month after the first start.
 */
import { createHash } from 'node:crypto'
import { DEMO_COMPANY } from '../api/demo'
import { groupBy } from '../api/groups'
import { DAY, dayText, daysBetween, HOUR, instantOf } from '../api/times'
import type { Change, Database, Sql, Value } from './base/database'
import type { Job } from './base/jobs'
import { nextVersion } from './base/lists'
import type { ListName } from '../api/records'
import { bookDemoMonth } from './finance/ledger/demo'

/**
 * The tables whose rows have dates, and the columns that tell a company's rows apart. The doors' passages aren't among
 * them: people go on coming and going by `demoTraffic`.
 */
const DATED = {
  list_rows: ['list', 'key'],
  announcements: ['id'],
  posts: ['id'],
  post_comments: ['post', 'id'],
  work_logs: ['id'],
  approval_documents: ['id'],
  approval_contents: ['doc'],
  pick_requests: ['id'],
  work_days: ['day', 'step', 'op', 'machine', 'worker'],
  stock_docs: ['id'],
  batches: ['id'],
  batch_moves: ['id'],
  hub_orders: ['no'],
  receivables: ['id'],
  inspection_orders: ['id'],
  attendance: ['day', 'emp'],
  expense_claims: ['id'],
  visitors: ['id'],
  fire_alarms: ['id'],
  office_tickets: ['id'],
  meet_bookings: ['id'],
  meet_sessions: ['id'],
}
type Table = keyof typeof DATED
const TABLES = Object.keys(DATED) as Table[]
export type Row = Record<string, Value>

/** Whatever somebody adds or changes after this differs from what is remembered. Call it when all is filled. */
export async function rememberDemo({ sql }: Change) {
  const [known] = await sql`select day from demo_day`
  if (known) return
  const marks: [place: string, mark: string][] = []
  for (const table of TABLES)
    for (const row of await rowsOf(sql, table)) marks.push([placeOf(table, row), markOf(row)])
  while (marks.length) {
    const some = marks.splice(0, 1000)
    const values = some.map(() => '(?, ?)').join()
    await statement(sql, `insert into demo_rows (place, mark) values ${values}`, some.flat())
  }
  await sql`insert into demo_day (day) values (${dayText()})`
}

/** Runs what gives rows another form. Those that nobody had changed before still move on afterwards. */
export async function withDemoRemembered({ sql, change }: Database, work: () => Promise<void>) {
  const known = await marksOf(sql)
  const untouched: [Table, place: string][] = []
  for (const table of known.size ? TABLES : [])
    for (const row of await rowsOf(sql, table)) {
      const place = placeOf(table, row)
      if (known.get(place) === markOf(row)) untouched.push([table, place])
    }
  await work()
  await change(async ({ sql }) => {
    for (const [table, own] of groupBy(untouched, ([table]) => table)) {
      const places = new Set(own.map(([, place]) => place))
      for (const row of await rowsOf(sql, table)) {
        const place = placeOf(table, row)
        if (places.has(place) && known.get(place) !== markOf(row)) await remember(sql, table, row)
      }
    }
  })
}

async function marksOf(sql: Sql) {
  const marks = await sql<{ place: string; mark: string }>`select place, mark from demo_rows`
  return new Map(marks.map(({ place, mark }) => [place, mark]))
}

export const moveDemoOn: Job = {
  every: HOUR,
  async run({ sql }) {
    const [last] = await sql<{ day: string }>`select day from demo_day`
    const days = last ? daysBetween(last.day, dayText()) : 0
    if (days <= 0) return
    const known = await marksOf(sql)
    for (const table of TABLES) {
      const rows = await rowsOf(sql, table)
      const untouched = rows.filter((row) => known.get(placeOf(table, row)) === markOf(row))
      // The latest first, so that none takes the place of one that has yet to move.
      const latest = untouched.sort((a, b) => (placeOf(table, a) < placeOf(table, b) ? 1 : -1))
      for (const row of latest) await move(sql, table, row, days)
    }
    if (last!.day.slice(0, 7) !== dayText().slice(0, 7)) await bookDemoMonth({ sql })
    await sql`update demo_day set day = ${dayText()}`
  },
}

async function move(sql: Sql, table: Table, row: Row, days: number) {
  const moved: Row = {}
  for (const [column, value] of Object.entries(row)) moved[column] = later(value, days)
  if (markOf(moved) === markOf(row)) return
  await sql`delete from demo_rows where place = ${placeOf(table, row)}`
  const put = table === 'list_rows' ? putInList : putInTable
  // What somebody has entered for that day stays.
  if (await put(sql, row, moved, table)) await remember(sql, table, moved)
}

async function putInTable(sql: Sql, row: Row, moved: Row, table: Table) {
  const columns = Object.keys(moved)
  const isRow = DATED[table].map((column) => `${column} = ?`).join(' and ')
  await statement(sql, `delete from ${table} where company = ? and ${isRow}`, [
    DEMO_COMPANY,
    ...keysOf(table, row),
  ])
  const [added] = await statement(
    sql,
    `insert into ${table} (${columns.join()}) values (${columns.map(() => '?').join()})
      on conflict do nothing returning company`,
    Object.values(moved),
  )
  return added
}

/** Devices ask for what has a newer version than their copy, so a row that gets another key leaves its mark. */
async function putInList(sql: Sql, row: Row, moved: Row) {
  const list = row.list as ListName
  const change = { sql, session: { company: DEMO_COMPANY } }
  await sql`update list_rows set data = null, version = ${await nextVersion(change, list)}
    where company = ${DEMO_COMPANY} and list = ${list} and key = ${row.key!}`
  const rev = await nextVersion(change, list)
  const data = JSON.stringify({ ...JSON.parse(moved.data as string), rev })
  Object.assign(moved, { version: rev, data })
  const [put] = await sql`insert into list_rows (company, list, key, place, version, ref, at, is_open, data)
    values (${DEMO_COMPANY}, ${list}, ${moved.key!}, ${moved.place!}, ${rev}, ${moved.ref!}, ${moved.at!},
      ${moved.is_open!}, ${data})
    on conflict (company, list, key) do update set place = excluded.place, version = excluded.version,
      ref = excluded.ref, at = excluded.at, is_open = excluded.is_open, data = excluded.data
    where list_rows.data is null returning key`
  return put
}

/** Days in texts and instants in milliseconds; everything else stays. */
export function later(value: Value, days: number): Value {
  if (typeof value === 'string')
    return value.replace(/(?<![\d-])20\d\d-\d\d-\d\d(?!\d)/g, (day) =>
      dayText(days, instantOf(day) || Date.now()),
    )
  const isInstant = typeof value === 'number' && value > 1.6e12 && value < 2.4e12
  return isInstant ? value + days * DAY : value
}

const keysOf = (table: Table, row: Row) => DATED[table].map((column) => row[column]!)
const placeOf = (table: Table, row: Row) => [table, ...keysOf(table, row)].join(' ')
/**
 * Empty columns don't count, so that a row stays untouched when a release adds one to its table. Neither does how many
 * have read an announcement.
 */
function markOf(row: Row) {
  const filled = Object.entries(row).filter(([column, value]) => value && column !== 'readers')
  return createHash('sha256').update(JSON.stringify(filled.sort())).digest('base64')
}

async function remember(sql: Sql, table: Table, row: Row) {
  const [place, mark] = [placeOf(table, row), markOf(row)]
  await sql`insert into demo_rows (place, mark) values (${place}, ${mark})
    on conflict (place) do update set mark = excluded.mark`
}

async function rowsOf(sql: Sql, table: Table) {
  const rows = await statement(sql, `select * from ${table} where company = ?`, [DEMO_COMPANY])
  return rows.filter(({ data }) => data !== null)
}

const known = new Map<string, TemplateStringsArray>()

/** A statement about a table of `DATED`. Its text comes from this file and the table's own columns alone. */
export function statement(sql: Sql, text: string, values: Value[]): Promise<Row[]> {
  const parts = text.split('?')
  if (!known.has(text)) known.set(text, Object.assign(parts, { raw: parts }))
  return sql<Row>(known.get(text)!, ...values)
}
