/** A new company in which each recommended role is held by one person, beside its owner, a salesperson and a worker. */
import type { Permission } from '../../api/modules'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { hashOf, newToken } from '../base/caller'
import type { TestApp } from './app'
import { openCompany } from './company'

/** No recommended role sells. A company gives its salespeople one like this. */
export const SALES: Permission[] = ['chat.edit', 'appr.edit', 'crm.edit', 'chain.edit', 'erp.edit']

export const OWNER = '主管理员'

export async function openFactory(app: TestApp, company: number) {
  const { inside } = await openCompany(app, company)
  const people = new Map<string, { id: number; token: string }>()

  async function enter(name: string, id: number) {
    const token = newToken()
    await inside(
      ({ sql }) => sql`
        insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
        values (${hashOf(token)}, ${id}, ${company}, 'pc', ${name}, '', ${Date.now()}, ${Date.now()})`,
    )
    people.set(name, { id, token })
  }
  async function hire(name: string, role: { p?: Permission[]; leads?: boolean; prices?: boolean }) {
    const id = company * 100 + people.size
    await inside(async ({ sql }) => {
      if (role.p)
        await sql`insert into roles (company, id, name, note, perms)
          values (${company}, ${id}, ${name}, '', ${JSON.stringify(role.p)})`
      await sql`insert into users (id, phone, password, created_at) values (${id}, ${String(id)}, '', 0)`
      await sql`insert into members (company, user_id, name, role, dept, pos, role_id, see_price)
        values (${company}, ${id}, ${name}, ${role.leads ? 'manager' : 'staff'}, '', '', ${role.p ? id : null},
          ${role.prices ?? false})`
    })
    await enter(name, id)
  }
  // Two of the three people with whom the company begins have no such role.
  await inside(({ sql }) => sql`delete from members where company = ${company} and owner = 0`)
  await enter(OWNER, 1)
  for (const role of ROLE_TEMPLATES) await hire(role.n, role)
  await hire('业务员', { p: SALES, prices: true })
  await hire('操作工', {})

  /** Sends a request as who has that role, and answers its data. A refusal throws with its message. */
  async function by(who: string, key: string, body?: object): Promise<any> {
    const reply = await app.call(key, { token: people.get(who)!.token, body })
    if (!reply.ok) throw new Error(`${who} ${key}: ${reply.msg}`)
    return reply.data
  }
  await by(OWNER, 'POST /hr/emp/enrol')
  return { inside, by, people: [...people.keys()], idOf: (who: string) => people.get(who)!.id }
}
