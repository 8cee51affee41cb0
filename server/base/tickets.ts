/** A ticket carries a proof, such as a right password, to the next request. It works once, for a few minutes. */
import { hashOf, newToken } from './caller'
import type { Sql } from './database'
import { pruning } from './jobs'

export const expiredTickets = pruning((sql, now) => sql`delete from tickets where expires_at < ${now}`)

/** A ticket that names a `user` is deleted when that user is signed out everywhere. */
export async function issueTicket(
  sql: Sql,
  purpose: string,
  data: unknown,
  { minutes, user = null }: { minutes: number; user?: number | null },
) {
  const now = Date.now()
  const ticket = newToken()
  await sql`insert into tickets (token, purpose, data, user_id, expires_at)
    values (${hashOf(ticket)}, ${purpose}, ${JSON.stringify(data)}, ${user}, ${now + minutes * 60_000})`
  return ticket
}

export async function redeemTicket<Data>(
  sql: Sql,
  purpose: string,
  ticket: string,
): Promise<Data | undefined> {
  const [row] = await sql<{ data: string }>`
    delete from tickets where token = ${hashOf(ticket)} and purpose = ${purpose} and expires_at >= ${Date.now()}
    returning data`
  return row && JSON.parse(row.data)
}
