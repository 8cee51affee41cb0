/** Work that comes by the clock. However many back ends share the database, one of them does each round. */
import type { Change, Database } from './database'

export interface Job {
  /** Milliseconds between two rounds. */
  every: number
  /** Runs in one transaction, like an action. It looks for what is due by `now`, so a restart misses nothing. */
  run(change: Change, now: number): Promise<void>
}

export const jobsTables = [`create table jobs (name text primary key, ran_at bigint not null)`]

/** Looks for due jobs every few seconds, until the answered function is called. */
export function startJobs(database: Database, jobs: Record<string, Job>) {
  let round: Promise<void> | undefined
  const timer = setInterval(() => {
    round ??= runDueJobs(database, jobs, Date.now())
      .catch((error) => console.error('jobs', error))
      .finally(() => (round = undefined))
  }, 5000)
  return async () => {
    clearInterval(timer)
    await round
  }
}

/** A job that fails changes nothing, is tried again at the next look, and doesn't keep the others from running. */
export async function runDueJobs({ sql, change }: Database, jobs: Record<string, Job>, now: number) {
  const rounds = await sql<{ name: string; ran_at: number }>`select name, ran_at from jobs`
  for (const [name, { every, run }] of Object.entries(jobs)) {
    if (rounds.some((last) => last.name === name && last.ran_at > now - every)) continue
    await change(async (change) => {
      const [mine] = await change.sql`insert into jobs (name, ran_at) values (${name}, ${now})
        on conflict (name) do update set ran_at = excluded.ran_at where jobs.ran_at <= ${now - every} returning name`
      if (mine) await run(change, now)
    }).catch((error) => console.error(`job ${name}`, error))
  }
}
