import { type Holder, mayUse } from '../rights'

/** Who lets people into the company, and keeps the members' names, phones and departments. */
export const INVITING = { role: 'manager', module: 'hr', edit: true } as const

/** Who hires, and keeps everybody's records and pay. */
export const HIRING = { ...INVITING, role: 'admin' } as const

/** Who is HR: 管理层, and whom the company has given a role for it. Others of 中层 lead people, and have the right by that alone. */
export const isHr = (holder: Holder) =>
  mayUse(holder, { role: 'admin', module: 'hr' }) || (holder.hasOwnRole && mayUse(holder, 'hr.edit'))
