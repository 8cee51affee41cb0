/**
 * SQLite in a file of the data folder. Changes take turns on one connection. Reads share it, because its cache of the
 * file stays warm from one commit to the next; those that come while a change is under way have a second connection.
 */
import { chmodSync, closeSync, mkdirSync, openSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { HOUR } from '../../../api/times'
import { LONG } from '../in-steps'
import { madeOnce } from '../../../api/made-once'
import { CannotStart } from '../settings'
import { applySteps, carryOut, codeOf, runEffect, written } from './shared'
import { type Database, type Effect, Json, type Listener, type Sql, type Value, type Work } from './types'

export async function openSqlite(folder: string): Promise<Database> {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'factory.db')
  keepPrivate(folder, file)
  const main = new Sqlite(file)
  main.pragma('journal_mode = WAL')
  main.pragma('synchronous = FULL') // an acknowledged change outlives a power cut
  main.pragma('foreign_keys = ON')
  main.pragma('temp_store = MEMORY') // sorting, joining and savepoints need no file
  main.pragma('cache_size = -64000') // 64 MB
  // Takes milliseconds where a whole look takes seconds. That would also count single values, and then plan each query anew.
  main.pragma('analysis_limit = 400')
  const meanwhile = new Sqlite(file)
  meanwhile.pragma('temp_store = MEMORY')

  const [fromMain, fromMeanwhile] = [readingFrom(main), readingFrom(meanwhile)]
  const write = sqliteRows(main)
  const [beginReading, beginChange, commit, rollback] = prepareAll(
    main,
    'begin',
    'begin immediate',
    'commit',
    'rollback',
  )
  const [savepoint, undo, release] = prepareAll(main, 'savepoint one', 'rollback to one', 'release one')

  let isChanging = false

  let begunAt = 0
  let pause: Promise<void> | undefined

  /** Writes for a change. A long one lets others read in between, and its statements stay in their order. */
  const writeInSteps = (<Row>(text: TemplateStringsArray, ...values: Value[]) => {
    if (performance.now() - begunAt > LONG) pause ??= letOthersRead()
    const run = () => write(text, values) as Row[]
    // `carryOut` waits for either, and a promise for each statement would take time.
    return pause ? pause.then(run) : run()
  }) as Sql

  async function letOthersRead() {
    await new Promise(setImmediate)
    begunAt = performance.now()
    pause = undefined
  }

  /** Reads share one transaction, which saves locking for each. It ends at the next change, or after 10 ms. */
  function reading() {
    if (isChanging) return fromMeanwhile
    if (!main.inTransaction) {
      beginReading.run()
      setTimeout(endReading, 10)
    }
    return fromMain
  }

  function endReading() {
    if (main.inTransaction && !isChanging) commit.run()
  }

  function begin() {
    endReading()
    beginChange.run()
    isChanging = true
    begunAt = performance.now()
  }

  /** What was not committed is undone. */
  function end() {
    if (main.inTransaction && isChanging) rollback.run()
    isChanging = false
  }

  const remembered = new Map<string, Promise<unknown>>()

  function commitAndForget() {
    commit.run()
    remembered.clear()
  }

  let waiting: { work: Work<unknown>; done: (result: unknown) => void; failed: (error: unknown) => void }[] =
    []
  let busy: Promise<void> | undefined

  async function workOff() {
    while (waiting.length) {
      await new Promise(setImmediate) // lets the other requests of this turn join the group
      const group = waiting
      waiting = []
      try {
        for (const answer of await together(group)) answer()
      } catch (error) {
        // The only change failed, or the commit did, on a full disk for example.
        for (const { failed } of group) failed(error)
      }
    }
    busy = undefined
  }

  /**
   * Runs each change in its own savepoint and commits all with one write to the disk. Returns how to answer them. A change
   * alone goes without: under a savepoint, each row of a long change takes longer than the one before.
   */
  async function together(group: typeof waiting) {
    const isAlone = group.length === 1
    const answers: (() => void)[] = []
    try {
      begin()
      for (const { work, done, failed } of group) {
        const effects: Effect[] = []
        if (!isAlone) savepoint.run()
        try {
          const result = await carryOut(work, writeInSteps, effects).finally(() => pause)
          answers.push(() => done(result), ...effects.map((effect) => () => runEffect(effect)))
        } catch (error) {
          if (isAlone || !main.inTransaction) throw error
          undo.run()
          answers.push(() => failed(error))
        }
        if (!isAlone) release.run()
      }
      commitAndForget()
      return answers
    } finally {
      end()
    }
  }

  /**
   * Lets SQLite learn how large the tables are and how much their indexes tell apart. Without that, it reads a whole table
   * in the order that is asked for, although an index names the few rows. It only looks at what has grown tenfold.
   */
  function learn() {
    if (isChanging) return
    endReading()
    main.pragma('optimize = 0x10002')
    meanwhile.exec('analyze sqlite_schema') // reads what the other connection has learnt
  }
  const learning = setInterval(learn, HOUR).unref()

  async function close(): Promise<void> {
    if (busy) return busy.then(close)
    clearInterval(learning)
    meanwhile.close()
    main.close()
  }

  const listeners: Listener[] = []
  return {
    async sql<Row>(text: TemplateStringsArray, ...values: Value[]) {
      return reading().rows(text, values) as Row[]
    },
    async json(text, ...values) {
      const [row] = reading().json(text, values) as [{ json: string }]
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
      begin()
      try {
        await applySteps(steps, writeInSteps, async (text) => void main.exec(text))
        commitAndForget()
      } finally {
        end()
      }
      learn()
    },
    close,
  }
}

/** Only the owner reads the database. The files that SQLite lays beside it become what the database is. */
function keepPrivate(folder: string, file: string) {
  closeSync(openSync(file, 'a', 0o600))
  for (const name of readdirSync(folder).filter((name) => name.startsWith('factory.db'))) {
    const path = join(folder, name)
    if (statSync(path).mode & 0o077) chmodSync(path, 0o600)
  }
}

/** The garbage collector would let go of a lock that nothing holds. */
const locks: Sqlite.Database[] = []

/**
 * Two back ends on one folder would each answer from a memory that the other has made stale. The lock ends with the
 * process, however that ends. One that is just stopping gets a few seconds.
 */
export function claimFolder(folder: string) {
  mkdirSync(folder, { recursive: true })
  const lock = new Sqlite(join(folder, 'in-use'), { timeout: 5000 })
  locks.push(lock)
  try {
    lock.pragma('journal_mode = memory') // no second file
    lock.exec('begin exclusive')
  } catch (error) {
    if (codeOf(error) !== 'SQLITE_BUSY') throw error
    throw new CannotStart(`数据目录 ${folder} 正由另一个已启动的系统使用，同一目录只能启动一个`)
  }
}

function prepareAll<Texts extends string[]>(connection: Sqlite.Database, ...texts: Texts) {
  return texts.map((text) => connection.prepare(text)) as { [Text in keyof Texts]: Sqlite.Statement<[]> }
}

function readingFrom(connection: Sqlite.Database) {
  function prepare(text: string) {
    const statement = connection.prepare(text)
    if (!statement.readonly) throw new Error(`Only a change may write: ${text}`)
    return statement
  }
  return {
    rows: sqliteRows(connection, prepare),
    json: sqliteRows(connection, (text) => prepare(asJson(connection, text))),
  }
}

/** Each text is prepared once: a template's strings are the same object at every call. */
function sqliteRows(connection: Sqlite.Database, prepare = (text: string) => connection.prepare(text)) {
  const prepared = madeOnce((strings: TemplateStringsArray) => {
    const statement = prepare(strings.join('?'))
    return { statement, rowOf: rowMaker(statement.reader ? statement.raw().columns() : []) }
  })
  return (template: TemplateStringsArray, given: Value[]): unknown[] => {
    const [strings, values] = written(template, given)
    const { statement, rowOf } = prepared(strings)
    for (let i = 0; i < values.length; i++) if (typeof values[i] === 'boolean') values[i] = Number(values[i])
    if (statement.reader) return (statement.all(...values) as unknown[][]).map(rowOf)
    statement.run(...values)
    return []
  }
}

/**
 * Makes a query's rows, in a fraction of the time that the driver takes. They are plain objects, but with a constructor of their
 * own, from which Node.js learns how many fields they have.
 */
function rowMaker(columns: readonly { name: string }[]) {
  const names = columns.map(({ name }) => name)
  const Row = function () {} as unknown as new () => Record<string, unknown>
  Row.prototype = Object.prototype
  return (values: readonly unknown[]) => {
    const row = new Row()
    for (let i = 0; i < names.length; i++) row[names[i]!] = values[i]
    return row
  }
}

/** A query whose one row is the JSON text of all rows. */
function asJson(connection: Sqlite.Database, text: string) {
  const columns = connection.prepare(text).columns()
  const fields = columns.map(({ name }) => `'${name}', "${name}"`)
  return `select json_group_array(json_object(${fields.join()})) as json from (${text})`
}
