/** The demonstration company, a second company of the same people, and their accounts. */
import { DEMO_DEPTS } from '../api/org/departments'
import { DEMO_COMPANY, DEMO_PEOPLE } from '../api/demo'
import type { Database } from './base/database'
import { demoWho } from '../api/org/demo-employees'
import { addDepartment } from './org/departments'
import { linkRecords } from './org/record-links'
import { hashPassword, passwordFits } from './base/passwords'
import { beginLists } from './base/lists'
import { upgradeCompanies } from './base/upgrades'
import { rememberDemo, withDemoRemembered } from './demo-days'
import { demos, upgrades } from './subsystems'

const COMPANIES = [
  { id: DEMO_COMPANY, name: '岚峪印刷演示工厂', short: '演示工厂', industry: 'print' },
  { id: 9, name: '青禾包装有限公司', short: '青禾包装', industry: 'general' },
]

/**
 * Brings the companies up to date, and makes what is missing of the demonstration. A password that the settings name
 * becomes the accounts' own; one that was made up is only for new accounts. Answers whether it is theirs, which it isn't
 * for the second of two back ends that share a database.
 */
export async function ensureDemo(database: Database, password: string, isSet = true) {
  await withDemoRemembered(database, () => upgradeCompanies(database, upgrades))
  const fits = await ensureAccounts(database, password, isSet)
  await beginAllLists(database)
  for (const [name, fill] of Object.entries(demos)) {
    await database.change(async (change) => {
      const [isNew] =
        await change.sql`insert into demos (name) values (${name}) on conflict (name) do nothing returning name`
      if (isNew) await fill(change)
    })
  }
  await database.change(rememberDemo)
  return fits
}

/** An upgrade may bring lists that begin with rows: the companies that are there get them now. */
async function beginAllLists({ sql, change }: Database) {
  for (const { id } of await sql<{ id: number }>`select id from companies`) {
    await change(({ sql }) => beginLists({ sql, session: { company: id } }))
  }
}

async function ensureAccounts({ sql, change }: Database, password: string, isSet: boolean) {
  const fits = async () => {
    const [first] = await sql<{ password: string }>`
      select password from users where id = ${DEMO_PEOPLE[0]!.id}`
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
      const ids = new Map([['', 0]])
      for (const [name, parent, head, ...posts] of DEMO_DEPTS) {
        const dept = { name, parent: ids.get(parent)!, posts, heads: head ? [demoWho(head)] : [] }
        ids.set(name, await addDepartment(sql, id, dept))
      }
    }
    for (const person of DEMO_PEOPLE) {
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
    for (const { id } of COMPANIES) await linkRecords(sql, id)
  })
  return fits()
}

export function demoAccounts() {
  return DEMO_PEOPLE.map(({ phone, role, name }) => `${phone}  ${role.padEnd(8)}${name}`)
}
