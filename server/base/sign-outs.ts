/** Ending sessions: an account's everywhere, or a former member's at one company. */
import type { Sql } from './database'
import { forgetDevices } from './guesses'

/** Ends the account's sessions, except one, and the tickets that could still open a new one. */
export async function signOut(sql: Sql, user: number, except = '') {
  await endTickets(sql, user)
  const ended = await sql`delete from sessions where user_id = ${user} and token <> ${except} returning token`
  await forgetDevices(sql, user)
  return ended
}

export async function endTickets(sql: Sql, user: number) {
  await sql`delete from tickets where user_id = ${user}`
  await sql`delete from desktop_tickets where user_id = ${user}`
}

/** Ends a former member's sessions at the company, and the invitations that they sent or could still come back by. */
export async function endMembership(sql: Sql, company: number, user: number) {
  await sql`delete from sessions where company = ${company} and user_id = ${user}`
  await sql`delete from invites where company = ${company}
    and (inviter = ${user} or phone = (select phone from users where id = ${user}))`
}
