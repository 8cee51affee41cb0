/**
 * The only file that knows which database engine runs: SQLite in a file, or a PostgreSQL server.
 * `sql` is a tagged template: values travel apart from the text, so no input can become SQL.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import postgres from 'postgres'

export type Value = string | number | boolean | null | Uint8Array
export type Sql = <Row = Record<string, unknown>>(
  text: TemplateStringsArray,
  ...values: Value[]
) => Promise<Row[]>

export interface Change {
  sql: Sql
  /** Hands over what reaches outside the database. It happens once, when the change stands. */
  after(effect: Effect): void
}

export interface Database {
  /** Reads what is committed. */
  sql: Sql
  /** Reads rows that go into a reply as they are: the database writes their JSON, which is faster. */
  json: <Row>(text: TemplateStringsArray, ...values: Value[]) => Promise<Json<Row[]>>
  /**
   * What `load` reads, from memory while no change has been committed since. Between several back ends nobody knows
   * that in time, so there it is read anew.
   */
  remember<T>(name: string, load: () => Promise<T>): Promise<T>
  /**
   * Runs `work` as if it were alone: all of it happens, or nothing. It may run again after a collision, so it
   * does nothing but read and write through the `sql` it is given. Changes don't nest.
   */
  change<T>(work: Work<T>): Promise<T>
  /** Tells every back end on this database, this one included. A message names things and doesn't carry them. */
  publish(topic: string, message: unknown): void
  subscribe(listener: Listener): void
  /** Brings each subsystem's tables to their newest step; runs once however many back ends start together. */
  migrate(steps: Record<string, string[]>): Promise<void>
  /** Finishes the changes that wait, and lets go of the database. */
  close(): Promise<void>
}

/** JSON text of a value of that type. */
export class Json<Data> {
  declare readonly type: Data
  constructor(readonly text: string) {}
}

type Work<T> = (change: Change) => Promise<T>
type Effect = () => unknown
type Listener = (topic: string, message: unknown) => void

export function openDatabase(settings: { url: string; folder: string }): Promise<Database> {
  return settings.url ? openPostgres(settings.url) : openSqlite(settings.folder)
}

async function openSqlite(folder: string): Promise<Database> {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'factory.db')
  const writer = new Sqlite(file)
  writer.pragma('journal_mode = WAL')
  writer.pragma('synchronous = FULL') // an acknowledged change outlives a power cut
  writer.pragma('foreign_keys = ON')
  const reader = new Sqlite(file)
  reader.pragma('query_only = ON')

  const read = sqliteRows(reader)
  const readJson = sqliteRows(reader, (text) => reader.prepare(asJson(reader, text)))
  const write = sqliteRows(writer)
  const writeSql: Sql = async <Row>(text: TemplateStringsArray, ...values: Value[]) =>
    write(text, values) as Row[]
  const [beginReading, endReading] = prepareAll(reader, 'begin', 'commit')
  const [begin, commit, rollback] = prepareAll(writer, 'begin immediate', 'commit', 'rollback')
  const [savepoint, undo, release] = prepareAll(writer, 'savepoint one', 'rollback to one', 'release one')

  /** Reads between two changes share a snapshot, and so the price of its locks; it lasts 10 ms at most. */
  function look() {
    if (reader.inTransaction) return
    beginReading.run()
    setTimeout(lookAway, 10)
  }

  function lookAway() {
    if (reader.inTransaction) endReading.run()
  }

  const remembered = new Map<string, Promise<unknown>>()

  /** Whoever reads from now on sees what was committed. */
  function keep() {
    commit.run()
    lookAway()
    remembered.clear()
  }

  let waiting: { work: Work<unknown>; done: (result: unknown) => void; failed: (error: unknown) => void }[] =
    []
  let busy: Promise<void> | undefined

  async function workOff() {
    while (waiting.length) {
      await new Promise(setImmediate) // gathers what arrived in this turn
      const group = waiting
      waiting = []
      try {
        for (const answer of await together(group)) answer()
      } catch (error) {
        // A full disk, say: nothing of the group was kept, and every one of them is told so.
        for (const { failed } of group) failed(error)
      }
    }
    busy = undefined
  }

  /** Changes that wait share one write to the disk, each in a savepoint of its own, and are answered after it. */
  async function together(group: typeof waiting) {
    const answers: (() => void)[] = []
    try {
      begin.run()
      for (const { work, done, failed } of group) {
        const effects: Effect[] = []
        savepoint.run()
        try {
          const result = await carryOut(work, writeSql, effects)
          answers.push(() => done(result), ...effects.map((effect) => () => runEffect(effect)))
        } catch (error) {
          if (!writer.inTransaction) throw error
          undo.run()
          answers.push(() => failed(error))
        }
        release.run()
      }
      keep()
      return answers
    } finally {
      if (writer.inTransaction) rollback.run()
    }
  }

  async function close(): Promise<void> {
    if (busy) return busy.then(close)
    reader.close()
    writer.close()
  }

  const listeners: Listener[] = []
  return {
    async sql<Row>(text: TemplateStringsArray, ...values: Value[]) {
      look()
      return read(text, values) as Row[]
    },
    async json(text, ...values) {
      look()
      const [row] = readJson(text, values) as [{ json: string }]
      return new Json(row.json)
    },
    remember<T>(name: string, load: () => Promise<T>) {
      const known = remembered.get(name) as Promise<T> | undefined
      if (known) return known
      if (remembered.size >= 10_000) remembered.clear()
      const loaded = load()
      remembered.set(name, loaded)
      loaded.catch(() => remembered.delete(name))
      return loaded
    },
    change<T>(work: Work<T>) {
      return new Promise<T>((done, failed) => {
        waiting.push({ work, done: done as (result: unknown) => void, failed })
        busy ??= workOff()
      })
    },
    publish: (topic, message) => listeners.forEach((listener) => runEffect(() => listener(topic, message))),
    subscribe: (listener) => void listeners.push(listener),
    async migrate(steps) {
      begin.run()
      try {
        await applySteps(steps, writeSql, async (text) => void writer.exec(text))
        keep()
      } finally {
        if (writer.inTransaction) rollback.run()
      }
    },
    close,
  }
}

function prepareAll<Texts extends string[]>(connection: Sqlite.Database, ...texts: Texts) {
  return texts.map((text) => connection.prepare(text)) as { [Text in keyof Texts]: Sqlite.Statement<[]> }
}

/** Each text is prepared once: a template's strings are the same object at every call. */
function sqliteRows(connection: Sqlite.Database, prepare = (text: string) => connection.prepare(text)) {
  const prepared = new WeakMap<TemplateStringsArray, Sqlite.Statement<unknown[]>>()
  return (strings: TemplateStringsArray, values: Value[]): unknown[] => {
    let statement = prepared.get(strings)
    if (!statement) prepared.set(strings, (statement = prepare(strings.join('?'))))
    for (let i = 0; i < values.length; i++) if (typeof values[i] === 'boolean') values[i] = Number(values[i])
    if (statement.reader) return statement.all(...values)
    statement.run(...values)
    return []
  }
}

/** A query whose one row is the JSON text of all rows. */
function asJson(connection: Sqlite.Database, text: string) {
  const columns = connection.prepare(text).columns()
  const fields = columns.map(({ name }) => `'${name}', "${name}"`)
  return `select json_group_array(json_object(${fields.join()})) as json from (${text})`
}

async function openPostgres(url: string): Promise<Database> {
  const pool = postgres(url, {
    max: 12,
    onnotice: () => {},
    types: {
      // Whole numbers and sums of them arrive as numbers; ids and times stay far below 2^53.
      whole: { to: 20, from: [20, 1700], parse: Number, serialize: String },
    },
  })
  const listeners: Listener[] = []
  await pool.listen('factory', (text) => {
    const { topic, message } = JSON.parse(text)
    for (const listener of listeners) runEffect(() => listener(topic, message))
  })

  async function change<T>(work: Work<T>) {
    for (let tries = 1, taken = 0; ; tries++) {
      const effects: Effect[] = []
      try {
        const result = await pool.begin('isolation level serializable', (transaction) =>
          carryOut(work, postgresSql(transaction), effects),
        )
        effects.forEach(runEffect)
        return result as T
      } catch (error) {
        // A unique key that another change took first: run again, the work sees the other's row and answers for
        // itself.
        const again = collided(error) ? tries < 200 : codeOf(error) === '23505' && ++taken < 3
        if (!again) throw error
        await new Promise((go) => setTimeout(go, Math.random() * Math.min(4 * tries, 100)))
      }
    }
  }

  const underWay = new Set<Promise<unknown>>()
  return {
    sql: postgresSql(pool),
    async json(strings, ...values) {
      const text = `select coalesce(json_agg(each), '[]')::text as json from (${postgresText(strings)}) each`
      const [row] = await postgresRows<{ json: string }>(pool, text, values)
      return new Json(row!.json)
    },
    remember: (_, load) => load(),
    change<T>(work: Work<T>) {
      const changed = change(work)
      underWay.add(changed)
      return changed.finally(() => underWay.delete(changed))
    },
    publish: (topic, message) => runEffect(() => pool.notify('factory', JSON.stringify({ topic, message }))),
    subscribe: (listener) => void listeners.push(listener),
    async migrate(steps) {
      await pool.begin(async (transaction) => {
        await transaction`select pg_advisory_xact_lock(7201)`
        const run = async (text: string) => void (await transaction.unsafe(text).simple())
        await run(
          `do $$ begin create domain blob as bytea; exception when duplicate_object then null; end $$`,
        )
        await applySteps(steps, postgresSql(transaction), run)
      })
    },
    async close() {
      await Promise.allSettled(underWay)
      await pool.end({ timeout: 5 })
    },
  }
}

const postgresTexts = new WeakMap<TemplateStringsArray, string>()

function postgresText(strings: TemplateStringsArray) {
  let text = postgresTexts.get(strings)
  if (text === undefined) {
    text = strings.reduce((before, part, i) => `${before}$${i}${part}`)
    postgresTexts.set(strings, text)
  }
  return text
}

function postgresSql(client: postgres.Sql | postgres.TransactionSql): Sql {
  return (strings, ...values) => postgresRows(client, postgresText(strings), values)
}

async function postgresRows<Row>(
  client: postgres.Sql | postgres.TransactionSql,
  text: string,
  values: Value[],
) {
  const plain = values.map((value) => {
    if (typeof value === 'boolean') return Number(value)
    // PostgreSQL keeps no text with this character, which nobody types.
    return typeof value === 'string' ? value.replaceAll('\0', '') : value
  })
  return [
    ...(await client.unsafe(text, plain as postgres.ParameterOrJSON<never>[], { prepare: true })),
  ] as Row[]
}

/** A serialisation failure or a deadlock: run again, the change has its turn. */
function collided(error: unknown) {
  return ['40001', '40P01'].includes(codeOf(error))
}

function codeOf(error: unknown) {
  return String((error as { code?: string } | undefined)?.code)
}

/** A change in which a statement failed doesn't stand, whatever its work made of the error. */
async function carryOut<T>(work: Work<T>, sql: Sql, effects: Effect[]): Promise<T> {
  let failure: unknown
  const strict: Sql = async (text, ...values) => {
    if (failure) throw failure
    try {
      return await sql(text, ...values)
    } catch (error) {
      failure = error
      throw error
    }
  }
  try {
    const result = await work({ sql: strict, after: (effect) => effects.push(effect) })
    if (failure) throw failure
    return result
  } catch (error) {
    throw collided(failure) ? failure : error
  }
}

async function applySteps(
  subsystems: Record<string, string[]>,
  sql: Sql,
  run: (text: string) => Promise<void>,
) {
  await run('create table if not exists migrations (subsystem text primary key, step bigint not null)')
  for (const [subsystem, steps] of Object.entries(subsystems)) {
    const [at] = await sql<{ step: number }>`select step from migrations where subsystem = ${subsystem}`
    const missing = steps.slice(at?.step ?? 0)
    for (const step of missing) await run(step)
    if (!missing.length) continue
    await sql`insert into migrations (subsystem, step) values (${subsystem}, ${steps.length})
      on conflict (subsystem) do update set step = excluded.step`
  }
}

async function runEffect(effect: Effect) {
  try {
    await effect()
  } catch (error) {
    console.error(error)
  }
}
