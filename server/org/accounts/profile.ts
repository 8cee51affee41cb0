import type { Company, User } from '../../../api/shell/session'
import type { Sql } from '../../base/database'

/** Who somebody is in a company, as each of their devices knows it. */
export async function profileOf(
  sql: Sql,
  user: number,
  company: number,
): Promise<{ user: User; company: Company }> {
  const [row] = await sql<
    Omit<User, 'id' | 'mustChange'> & {
      must_change: number
      see_price: number
      c_name: string
      short: string
      logo: string
      industry: string
      platform: number
    }
  >`
    select m.name, m.avatar, m.role, m.dept, m.pos, coalesce(u.account, '') as account, coalesce(u.phone, '') as phone,
      coalesce(m.new_phone, '') as "newPhone", u.must_change, m.see_price, c.name as c_name, c.short_name as short, c.logo, c.industry, c.platform,
      coalesce(r.status, 0) as realname, case when r.status = 2 then r.name else '' end as "realnameName"
    from members m join users u on u.id = m.user_id join companies c on c.id = m.company
    left join real_names r on r.user_id = m.user_id
    where m.company = ${company} and m.user_id = ${user}`
  const { must_change, see_price, c_name, short, logo, industry, platform, ...person } = row!
  return {
    user: { id: user, ...person, mustChange: must_change === 1, seePrice: see_price === 1 },
    company: { id: company, name: c_name, shortName: short, logo, industry, isPlatform: platform === 1 },
  }
}
