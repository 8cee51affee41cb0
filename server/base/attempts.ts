/** Limits on guessing. The counts are kept in the database, so that all back ends share them. */
import type { Database } from './database'
import { refuse } from './endpoints'
import { pruning } from './jobs'

export const expiredAttempts = pruning((sql, now) => sql`delete from attempts where until < ${now}`)

export async function countAttempt(
  change: Database['change'],
  name: string,
  limit: { most: number; minutes: number },
) {
  const now = Date.now()
  const until = now + limit.minutes * 60_000
  const attempt = await change(async ({ sql }) => {
    const [row] = await sql<{ count: number; until: number }>`
      insert into attempts (name, count, until) values (${name}, 1, ${until})
      on conflict (name) do update set
        count = case when attempts.until < ${now} then 1 else attempts.count + 1 end,
        until = case when attempts.until < ${now} then excluded.until else attempts.until end
      returning count, until`
    return row!
  })
  if (attempt.count <= limit.most) return
  refuse(`尝试次数过多，请 ${Math.ceil((attempt.until - now) / 60_000)} 分钟后再试`, 429)
}

/** Starts the count afresh, after a right password for example. */
export function forgetAttempts(change: Database['change'], name: string) {
  return change(async ({ sql }) => void (await sql`delete from attempts where name = ${name}`))
}
