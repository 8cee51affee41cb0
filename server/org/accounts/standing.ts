/** Keeps people from giving themselves, or a friend, a post or a department by which they could approve or see more. */
import { isWorking } from '../../../api/org/employee-rules'
import type { Employee, ServerDept } from '../../../api/org/people'
import { type Standing, standingFault } from '../../../api/org/standing'
import { isEmployee } from '../../../api/org/who'
import type { ServerRole } from '../../../api/shell/session'
import { heard } from '../../base/hears'
import { refuse, refuseFor } from '../../base/refusal'
import type { Acting, InCompany } from '../../base/lists'
import { departmentNamed } from '../department-ids'
import { employeesOf, ownRecord, scopeOf } from '../employees'
import { postOf } from '../people'
import { type Guest, mayBecome } from '../record-links'

declare module '../../base/hears' {
  interface Hears {
    /** Names the posts whose holders a subsystem asks to decide. */
    postsAsked(reading: InCompany): Promise<string[]>
  }
}

export const postsAsked = async (reading: InCompany) =>
  (await Promise.all(heard('postsAsked').map((posts) => posts(reading)))).flat()

/** Nobody may do anything before they have an account. */
const WITHOUT_ACCOUNT = { id: 0, owner: false, role: 'staff', perms: null } as const

interface Person {
  id: number
  owner: boolean
  role: ServerRole
  perms: string | null
  standing: Standing
}

/**
 * Carries out a change of people or departments, and refuses it where somebody's standing has changed by more than the
 * caller may do. Whoever enters the company was a worker without a post until then. Only the owner sets their own salary.
 */
export async function guarded<Result>(change: Acting, work: () => Promise<Result>): Promise<Result> {
  const before = await everybody(change)
  const by = { ...change.session, scope: await scopeOf(change) }
  const ownSalary = async () => (await ownRecord(change))?.salary ?? 0
  const salary = await ownSalary()
  const result = await work()
  if (!by.owner && (await ownSalary()) !== salary) refuse('自己的月薪请由主管理员调整')
  const asked = await postsAsked(change)
  for (const [key, { standing: now, ...who }] of await everybody(change)) {
    const former = before.get(key)
    const was = former?.standing ?? newcomer(by, now)
    refuseFor(standingFault(by, former ?? { ...who, role: 'staff' }, was, now, asked))
  }
  return result
}

/**
 * Refuses to invite somebody to a place that the caller couldn't give them. A record that waits for somebody of this name
 * or phone becomes theirs, with its own place.
 */
export async function checkInvited(
  change: Acting,
  { role, deptName, pos, ...guest }: { role: ServerRole; deptName: string; pos: string } & Guest,
) {
  const { sql, session } = change
  const by = { ...session, scope: await scopeOf(change) }
  const deptId = await departmentNamed(change, deptName)
  const places = [{ role, works: true, deptId, pos: postOf({ pos, role }), heads: [] as readonly number[] }]
  const people = await everybody(change)
  for (const record of await employeesOf(sql, session.company))
    if (mayBecome(guest, record)) places.push({ ...people.get(record.no)!.standing, role })

  const asked = await postsAsked(change)
  for (const now of places) refuseFor(standingFault(by, WITHOUT_ACCOUNT, newcomer(by, now), now, asked))
}

/** Answers whether the caller may let somebody into a department. */
export async function admitting(change: Acting) {
  const by = { ...change.session, scope: await scopeOf(change) }
  return (deptId: number) => {
    const place = { ...newcomer(by, NOWHERE), deptId }
    return !standingFault(by, WITHOUT_ACCOUNT, newcomer(by, place), place, [])
  }
}

const NOWHERE: Standing = { role: 'staff', works: true, deptId: 0, pos: '', heads: [] }

function newcomer({ scope: { dept = 0 } }: { scope: { dept?: number } }, now: Standing): Standing {
  // Nobody's pay or papers depend on people without a department.
  const deptId = now.deptId && dept
  return { role: 'staff', works: true, deptId, pos: postOf({ pos: '', role: 'staff' }), heads: [] }
}

/** Every member and every employee without an account, by a key of their own. */
async function everybody({ sql, session: { company } }: InCompany) {
  const members = await sql<
    Omit<Person, 'standing' | 'owner'> & { owner: number; works: number; deptId: number; pos: string }
  >`
    select m.user_id as id, m.owner, m.role, r.perms, m.works, m.dept_id as "deptId", m.pos from members m
    left join roles r on r.company = m.company and r.id = m.role_id where m.company = ${company}`
  const records = await employeesOf(sql, company)
  const rows = await sql<{ id: number; heads: string }>`
    select id, heads from departments where company = ${company} and heads <> '[]'`
  const depts = rows.map(({ id, heads }) => ({ id, heads: JSON.parse(heads) as ServerDept['heads'] }))
  const headedBy = (person: { no: string; userId?: number }, flagged: number) =>
    [
      ...new Set([
        ...depts.flatMap(({ id, heads }) => (heads.some((head) => isEmployee(head, person)) ? id : [])),
        ...(flagged ? [flagged] : []),
      ]),
    ].sort()

  const all = new Map<string, Person>()
  const ofMembers = new Map(
    records.flatMap((record): [number, Employee][] => (record.userId ? [[record.userId, record]] : [])),
  )
  for (const { id, owner, role, perms, works, deptId, pos } of members) {
    const record = ofMembers.get(id)
    const heads = headedBy({ no: record?.no ?? '', userId: id }, record?.isHead ? deptId : 0)
    const standing = { role, works: works === 1, deptId, pos: postOf({ pos, role }), heads }
    all.set(`u${id}`, { id, owner: owner === 1, role, perms, standing })
  }
  for (const record of records) {
    if (record.userId) continue
    const { no, deptId = 0, pos, isHead } = record
    const standing = {
      role: 'staff',
      works: isWorking(record),
      deptId,
      pos: postOf({ pos, role: 'staff' }),
      heads: headedBy(record, isHead ? deptId : 0),
    } as const
    all.set(no, { ...WITHOUT_ACCOUNT, standing })
  }
  return all
}
