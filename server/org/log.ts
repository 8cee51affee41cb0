/** The organisation log: every change of departments, employees, members and roles, written where it happens. */
import type { OrgLogModule } from '../../api/org/roles'
import type { Caller } from '../base/caller'
import { type Sql, newId } from '../base/database'

/**
 * The key starts with the company, so an entry belongs to one company and is told apart within it
 * by its id.
 */
export const orgLogTables = [
  `create table org_log (
    company bigint not null, id bigint not null, module text not null, action text not null, target text not null,
    detail text not null, op_name text not null, created_at bigint not null, primary key (company, id))`,
]

/**
 * The entry goes through the caller's own `sql` and keeps a copy of the name as text, not a user
 * id.
 */
export async function logOrg(
  sql: Sql,
  { company, name }: Pick<Caller, 'company' | 'name'>,
  module: OrgLogModule,
  action: string,
  target: string,
  detail = '',
) {
  await sql`insert into org_log (company, id, module, action, target, detail, op_name, created_at)
    values (${company}, ${newId()}, ${module}, ${action}, ${target}, ${detail}, ${name}, ${Date.now()})`
}
