/** Members, employees and heads of departments were once known by names. This gives them their ids. */
import { isWorking } from '../../api/org/employee-rules'
import { bareName } from '../../api/names'
import { type Who, whoIs } from '../../api/org/who'
import type { Upgrade } from '../base/upgrades'
import { departmentId, placeMembers } from './department-ids'
import { employeesOf } from './employees'
import { placeMember } from './record-links'
import { activeMembers, onlyOneNamed } from './people'

export const linkByIds: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  await placeMembers(sql, company)
  for (const { userId: _, ...record } of await employeesOf(sql, company)) {
    const linked = { ...record, deptId: await departmentId(sql, company, record.dept ?? '') }
    await sql`update employees set data = ${JSON.stringify(linked)}
      where company = ${company} and no = ${record.no}`
  }

  const records = await employeesOf(sql, company)
  const working = records.filter(isWorking)
  const members = await activeMembers(change)
  const depts = await sql<{ id: number; heads: string }>`
    select id, heads from departments where company = ${company} and heads <> '[]'`
  for (const { id, heads } of depts) {
    const headNamed = (name: string): Who => {
      const hasRecord = records.some((record) => bareName(record.name) === bareName(name))
      // Of two namesakes, the one who works in the department is meant.
      const own = working.filter(({ deptId }) => deptId === id)
      const record = onlyOneNamed(own, name) ?? onlyOneNamed(working, name)
      const member = hasRecord ? undefined : onlyOneNamed(members, name)
      return record ? whoIs(record) : { id: member?.id ?? 0, name }
    }
    const linked = (JSON.parse(heads) as (string | Who)[]).map((head) =>
      typeof head === 'string' ? headNamed(head) : head,
    )
    await sql`update departments set heads = ${JSON.stringify(linked)} where company = ${company} and id = ${id}`
  }
}

/** Members whose record says that they have left were once asked all the same. */
export const noteWhoLeft: Upgrade = async ({ sql, session: { company } }) => {
  for (const record of await employeesOf(sql, company))
    if (!isWorking(record)) await placeMember(sql, company, record.no)
}
