/**
 * A member's phone number. It signs its holder in, so a number that somebody else has entered is only shown until the
 * holder confirms it: `users.phone` signs in, and `members.new_phone` waits.
 */
import type { Sql } from '../../base/database'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { employeeOf, keepEmployee } from '../employees'
import { worksElsewhere } from './accounts'

export const CHANGES_OWN_PHONE = '自己的手机号请在「我的 → 更换手机号」中更换'
const TAKEN = '该手机号已被其他账号使用'

/** Enters a colleague's new number, or takes it from the company's lists. The old one goes on signing in. */
export async function enterPhone(change: Acting, user: number, phone: string) {
  const { sql, session } = change
  const [account] = await sql<{ phone: string | null; account: string | null }>`
    select phone, nullif(account, phone) as account from users where id = ${user}`
  if (await worksElsewhere(sql, session.company, user)) refuse('该成员还加入了其他企业，手机号只能由本人更换')
  if (!phone && !account?.account) refuse('该成员用手机号登录，手机号不能为空')
  const isNew = phone !== '' && phone !== account?.phone
  await sql`update members set new_phone = ${isNew || !phone ? phone : null} where user_id = ${user}`
  if (isNew) {
    const [taken] = await sql`
      select id from users where (phone = ${phone} or account = ${phone}) and id <> ${user}
      union select user_id from members where new_phone = ${phone} and user_id <> ${user}`
    if (taken) refuse(TAKEN)
    const message = `${session.name} 把你的手机号登记为 ${phone}。请在「我的」中确认，确认前仍用原来的方式登录`
    await notify(change, user, '📱 新手机号待确认', message, '手机号', phone)
  }
  await recordPhone(sql, user, phone)
}

/** From now on this number signs the user in. `proven` says that the holder has typed a code that was sent to it. */
export async function takePhone(sql: Sql, user: number, phone: string, proven = false) {
  const [taken] =
    await sql`select id from users where (phone = ${phone} or account = ${phone}) and id <> ${user}`
  if (taken) refuse(TAKEN)
  // A login that is the old number goes with it, or it would shut out the number's next holder.
  await sql`update users set phone = ${phone}, account = nullif(account, phone),
    own_password = own_password * ${proven} where id = ${user}`
  await sql`update members set new_phone = null where user_id = ${user} or new_phone = ${phone}`
  await recordPhone(sql, user, phone)
}

/** The holder says that the number is somebody else's. */
export async function declinePhone(sql: Sql, user: number) {
  await sql`update members set new_phone = null where user_id = ${user}`
  const [account] = await sql<{ phone: string | null }>`select phone from users where id = ${user}`
  await recordPhone(sql, user, account?.phone ?? '')
}

/** The number also goes into the holder's employee records, from which colleagues dial. */
async function recordPhone(sql: Sql, user: number, phone: string) {
  const companies = await sql<{ company: number }>`select company from members where user_id = ${user}`
  for (const { company } of companies) {
    const record = await employeeOf({ sql, session: { company } }, user)
    if (record && record.ph !== phone) await keepEmployee(sql, company, { ...record, ph: phone })
  }
}
