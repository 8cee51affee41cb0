/** The demonstration company, a second company of the same people, and their accounts. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DEMO_DEPTS } from '../api/departments'
import type { ServerRole } from '../api/session'
import type { Database } from './base/database'
import { addDepartment } from './org/departments'
import { hashPassword, madeUpPassword, passwordFits } from './base/passwords'

export const DEMO_COMPANY = 8

const PEOPLE: { id: number; phone: string; name: string; role: ServerRole; dept: string; pos: string }[] = [
  { id: 1, phone: '13800000001', name: '岚峪', role: 'admin', dept: '总经办', pos: '总经理' },
  { id: 2, phone: '13800000002', name: '陈国梁', role: 'manager', dept: '生产部', pos: '生产主管' },
  { id: 3, phone: '13800000003', name: '李小满', role: 'staff', dept: '后道车间', pos: '装订工' },
]

const COMPANIES = [
  { id: DEMO_COMPANY, name: '岚峪印刷演示工厂', short: '演示工厂', industry: 'print' },
  { id: 9, name: '青禾包装有限公司', short: '青禾包装', industry: 'general' },
]

/**
 * Makes what is missing of the demonstration. A password that the settings name becomes the accounts' own; one
 * that was made up is only for new accounts. Answers whether it is theirs, which it isn't for the second of two
 * back ends that share a database.
 */
export async function ensureDemo({ sql, change }: Database, password: string, isSet = true) {
  const fits = async () => {
    const [first] = await sql<{ password: string }>`select password from users where id = ${PEOPLE[0]!.id}`
    return first !== undefined && passwordFits(password, first.password)
  }
  if (await fits()) return true
  const hash = await hashPassword(password)
  const now = Date.now()
  await change(async ({ sql }) => {
    for (const { id, name, short, industry } of COMPANIES) {
      const [fresh] = await sql`insert into companies (id, name, short_name, industry, created_at)
        values (${id}, ${name}, ${short}, ${industry}, ${now + id}) on conflict (id) do nothing returning id`
      if (!fresh || id !== DEMO_COMPANY) continue
      for (const [name, parent, head, ...posts] of DEMO_DEPTS) {
        await addDepartment(sql, id, { name, parent, posts, heads: head ? [head] : [] })
      }
    }
    for (const person of PEOPLE) {
      await sql`insert into users (id, phone, password, own_password, created_at)
        values (${person.id}, ${person.phone}, ${hash}, 1, ${now})
        on conflict (id) do update set
          password = case when ${isSet} = 1 then excluded.password else users.password end`
      for (const { id } of COMPANIES) {
        await sql`insert into members (company, user_id, name, role, owner, dept, pos)
          values (${id}, ${person.id}, ${person.name}, ${person.role}, ${person.role === 'admin'}, ${person.dept}, ${person.pos})
          on conflict (company, user_id) do nothing`
      }
    }
  })
  return fits()
}

/** The password from the settings, else the one that the first start made up and kept. */
export function demoPassword(setting: string, folder: string) {
  if (setting) return setting
  const file = join(folder, 'demo-password')
  try {
    return readFileSync(file, 'utf8').trim()
  } catch {
    const password = madeUpPassword()
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, `${password}\n`, { mode: 0o600 })
    return password
  }
}

export function demoAccounts() {
  return PEOPLE.map(({ phone, role, name }) => `${phone}  ${role.padEnd(8)}${name}`)
}
