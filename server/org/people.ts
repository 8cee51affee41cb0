/**
 * Finds people for other subsystems, which keep and notify them by user id. Only active members of the company are
 * ever found: who has left is asked nothing, even where the account still works. Each function takes the request as an
 * endpoint gets it: `await headsOf(change, session.deptId)`.
 */
import { isWorking } from '../../api/org/employee-rules'
import { bareName, nameFault } from '../../api/names'
import type { Employee } from '../../api/org/people'
import type { Who } from '../../api/org/who'
import { type Holder, holderOf, mayAll, mayUse, type Right } from '../../api/rights'
import type { ServerRole } from '../../api/shell/session'
import { refuse } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'

export interface Person {
  /** The user id. */
  id: number
  name: string
  role: ServerRole
  dept: string
  deptId: number
  pos: string
}

export function activeMembers({ sql, session }: InCompany) {
  return sql<Person>`select user_id as id, name, role, dept, dept_id as "deptId", pos from members
    where company = ${session.company} and status = 1 and works = 1 order by user_id`
}

/**
 * Of rows that each wait for one person, those that wait for the caller. What waits for somebody who has left waits for
 * everybody with the right `standIns`.
 */
export async function turnsOf<Row>(
  reading: Acting,
  waiting: readonly Row[],
  turnOf: (row: Row) => number,
  standIns: Right,
) {
  const { user } = reading.session
  const standsIn = mayUse(reading.session, standIns)
  const asked = standsIn ? waiting : waiting.filter((row) => turnOf(row) === user)
  if (!asked.length) return []
  const present = new Set((await activeMembers(reading)).map(({ id }) => id))
  return asked.filter((row) => (present.has(turnOf(row)) ? turnOf(row) === user : standsIn))
}

/** A member who was given no post is called after their role. */
export const postOf = ({ pos, role }: { pos: string; role: string }) =>
  pos || (role === 'admin' ? '管理员' : '员工')

/** Every company has an owner, who can't be disabled. */
export async function ownerOf({ sql, session }: InCompany) {
  const [owner] =
    await sql<Person>`select user_id as id, name, role, dept, dept_id as "deptId", pos from members
    where company = ${session.company} and owner = 1`
  return owner ?? refuse('企业没有主管理员')
}

export async function memberById({ sql, session }: InCompany, id: number): Promise<Person | undefined> {
  const [member] =
    await sql<Person>`select user_id as id, name, role, dept, dept_id as "deptId", pos from members
    where company = ${session.company} and user_id = ${id} and status = 1 and works = 1`
  return member
}

/** Names are compared whole, without a title in "（）". An empty name is nobody, and so is a name that two people bear. */
export async function memberByName(reading: InCompany, name: string) {
  return onlyOneNamed(await activeMembers(reading), name)
}

/** The members who have exactly one of these roles: an administrator is not among the managers. */
export async function membersByRole(reading: InCompany, ...roles: ServerRole[]) {
  return (await activeMembers(reading)).filter(({ role }) => roles.includes(role))
}

/** The members who have this right, by their role or by the one that the company has given them. */
export async function membersWho(reading: InCompany, right: Right | readonly Right[]) {
  const holders = new Set(whoHas(await holdersIn(reading), right).map(({ id }) => id))
  return (await activeMembers(reading)).filter(({ id }) => holders.has(id))
}

/**
 * Who hears, by user id, that something waits for whoever has this right. Those of 管理层 have every right, so they are
 * told only where nobody below them has it.
 */
export async function whoSeesTo(reading: InCompany, right: Right | readonly Right[]) {
  return seeingTo(await holdersIn(reading), right)
}

export const seeingTo = (holders: readonly Holders[], right: Right | readonly Right[]) =>
  belowAdmins(whoHas(holders, right))

/** The user ids of these people, without those of 管理层 where there are others. */
export function belowAdmins(people: readonly Pick<Person, 'id' | 'role'>[]) {
  const below = people.filter(({ role }) => role !== 'admin')
  return (below.length ? below : people).map(({ id }) => id)
}

const whoHas = (holders: readonly Holders[], right: Right | readonly Right[]) =>
  holders
    .filter((each) => mayAll(each, right))
    .flatMap(({ ids, role }) => ids.map((id) => ({ id, role })))
    .toSorted((a, b) => a.id - b.id)

/** Members who may do the same, by user id. */
export interface Holders extends Holder {
  ids: number[]
}

/** What the members may do. Hundreds of them share a few roles, and every notice asks for them. */
export async function holdersIn({ sql, session }: InCompany): Promise<Holders[]> {
  const roles = await sql<{
    role: ServerRole
    owner: number
    see_price: number
    perms: string | null
    ids: string
  }>`
    select m.role, m.owner, m.see_price, r.perms, string_agg(cast(m.user_id as text), ',') as ids
    from members m
    left join roles r on r.company = m.company and r.id = m.role_id
    where m.company = ${session.company} and m.status = 1 and m.works = 1
    group by m.role, m.owner, m.see_price, r.perms`
  return roles.map((each) => ({ ...holderOf(each), ids: each.ids.split(',').map(Number) }))
}

/** Answers a function that finds the member whom a record means. Who has left or has no account is nobody. */
export async function membersMeant(reading: InCompany, asked = activeMembers(reading)) {
  const { sql, session } = reading
  const [people, rows] = await Promise.all([
    asked,
    sql<{ no: string; user_id: number }>`
      select no, user_id from employees where company = ${session.company} and user_id is not null`,
  ])
  const members = new Map(people.map((member) => [member.id, member]))
  const accounts = new Map(rows.map(({ no, user_id }) => [no, user_id]))
  return ({ id, emp = '' }: Pick<Who, 'id' | 'emp'>) => members.get(id || (accounts.get(emp) ?? 0))
}

/**
 * The head of a department, then the deputies. Where the department names no heads, those whose employee record marks
 * them as its head. A head who has left or has no account is left out.
 */
export async function headsOf(reading: InCompany, deptId: number): Promise<Person[]> {
  const { sql, session } = reading
  const [row] = await sql<{ heads: string }>`
    select heads from departments where company = ${session.company} and id = ${deptId}`
  let heads: Pick<Who, 'id' | 'emp'>[] = JSON.parse(row?.heads ?? '[]')
  if (!heads.length) {
    const records = await sql<{ data: string }>`
      select data from employees where company = ${session.company} and user_id is not null order by id`
    heads = records
      .map(({ data }): Employee => JSON.parse(data))
      .filter((each) => each.isHead && (each.deptId ?? 0) === deptId && isWorking(each))
      .map(({ no }) => ({ id: 0, emp: no }))
  }
  const memberOf = await membersMeant(reading)
  return [...new Set(heads.map(memberOf))].filter((member) => member !== undefined)
}

/** A name that somebody typed, ready to be stored. Refuses an empty one, and one with characters that can't be seen. */
export function checkedName(name: string, label?: string) {
  const fault = nameFault(name, label)
  return fault ? refuse(fault) : name.trim()
}

export function onlyOneNamed<Named extends { name: string }>(people: Named[], name: string) {
  const bare = bareName(name)
  const named = bare ? people.filter((each) => bareName(each.name) === bare) : []
  // A title tells namesakes apart: 王伟（机长） is not 王伟（会计）.
  const found = named.length > 1 ? named.filter((each) => each.name === name) : named
  return found.length === 1 ? found[0] : undefined
}

/** The user ids of those who have signed in, or used a session, since that instant. */
export async function usersSeenSince({ sql, session }: InCompany, since: number) {
  const rows = await sql<{ id: number }>`select user_id as id from members m
    where company = ${session.company} and (entered_at >= ${since} or exists (
      select 1 from sessions s where s.user_id = m.user_id and s.company = m.company and s.last_at >= ${since}))`
  return new Set(rows.map(({ id }) => id))
}
