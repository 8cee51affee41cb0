/** A PostgreSQL server, which several back ends may share. While it is away, everything fails with `Unavailable`. */
import { hash } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { madeOnce } from '../../../api/made-once'
import { openChannel } from './postgres-channel'
import { openPool, outageLog, type Query, type Statement } from './postgres-pool'
import { applySteps, carryOut, codeOf, collided, runEffect, written } from './shared'
import { type Database, type Effect, Json, type Names, type Sql, type Value, type Work } from './types'

const UNIQUE_VIOLATION = '23505'

export async function openPostgres(url: string): Promise<Database> {
  const outage = outageLog()
  const channel = await openChannel(url, outage)
  const pool = openPool(url, outage)

  async function change<T>(work: Work<T>, turn?: string) {
    for (let tries = 1, taken = 0; ; tries++) {
      const effects: Effect[] = []
      try {
        const result = await pool.transaction(
          'serializable',
          (query) => carryOut(work, sqlOf(query), effects),
          turn,
        )
        effects.forEach(runEffect)
        return result
      } catch (error) {
        // If another change took a unique key first, the next run sees that row and can refuse in its own words.
        const again = collided(error) ? tries < 200 : codeOf(error) === UNIQUE_VIOLATION && ++taken < 3
        if (!again) throw error
        await pause(Math.random() * Math.min(4 * tries, 100))
      }
    }
  }

  const turns = new Map<string, Promise<unknown>>()

  /** Of each turn, this back end has one change at a time at the database: those that wait need no connection. */
  async function changeInTurn<T>(work: Work<T>, turn: string) {
    const changed = Promise.allSettled([turns.get(turn)]).then(() => change(work, turn))
    turns.set(turn, changed)
    try {
      return await changed
    } finally {
      if (turns.get(turn) === changed) turns.delete(turn)
    }
  }

  const underWay = new Set<Promise<unknown>>()
  const asked = new Map<string, Promise<unknown>>()
  return {
    sql: sqlOf(pool.query),
    async json(template, ...given) {
      const [strings, values] = written(template, given)
      const [row] = await pool.query<{ json: string }>({
        ...jsonStatement(strings),
        values: values.map(plain),
      })
      return new Json(row!.json)
    },
    remember<T>(name: string, load: () => Promise<T>) {
      const known = asked.get(name) as Promise<T> | undefined
      if (known) return known
      // Begins once all that a page has sent together is here, and so misses no change that any of it has to see.
      const loaded = new Promise(setImmediate).then(() => {
        asked.delete(name)
        return load()
      })
      asked.set(name, loaded)
      return loaded
    },
    change<T>(work: Work<T>, turn?: string) {
      const changed = turn ? changeInTurn(work, turn) : change(work)
      underWay.add(changed)
      return changed.finally(() => underWay.delete(changed))
    },
    publish: channel.publish,
    subscribe: channel.subscribe,
    migrate: (steps) =>
      pool.transaction('read committed', async (query) => {
        const run = async (text: string) => void (await query({ text }))
        await run('select pg_advisory_xact_lock(7201)')
        await run(
          `do $$ begin create domain blob as bytea; exception when duplicate_object then null; end $$`,
        )
        await applySteps(steps, sqlOf(query), run)
      }),
    async close() {
      await Promise.allSettled(underWay)
      await Promise.all([channel.close(), pool.close()])
    },
  }
}

function sqlOf(query: Query): Sql {
  return (template, ...given) => {
    const [strings, values] = written(template, given)
    return query({ ...rowsStatement(strings), values: values.map(plain) })
  }
}

const rowsStatement = statements((text) => text)
const jsonStatement = statements(
  (text) => `select coalesce(json_agg(each), '[]')::text as json from (${text}) each`,
)

/** Turns templates into named statements. A connection prepares each name once. */
function statements(wrap: (text: string) => string) {
  return madeOnce((strings: TemplateStringsArray): Statement => {
    const text = wrap(strings.reduce((before, part, i) => `${before}$${i}${part}`))
    const silent = /^\s*(insert|update|delete)\b/i.test(text) && !/\breturning\b/i.test(text)
    return { name: hash('sha256', text, 'base64url'), text, silent }
  })
}

function plain(value: Exclude<Value, Names>) {
  if (typeof value === 'boolean') return Number(value)
  // PostgreSQL can't store the NUL character in a text.
  return typeof value === 'string' ? value.replaceAll('\0', '') : value
}
