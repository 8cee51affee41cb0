/** What every engine offers. The rest of the back end imports it from `../database`. */

/**
 * Names that stand in the text of a query, as in `status in ${WAITING}`, so that an index can hold those rows alone. They
 * are written in the code: nothing that anybody has typed becomes one.
 */
export class Names {
  readonly text: string
  constructor(names: readonly string[]) {
    this.text = `(${names.map((name) => `'${name.replaceAll("'", "''")}'`).join(', ')})`
  }
}

export type Value = string | number | boolean | null | Uint8Array | Names
export type Sql = <Row = Record<string, unknown>>(
  text: TemplateStringsArray,
  ...values: Value[]
) => Promise<Row[]>

export interface Change {
  sql: Sql
  /** Takes work that reaches outside the database, and runs it once, after the change is committed. */
  after(effect: Effect): void
}

export interface Database {
  /** Reads what is committed. */
  sql: Sql
  /** Reads rows that go into a reply as they are: the database writes their JSON, which is faster. */
  json: <Row>(text: TemplateStringsArray, ...values: Value[]) => Promise<Json<Row[]>>
  /**
   * Keeps the result of `load` in memory until the next change is committed. On PostgreSQL, where another back end may
   * change something, only requests that come at the same moment share it.
   */
  remember<T>(name: string, load: () => Promise<T>): Promise<T>
  /**
   * Runs `work` as if it were alone: all of it happens, or nothing. It may run again after a collision, so it
   * does nothing but read and write through the `sql` it is given. Changes don't nest.
   *
   * Changes that name the same `turn` run one after another, on whichever back end. So those that touch the same rows,
   * such as the version of a list, don't run in vain.
   */
  change<T>(work: Work<T>, turn?: string): Promise<T>
  /**
   * Sends a message to every back end on this database, this one included. It must be short (under 8,000 bytes), so
   * send ids rather than records. A back end that is reconnecting to PostgreSQL misses what the others send meanwhile.
   */
  publish(topic: string, message: unknown): void
  subscribe(listener: Listener): void
  /** Brings each subsystem's tables to their newest step; runs once however many back ends start together. */
  migrate(steps: Record<string, string[]>): Promise<void>
  /** Finishes the waiting changes, then closes the connections. */
  close(): Promise<void>
}

/** JSON text of a value of that type. */
export class Json<Data> {
  declare readonly type: Data
  constructor(readonly text: string) {}
}

/** The database server can't be reached for now. A change that was just being committed may have happened or not. */
export class Unavailable extends Error {
  constructor(cause: unknown) {
    super('数据库暂时无法连接，请稍后重试', { cause })
  }
}

export type Work<T> = (change: Change) => Promise<T>
export type Effect = () => unknown
export type Listener = (topic: string, message: unknown) => void
