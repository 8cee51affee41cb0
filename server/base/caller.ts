/** Who sends a request, and what that person may do. */
import { hash, randomBytes } from 'node:crypto'
import { type Holder, holderOf } from '../../api/rights'
import type { ServerRole } from '../../api/shell/session'
import type { Sql } from './database'

export { holds, mayAll, mayDecideOn, mayGiveRole, mayManage, mayUse } from '../../api/rights'

export interface Caller extends Holder {
  user: number
  company: number
  name: string
  /** The department's name today, and its id; 0 for none. */
  dept: string
  deptId: number
  /** Changes with what the caller may do. */
  rights: string
  /** The hash under which the session is stored. */
  token: string
}

interface CallerRow {
  user_id: number
  company: number
  name: string
  role: ServerRole
  dept: string
  dept_id: number
  owner: number
  see_price: number
  perms: string | null
}

export async function findCaller(sql: Sql, authorization: string) {
  return authorization.startsWith('Bearer ') ? callerOf(sql, hashOf(authorization.slice(7))) : undefined
}

/** On whose entries the caller doesn't decide: their own, and of the owner nobody's. */
export const notDecidedBy = ({ owner, user }: Caller) => (owner ? -1 : user)

/** The caller whose session is stored under this hash. */
export async function callerOf(sql: Sql, token: string): Promise<Caller | undefined> {
  const [row] = await sql<CallerRow>`
    select s.user_id, s.company, m.name, m.role, m.owner, m.dept, m.dept_id, m.see_price, r.perms
    from sessions s
    join members m on m.company = s.company and m.user_id = s.user_id and m.status = 1
    left join roles r on r.company = m.company and r.id = m.role_id
    where s.token = ${token}`
  return (
    row && {
      user: row.user_id,
      company: row.company,
      name: row.name,
      dept: row.dept,
      deptId: row.dept_id,
      ...holderOf(row),
      rights: hashOf(`${row.role} ${row.owner} ${row.see_price} ${row.perms}`).slice(0, 12),
      token,
    }
  )
}

/** Tokens are kept only as hashes: who reads the database can't sign in with what it holds. */
export function hashOf(token: string) {
  return hash('sha256', token, 'base64url')
}

export function newToken() {
  return randomBytes(32).toString('base64url')
}
