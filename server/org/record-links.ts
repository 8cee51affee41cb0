/**
 * Which employee record is whose. A member may read the pay and identity number in their own record, so a record is
 * linked to a user id once and stays so, whatever names change afterwards.
 */
import { isWorking } from '../../api/org/employee-rules'
import type { Employee } from '../../api/org/people'
import { isPhone } from '../../api/phones'
import type { Sql } from '../base/database'
import { NO_DEPT, placeMembers } from './department-ids'

interface Candidate {
  id: number
  name: string
  phone: string | null
  /** The member chose the name, which therefore proves nothing. */
  own_name: number
  /** The member has proven the phone by an SMS code. */
  own_password: number
}

export interface Guest {
  name: string
  phone: string
}

/** Whether `linkRecords` may give this record to somebody who is invited by that name and phone. */
export const mayBecome = ({ name, phone }: Guest, record: Employee) =>
  !record.userId &&
  isWorking(record) &&
  (record.ph === phone || (record.name === name.trim() && !isPhone(record.ph ?? '')))

/**
 * Links members without a record to records without a member, and new members to their departments. Call it after
 * either was added or changed.
 * The same phone number links them, if the member has proven it or the names agree too. So does the same name,
 * unless the member chose it or the phone numbers differ.
 * Where two records or two members would fit, nothing is linked.
 */
export async function linkRecords(sql: Sql, company: number) {
  await placeMembers(sql, company)
  const members = await sql<Candidate>`
    select m.user_id as id, m.name, m.own_name, u.phone, u.own_password
    from members m join users u on u.id = m.user_id
    where m.company = ${company}
      and not exists (select no from employees e where e.company = m.company and e.user_id = m.user_id)`
  if (!members.length) return
  const rows = await sql<{ user_id: number | null; data: string }>`
    select user_id, data from employees e where company = ${company}
      and not exists (select user_id from members m where m.company = e.company and m.user_id = e.user_id)`
  const records = rows
    .map(({ user_id, data }) => {
      const { no, name, ph = '', st }: Employee = JSON.parse(data)
      return { no, name, st, phone: isPhone(ph) ? ph : null, hadMember: user_id !== null }
    })
    .filter(isWorking)

  const byPhone = onlyPairs(members, records, ({ phone }) => phone).filter(
    ([member, record]) => member.own_password || member.name === record.name,
  )
  const linked = new Set<object>(byPhone.flat())
  const isFree = (each: object) => !linked.has(each)
  const byName = onlyPairs(members.filter(isFree), records.filter(isFree), ({ name }) => name).filter(
    // The record of a deleted account doesn't pass to a namesake.
    ([member, record]) => !member.own_name && !record.hadMember && !(member.phone && record.phone),
  )
  for (const [{ id }, { no }] of [...byPhone, ...byName]) {
    await sql`update employees set user_id = ${id} where company = ${company} and no = ${no}`
    await placeMember(sql, company, no)
  }
}

/** Links a record to the member for whom it was written. A record or a member that is linked already stays so. */
export async function linkRecord(sql: Sql, company: number, no: string, user: number) {
  await sql`update employees set user_id = ${user} where company = ${company} and no = ${no} and user_id is null
    and exists (select user_id from members where company = ${company} and user_id = ${user})
    and not exists (select no from employees e where e.company = ${company} and e.user_id = ${user})`
  await placeMember(sql, company, no)
}

/**
 * Gives the record's member its department, its post and whether they still work here, so that `members` and the caller
 * always agree with the record.
 */
export async function placeMember(sql: Sql, company: number, no: string) {
  const [row] = await sql<{ user_id: number; data: string }>`
    select user_id, data from employees where company = ${company} and no = ${no} and user_id is not null`
  if (!row) return
  const { dept = '', deptId = 0, pos = '', st }: Employee = JSON.parse(row.data)
  await sql`update members set dept = ${dept === NO_DEPT ? '' : dept}, dept_id = ${deptId}, pos = ${pos},
      works = ${isWorking({ st })}
    where company = ${company} and user_id = ${row.user_id}`
}

/** The pairs whose key occurs exactly once in each list. */
function onlyPairs<A, B>(these: A[], those: B[], keyOf: (each: A | B) => string | null) {
  const others = byOwnKey(those, keyOf)
  return [...byOwnKey(these, keyOf)].flatMap(([key, one]): [A, B][] => {
    const other = others.get(key)
    return key && one && other ? [[one, other]] : []
  })
}

/** The items by key; a key that several items share leads to none. */
function byOwnKey<Item>(items: Item[], keyOf: (item: Item) => string | null) {
  const found = new Map<string | null, Item | undefined>()
  for (const item of items) found.set(keyOf(item), found.has(keyOf(item)) ? undefined : item)
  return found
}
