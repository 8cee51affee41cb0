/** Tickets that stand for something just proven. They can't be guessed, work once and end after minutes. */
import { hashOf, newToken } from './caller'
import type { Sql } from './database'

/** It ends with the sessions of `user`, where it is somebody's. */
export async function issueTicket(
  sql: Sql,
  purpose: string,
  data: unknown,
  { minutes, user = null }: { minutes: number; user?: number | null },
) {
  const now = Date.now()
  const ticket = newToken()
  await sql`delete from tickets where expires_at < ${now}`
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
