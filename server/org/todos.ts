/** What the to-do board and the workbench hear about the company's people. */
import { INVITING } from '../../api/org/hr-rights'
import type { Figure, Reminder } from '../../api/workbench/workbench'
import { firstOf, type Teller, type Waiting } from '../base/subsystem'
import { admitting } from './accounts/standing'
import { shortTime, timeText } from '../../api/times'

/** Newcomers who wait for somebody to let them in. */
export const applicants: Waiting<'join'> = {
  type: 'join',
  icon: '👋',
  name: '加入申请',
  title: '新同事申请加入企业，通过后即可登录',
  sub: '有人申请加入企业',
  right: INVITING,
  async find(reading, most) {
    const { sql, session } = reading
    const rows = await sql<{ id: number; name: string; dept: string; deptId: number; created_at: number }>`
      select a.id, a.name, a.dept, coalesce(d.id, 0) as "deptId", a.created_at
      from applications a left join departments d on d.company = a.company and d.name = a.dept
      where a.company = ${session.company} order by a.id`
    const mayAdmit = rows.length ? await admitting(reading) : () => true
    return firstOf(
      rows.filter(({ deptId }) => mayAdmit(deptId)),
      most,
      ({ id, name, dept, created_at }) => ({ id, name, dept, date: shortTime(timeText(created_at)) }),
    )
  },
}

/** A company begins with the person who registered it. */
export const nobodyElse: Teller<Reminder> = {
  right: INVITING,
  async tell({ sql, session: { company } }) {
    const people = await sql`select user_id from members where company = ${company} and status = 1 limit 2`
    if (people.length > 1) return undefined
    return { icon: '👋', title: '邀请同事加入', lines: ['企业里现在只有你一个人'], view: 'vInvitePage' }
  },
}

export const headCount: Teller<Figure> = {
  right: 'member',
  async tell({ sql, session: { company } }) {
    const [count] = await sql<{ people: number; depts: number }>`
      select count(*) as people,
        (select count(*) from departments where company = ${company} and on_chart = 1) as depts
      from members where company = ${company} and status = 1`
    const { people, depts } = count!
    return { label: '企业成员', value: people, unit: '人', note: depts ? `${depts} 个部门` : undefined }
  },
}
