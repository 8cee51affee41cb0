/** Work that runs at intervals. When several back ends share the database, only one of them does each round. */
import { HOUR, MINUTE } from '../../api/times'
import { type Change, type Database, type Sql, Unavailable } from './database'

export interface Job {
  /** Milliseconds between two rounds. */
  every: number
  /** Runs in one transaction, like an action. It looks for what is due by `now`, so a restart misses nothing. */
  run(change: Change, now: number, database: Database): Promise<void>
}

/** A job that talks to devices or services. It runs outside the transaction and makes its changes itself. */
export function outsideJob(every: number, work: (database: Database) => Promise<void>): Job {
  let running: Promise<void> | undefined
  return {
    every,
    // A round that takes too long isn't joined by the next one.
    run: async ({ after }, _, database) =>
      after(() => (running ??= work(database).finally(() => (running = undefined)))),
  }
}

/** A job that deletes rows whose time is over. It runs only hourly, so readers still check the time themselves. */
export function pruning(remove: (sql: Sql, now: number) => Promise<unknown>): Job {
  return { every: HOUR, run: async ({ sql }, now) => void (await remove(sql, now)) }
}

export const jobsTables = [`create table jobs (name text primary key, ran_at bigint not null)`]

/** Looks for due jobs every few seconds, until the returned function is called. */
export function startJobs(database: Database, jobs: Record<string, Job>) {
  let round: Promise<void> | undefined
  const timer = setInterval(() => {
    round ??= runDueJobs(database, jobs, Date.now())
      .catch((error) => {
        if (!(error instanceof Unavailable)) console.error('jobs', error) // The database reports an outage itself.
      })
      .finally(() => (round = undefined))
  }, 5000)
  return async () => {
    clearInterval(timer)
    await round
  }
}

/** A job that fails changes nothing, is tried again at the next look, and doesn't keep the others from running. */
export async function runDueJobs(database: Database, jobs: Record<string, Job>, now: number) {
  const { sql, change } = database
  // A round that was noted in the future comes from a clock that ran ahead. Two machines never agree to the second.
  const latest = now + MINUTE
  const rounds = await sql<{ name: string; ran_at: number }>`select name, ran_at from jobs`
  for (const [name, { every, run }] of Object.entries(jobs)) {
    if (rounds.some((last) => last.name === name && last.ran_at > now - every && last.ran_at <= latest))
      continue
    await change(async (change) => {
      const [mine] = await change.sql`insert into jobs (name, ran_at) values (${name}, ${now})
        on conflict (name) do update set ran_at = excluded.ran_at
          where jobs.ran_at <= ${now - every} or jobs.ran_at > ${latest} returning name`
      if (mine) await run(change, now, database)
    }).catch((error) => console.error(`job ${name}`, error))
  }
}
