/** The company's log of what was done. */
import { timeText } from '../../api/times'
import type { Caller } from './caller'
import type { Sql } from './database'
import { newId } from './ids'
import type { InCompany } from './lists'

/** Writes what the caller did into the company's log, as part of the change. */
export function audit(change: ByCaller, action: string, detail: string) {
  return auditFrom(change, action, detail, null)
}

interface ByCaller {
  sql: Sql
  session: Pick<Caller, 'company' | 'user' | 'name'>
}

/** `deviceAt` is the time that a device gave for what it reports; null for what the back end saw itself. */
export async function auditFrom(
  { sql, session }: ByCaller,
  action: string,
  detail: string,
  deviceAt: string | null,
) {
  const at = timeText(Date.now()).slice(0, 16)
  await sql`insert into audit_log (company, id, user_id, name, at, action, detail, device_at)
    values (${session.company}, ${newId()}, ${session.user}, ${session.name}, ${at}, ${action}, ${detail}, ${deviceAt})`
}

/** How many entries the company's audit log has, and how many of them are of that day. */
export async function auditCount({ sql, session }: InCompany, day: string) {
  const [entries] = await sql<{ count: number; ofDay: number }>`
    select count(*) as count, (
      select count(*) from audit_log where company = ${session.company} and at >= ${day} and at < ${`${day}z`}) as "ofDay"
    from audit_log where company = ${session.company}`
  return entries!
}
