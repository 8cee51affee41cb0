/** The connections to PostgreSQL. A lost one is dropped, and the next query opens a new one. */
import type { Socket } from 'node:net'
import { type ClientConfig, DatabaseError, Pool, type QueryConfig, TypeOverrides, types as known } from 'pg'
import { codeOf } from './shared'
import { Unavailable } from './types'

/** A `silent` statement answers no rows, so nobody has to wait for it. */
export type Statement = QueryConfig & { silent?: boolean }
export type Query = <Row>(statement: Statement) => Promise<Row[]>

export function connectionTo(url: string): ClientConfig {
  return {
    connectionString: url,
    connectionTimeoutMillis: 30_000,
    // Finds out when the server's machine has vanished without closing the connection.
    keepAlive: true,
    keepAliveInitialDelayMillis: 10_000,
  }
}

/** So many writes wait for the next statement at most. */
const MOST_WAITING = 50
/** So many statements share a connection at most, so that a slow one holds up only a few. */
const MOST_TOGETHER = 12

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
    pipeline: true,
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

  /** Starts statements that run one after another, and answers the rows of each. */
  type Start = (statements: readonly Statement[]) => Promise<any[]>[]

  /** Lends a connection to `use`. */
  async function borrow<T>(use: (start: Start) => Promise<T>) {
    const client = await pool.connect().catch((error) => Promise.reject(unavailable(error)))
    const { stream } = (client as unknown as { connection: { stream: Socket } }).connection
    let lost: Unavailable | undefined

    async function run(statement: Statement) {
      if (lost) throw lost
      try {
        return (await client.query(statement)).rows
      } catch (error) {
        throw endsConnection(error) ? (lost = unavailable(error)) : error
      }
    }

    try {
      return await use((statements) => {
        // Writing to the socket costs more than most statements, so all of them leave in one piece.
        stream.cork()
        const answers = statements.map(run)
        stream.uncork()
        return answers
      })
    } finally {
      client.release(lost)
    }
  }

  interface Asked {
    statement: Statement
    answer(rows: any): void
    fail(error: unknown): void
  }
  let asked: Asked[] = []

  /** What is asked at the same moment leaves together. */
  const query: Query = (statement) =>
    new Promise((answer, fail) => {
      if (!asked.length) process.nextTick(askAll)
      asked.push({ statement, answer, fail })
    })

  function askAll() {
    const all = asked
    asked = []
    for (let at = 0; at < all.length; at += MOST_TOGETHER) {
      const some = all.slice(at, at + MOST_TOGETHER)
      borrow(async (start) => {
        const answers = start(some.map(({ statement }) => statement))
        await Promise.all(answers.map((rows, i) => rows.then(some[i]!.answer, some[i]!.fail)))
      }).catch((error) => some.forEach(({ fail }) => fail(error)))
    }
  }

  /** One connection at a time has a turn, whichever back end it belongs to. */
  const takeTurn = { name: 'take-turn', text: 'select pg_advisory_lock(hashtext($1))' }
  const endTurn = { name: 'end-turn', text: 'select pg_advisory_unlock(hashtext($1))' }

  function transaction<T>(
    isolation: 'serializable' | 'read committed',
    work: (query: Query) => Promise<T>,
    turn?: string,
  ) {
    return borrow(async (start) => {
      const begin = { text: `begin isolation level ${isolation}` }
      // The turn begins before the transaction, which sees only what had been committed when it began.
      const first: Statement[] = turn ? [{ ...takeTurn, values: [turn] }, begin] : [begin]
      /** What nobody waits for leaves with the next statement. Where it fails, that one does. */
      let waiting: (Pick<Asked, 'statement'> & Partial<Asked>)[] = first.map((statement) => ({ statement }))
      let hasBegun = false
      // A query that comes too late must not run: by then the connection may serve another change.
      let open = true

      function send(all: typeof waiting) {
        hasBegun = true
        return start(all.map(({ statement }) => statement))
      }
      function sendWaiting() {
        const some = waiting.splice(0, waiting.findLastIndex(({ answer }) => answer) + 1)
        const answers = some.length ? send(some) : []
        for (const [at, { answer, fail }] of some.entries())
          if (answer) Promise.all(answers.slice(0, at + 1)).then((all) => answer(all.at(-1)), fail)
      }
      async function end(how: 'commit' | 'rollback') {
        open = false
        const free = turn ? [{ statement: { ...endTurn, values: [turn] } }] : []
        const answers = send([...waiting.splice(0), { statement: { text: how } }, ...free])
        // The next one to borrow the connection has to find out which statements are prepared on it.
        await Promise.allSettled(answers)
        // A lost connection gives its turn up by itself.
        if (turn) answers.pop()
        await Promise.all(answers)
      }

      try {
        const result = await work((statement) => {
          if (!open) return Promise.reject(new Error('This change has already ended'))
          if (statement.silent && waiting.length < MOST_WAITING) {
            waiting.push({ statement })
            return Promise.resolve([])
          }
          return new Promise((answer, fail) => {
            waiting.push({ statement, answer, fail })
            process.nextTick(sendWaiting)
          })
        })
        sendWaiting()
        await end('commit')
        return result
      } catch (error) {
        const late = new Error('This change has already ended')
        for (const { fail } of waiting.splice(0)) fail?.(late)
        if (open && hasBegun) await end('rollback').catch(() => {}) // A lost connection rolls back by itself.
        open = false
        throw error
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
