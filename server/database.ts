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
  after(effect: () => unknown): void
}

export interface Database {
  /** Reads what is committed. */
  sql: Sql
  /**
   * Runs `work` as if it were alone: all of it happens, or nothing. It may run again after a collision, so it
   * does nothing but read and write through the `sql` it is given. Changes don't nest.
   */
  change<T>(work: (change: Change) => Promise<T>): Promise<T>
  /** Tells every back end on this database, this one included. */
  publish(topic: string, message: unknown): void
  subscribe(listener: (topic: string, message: unknown) => void): void
  /** Brings each subsystem's tables to their newest step; runs once however many back ends start together. */
  migrate(steps: Record<string, string[]>): Promise<void>
  close(): Promise<void>
}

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
  writer.pragma('busy_timeout = 5000')
  const reader = new Sqlite(file)
  reader.pragma('query_only = ON')
  reader.pragma('busy_timeout = 5000')

  const write = sqliteSql(writer)
  const [begin, commit, rollback, savepoint, undo, release] = [
    'begin immediate',
    'commit',
    'rollback',
    'savepoint one',
    'rollback to one',
    'release one',
  ].map((text) => writer.prepare(text)) as [Run, Run, Run, Run, Run, Run]

  interface Waiting {
    work: (change: Change) => Promise<unknown>
    done: (result: unknown) => void
    failed: (error: unknown) => void
  }
  let waiting: Waiting[] = []
  let busy: Promise<void> | undefined

  /** Changes that wait share one write to the disk, each in a savepoint of its own, and are answered after it. */
  async function work() {
    while (waiting.length) {
      await new Promise(setImmediate) // gathers what arrived in this turn
      const group = waiting
      waiting = []
      const answers: (() => void)[] = []
      const effects: (() => unknown)[] = []
      try {
        begin.run()
        for (const { work, done, failed } of group) {
          savepoint.run()
          const own: (() => unknown)[] = []
          try {
            const result = await work({ sql: write, after: (effect) => own.push(effect) })
            effects.push(...own)
            answers.push(() => done(result))
          } catch (error) {
            undo.run()
            answers.push(() => failed(error))
          }
          release.run()
        }
        commit.run()
      } catch (error) {
        // A full disk, say: nothing of the group is kept, and every one of them is told so.
        if (writer.inTransaction) rollback.run()
        for (const { failed } of group) failed(error)
        continue
      }
      for (const answer of answers) answer()
      for (const effect of effects) runEffect(effect)
    }
    busy = undefined
  }

  const listeners: ((topic: string, message: unknown) => void)[] = []
  return {
    sql: sqliteSql(reader),
    change<T>(job: (change: Change) => Promise<T>) {
      return new Promise<T>((done, failed) => {
        waiting.push({ work: job, done: done as (result: unknown) => void, failed })
        busy ??= work()
      })
    },
    publish: (topic, message) => listeners.forEach((listener) => listener(topic, message)),
    subscribe: (listener) => void listeners.push(listener),
    async migrate(steps) {
      await applySteps(
        steps,
        write,
        async (text) => void writer.exec(text),
        (all) => writerAlone(writer, all),
      )
    },
    async close() {
      await busy
      reader.close()
      writer.close()
    },
  }
}

type Run = Sqlite.Statement<[]>

async function writerAlone(writer: Sqlite.Database, all: () => Promise<void>) {
  writer.exec('begin immediate')
  try {
    await all()
    writer.exec('commit')
  } catch (error) {
    writer.exec('rollback')
    throw error
  }
}

/** Each text is prepared once: a template's strings are the same object at every call. */
function sqliteSql(connection: Sqlite.Database): Sql {
  const prepared = new WeakMap<TemplateStringsArray, Sqlite.Statement<unknown[]>>()
  return async <Row>(text: TemplateStringsArray, ...values: Value[]) => {
    let statement = prepared.get(text)
    if (!statement) prepared.set(text, (statement = connection.prepare(text.join('?'))))
    for (let i = 0; i < values.length; i++) if (typeof values[i] === 'boolean') values[i] = values[i] ? 1 : 0
    if (statement.reader) return statement.all(...values) as Row[]
    statement.run(...values)
    return []
  }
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
  const listeners: ((topic: string, message: unknown) => void)[] = []
  let listening: Promise<unknown> | undefined

  return {
    sql: postgresSql(pool),
    async change<T>(work: (change: Change) => Promise<T>) {
      for (let tries = 1; ; tries++) {
        const effects: (() => unknown)[] = []
        try {
          const result = await pool.begin('isolation level serializable', (transaction) =>
            work({ sql: postgresSql(transaction), after: (effect) => effects.push(effect) }),
          )
          effects.forEach(runEffect)
          return result as T
        } catch (error) {
          if (!collided(error, tries)) throw error
          await new Promise((go) => setTimeout(go, Math.random() * Math.min(4 * tries, 100)))
        }
      }
    },
    publish: (topic, message) =>
      void pool.notify('factory', JSON.stringify({ topic, message })).catch(logError),
    subscribe(listener) {
      listeners.push(listener)
      listening ??= pool
        .listen('factory', (text) => {
          const { topic, message } = JSON.parse(text)
          listeners.forEach((each) => each(topic, message))
        })
        .catch(logError)
    },
    async migrate(steps) {
      await pool.begin(async (transaction) => {
        await transaction`select pg_advisory_xact_lock(7201)`
        const run = async (text: string) => void (await transaction.unsafe(text).simple())
        await run(
          `do $$ begin create domain blob as bytea; exception when duplicate_object then null; end $$`,
        )
        await applySteps(steps, postgresSql(transaction), run, (all) => all())
      })
    },
    close: () => pool.end({ timeout: 5 }),
  }
}

/**
 * A serialisation failure or a deadlock runs again. So does a unique key that another change took first: run
 * again, the work sees the other's row and answers for itself.
 */
function collided(error: unknown, tries: number) {
  const code = (error as { code?: string }).code
  return ((code === '40001' || code === '40P01') && tries < 200) || (code === '23505' && tries < 3)
}

const postgresTexts = new WeakMap<TemplateStringsArray, string>()

function postgresSql(client: postgres.Sql | postgres.TransactionSql): Sql {
  return async <Row>(strings: TemplateStringsArray, ...values: Value[]) => {
    let text = postgresTexts.get(strings)
    if (text === undefined) {
      text = strings.reduce((before, part, i) => `${before}$${i}${part}`)
      postgresTexts.set(strings, text)
    }
    const plain = values.map((value) => (typeof value === 'boolean' ? Number(value) : value))
    return [
      ...(await client.unsafe(text, plain as postgres.ParameterOrJSON<never>[], { prepare: true })),
    ] as Row[]
  }
}

async function applySteps(
  subsystems: Record<string, string[]>,
  sql: Sql,
  run: (text: string) => Promise<void>,
  alone: (all: () => Promise<void>) => Promise<void>,
) {
  await alone(async () => {
    await run('create table if not exists migrations (subsystem text primary key, step bigint not null)')
    for (const [subsystem, steps] of Object.entries(subsystems)) {
      const [at] = await sql<{ step: number }>`select step from migrations where subsystem = ${subsystem}`
      for (const step of steps.slice(at?.step ?? 0)) await run(step)
      await sql`insert into migrations (subsystem, step) values (${subsystem}, ${steps.length})
        on conflict (subsystem) do update set step = excluded.step`
    }
  })
}

async function runEffect(effect: () => unknown) {
  try {
    await effect()
  } catch (error) {
    logError(error)
  }
}

function logError(error: unknown) {
  console.error(error)
}
