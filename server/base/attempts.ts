/** Limits on guessing. The counts are kept in the database, so that all back ends share them. */
import type { Database, Sql } from './database'
import { refuse } from './endpoints'
import { pruning } from './jobs'

export const expiredAttempts = pruning((sql, now) => sql`delete from attempts where until < ${now}`)

export interface Limit {
  /** What is counted, such as "login" with an address. */
  name: string
  most: number
  minutes: number
  /** Said in place of "try again in … minutes". */
  advice?: string
  /** A success forgives the failures before it. */
  forgives?: true
}

type Changes = Database['change']

export function countAttempt(change: Changes, name: string, limit: { most: number; minutes: number }) {
  return count(change, [{ name, ...limit }])
}

/**
 * Does the work, and counts only its failure: people who share a network address don't shut each other out. It is
 * counted beforehand and taken back after a success, so that many guesses at once are counted too.
 */
export async function countFailure<Result>(change: Changes, limits: Limit[], work: () => Promise<Result>) {
  await count(change, limits)
  const result = await work()
  await change(({ sql }) => takeBack(sql, limits))
  return result
}

export async function takeBack(sql: Sql, limits: Limit[]) {
  for (const { name, forgives } of limits)
    await (forgives
      ? sql`delete from attempts where name = ${name}`
      : sql`update attempts set count = count - 1 where name = ${name} and count > 0`)
}

/** Starts the count afresh, after a new password for example. */
export function forgetAttempts(change: Changes, name: string) {
  return change(async ({ sql }) => void (await sql`delete from attempts where name = ${name}`))
}

async function count(change: Changes, limits: Limit[]) {
  const refusal = await change(({ sql }) => passedLimit(sql, limits))
  if (refusal) refuse(refusal, 429)
}

/**
 * Counts one more for each name, and answers the refusal if that is too many. The names after it are left alone then,
 * so that an address can't fill the table with them.
 */
export async function passedLimit(sql: Sql, limits: Limit[]) {
  const now = Date.now()
  for (const limit of limits) {
    const { count, until } = await countOne(sql, limit, now)
    if (count > limit.most)
      return limit.advice ?? `尝试次数过多，请 ${Math.ceil((until - now) / 60_000)} 分钟后再试`
  }
  return undefined
}

async function countOne(sql: Sql, { name, most, minutes }: Limit, now: number) {
  const until = now + minutes * 60_000
  // A count that would last longer comes from a clock that ran ahead, and is over too.
  const latest = until + 60_000
  const [row] = await sql<{ count: number; until: number }>`
    insert into attempts (name, count, until) values (${name}, 1, ${until})
    on conflict (name) do update set
      count = case when attempts.until < ${now} or attempts.until > ${latest} then 1
        when attempts.count > ${most} then attempts.count else attempts.count + 1 end,
      until = case when attempts.until < ${now} or attempts.until > ${latest} then excluded.until
        else attempts.until end
    returning count, until`
  return row!
}
