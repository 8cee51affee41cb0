/** The connections to PostgreSQL. A lost one is dropped, and the next query opens a new one. */
import { type ClientConfig, DatabaseError, Pool, type QueryConfig, TypeOverrides, types as known } from 'pg'
import { codeOf } from './shared'
import { Unavailable } from './types'

export type Query = <Row>(statement: QueryConfig) => Promise<Row[]>

export function connectionTo(url: string): ClientConfig {
  return {
    connectionString: url,
    connectionTimeoutMillis: 30_000,
    // Finds out when the server's machine has vanished without closing the connection.
    keepAlive: true,
    keepAliveInitialDelayMillis: 10_000,
  }
}

const SETTINGS = `
  -- When a back end's machine vanishes, the server closes its connections within half a minute. Until then, the other
  -- back ends wait for whatever turn it had.
  set tcp_keepalives_idle = 10; set tcp_keepalives_interval = 5; set tcp_keepalives_count = 3;
  set tcp_user_timeout = 25000;
  -- A change that reads a whole table collides with every other one that writes to it, also those of other companies.
  set enable_seqscan = off`

/** Tells the log that the server is away, and once that it is back, whichever connection finds out. */
export function outageLog() {
  let toldAt: number | undefined
  return {
    away(cause: unknown) {
      if (toldAt !== undefined && performance.now() - toldAt < 10_000) return
      toldAt = performance.now()
      console.error(`数据库暂时无法连接：${cause}`)
    },
    back() {
      if (toldAt !== undefined) console.log('数据库已恢复连接')
      toldAt = undefined
    },
  }
}

export function openPool(url: string, outage: ReturnType<typeof outageLog>) {
  // Whole numbers and their sums arrive as numbers; ids and times stay far below 2^53.
  const types = new TypeOverrides()
  for (const type of [known.builtins.INT8, known.builtins.NUMERIC]) types.setTypeParser(type, Number)
  const pool = new Pool({
    ...connectionTo(url),
    types,
    max: 12,
    // Idle connections stay open, and so keep their prepared statements.
    idleTimeoutMillis: 0,
    onConnect: (client) => client.query(SETTINGS),
  })
  // The driver reports a lost connection as an event too, and an event without a listener would end the process.
  pool.on('error', () => {})
  pool.on('connect', (client) => {
    client.on('error', () => {})
    outage.back()
  })

  function unavailable(cause: unknown) {
    outage.away(cause)
    return new Unavailable(cause)
  }

  /** Lends a connection to `use`. Its queries run one after another, also when they are started side by side. */
  async function borrow<T>(use: (query: Query) => Promise<T>) {
    const client = await pool.connect().catch((error) => Promise.reject(unavailable(error)))
    let lost: Unavailable | undefined
    let previous: Promise<unknown> = Promise.resolve()

    async function run(statement: QueryConfig) {
      if (lost) throw lost
      try {
        return (await client.query(statement)).rows
      } catch (error) {
        throw endsConnection(error) ? (lost = unavailable(error)) : error
      }
    }

    try {
      return await use((statement) => {
        const rows = previous.then(() => run(statement))
        previous = rows.catch(() => {})
        return rows
      })
    } finally {
      client.release(lost)
    }
  }

  const query: Query = (statement) => borrow((query) => query(statement))

  /** One connection at a time has a turn, whichever back end it belongs to. */
  const takeTurn = { name: 'take-turn', text: 'select pg_advisory_lock(hashtext($1))' }
  const endTurn = { name: 'end-turn', text: 'select pg_advisory_unlock(hashtext($1))' }

  function transaction<T>(
    isolation: 'serializable' | 'read committed',
    work: (query: Query) => Promise<T>,
    turn?: string,
  ) {
    return borrow(async (query) => {
      // The turn begins before the transaction, which sees only what had been committed when it began.
      if (turn) await query({ ...takeTurn, values: [turn] })
      // A query that comes too late must not run: by then the connection may serve another change.
      let open = true
      try {
        await query({ text: `begin isolation level ${isolation}` })
        const result = await work((statement) =>
          open ? query(statement) : Promise.reject(new Error('This change has already ended')),
        )
        open = false
        await query({ text: 'commit' })
        return result
      } catch (error) {
        open = false
        await query({ text: 'rollback' }).catch(() => {}) // A lost connection rolls back by itself.
        throw error
      } finally {
        // A lost connection gives it up by itself.
        if (turn) await query({ ...endTurn, values: [turn] }).catch(() => {})
      }
    })
  }

  return { query, transaction, close: () => pool.end() }
}

/** Tells a connection that is of no more use from a statement that the server has refused. */
export function endsConnection(error: unknown) {
  if (!(error instanceof DatabaseError)) return true
  // A newer back end has changed a table, and a statement prepared on this connection no longer fits it.
  if (error.routine === 'RevalidateCachedQuery') return true
  // The server is shutting down, has crashed, or has ended an idle session.
  return /^(57P|25P0[34])/.test(codeOf(error))
}
