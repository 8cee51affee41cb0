import type { Waiting } from '../todos'
import { timeText } from '../base/times'

/** Newcomers who wait for somebody to let them in. */
export const applicants: Waiting<'join'> = {
  type: 'join',
  icon: '👋',
  name: '加入申请',
  title: '新同事申请加入企业，通过后即可登录',
  sub: '有人申请加入企业',
  right: { role: 'manager' },
  async find(sql, { company }, most) {
    const rows = await sql<{ name: string; dept: string; created_at: number; count: number }>`
      select name, dept, created_at, count(*) over () as count
      from applications where company = ${company} order by id limit ${most}`
    return {
      count: rows[0]?.count ?? 0,
      items: rows.map(({ name, dept, created_at }) => ({
        name,
        dept,
        date: timeText(created_at).slice(5, 16),
      })),
    }
  },
}
