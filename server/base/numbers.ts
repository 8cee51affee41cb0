/** The numbers of a company's records. A counter only ever goes on, so no number is given twice. */
import { dayText } from '../../api/times'
import type { Sql } from './database'

export const numbersTables = [
  `create table counters (company bigint not null, name text not null, last bigint not null, primary key (company, name))`,
]

/** The next count under that name in the company; the very first one is `first`. */
export async function nextCount(
  { sql, session }: { sql: Sql; session: { company: number } },
  name: string,
  first: number | (() => Promise<number>) = 1,
) {
  const [counter] = await sql<{ last: number }>`
    update counters set last = last + 1 where company = ${session.company} and name = ${name} returning last`
  if (counter) return counter.last
  const count = typeof first === 'number' ? first : await first()
  await sql`insert into counters (company, name, last) values (${session.company}, ${name}, ${count})`
  return count
}

/** 7 becomes "007", and 1234 stays whole. */
export function padded(count: number, digits = 3) {
  return String(count).padStart(digits, '0')
}

/** The form that most documents have: `monthly('TR')(4)` is "TR-2612-004" in December 2026. */
export function monthly(prefix: string) {
  return (count: number) => `${prefix}-${dayText().slice(2, 7).replace('-', '')}-${padded(count)}`
}
