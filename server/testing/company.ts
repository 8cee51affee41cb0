/** A company of its own with the three people of the tests, for changes that other tests mustn't meet. */
import { beginLists, type InCompany } from '../base/lists'
import type { TestApp } from './app'

const ROLES = ['admin', 'manager', 'staff'] as const
const PEOPLE = ['岚峪', '陈国梁', '李小满'] as const
type Role = (typeof ROLES)[number]

export async function openCompany(app: TestApp, company: number) {
  const session = { company, user: 1, name: PEOPLE[0] }
  const inside = <T>(work: (change: InCompany & { session: typeof session }) => Promise<T>) =>
    app.database.change(({ sql }) => work({ sql, session }))
  await inside(async (change) => {
    await change.sql`insert into companies (id, name, short_name, industry, created_at)
      values (${company}, ${`第${company}厂`}, '', 'general', 0)`
    for (const [place, role] of ROLES.entries())
      await change.sql`insert into members (company, user_id, name, role, owner, dept, pos)
        values (${company}, ${place + 1}, ${PEOPLE[place]!}, ${role}, ${!place}, '', '')`
    await beginLists(change)
  })

  const tokens = {
    admin: await app.signIn('admin', company),
    manager: await app.signIn('manager', company),
    staff: await app.signIn('staff', company),
  }
  const poster =
    (corrects?: true) =>
    async (path: string, body: object = {}, role: Role = 'admin', method = 'POST') => {
      const reply = await app.call(`${method} ${path}`, { token: tokens[role], body, corrects })
      if (!reply.ok) throw new Error(`${path}: ${reply.msg}`)
      return reply.data
    }
  /** Answers the data. A refusal throws with its message. */
  const post = poster()
  /** The same by somebody who says that it corrects what was taken back. */
  const postAnew = poster(true)
  const get = async (path: string, role: Role = 'admin') =>
    (await app.call(`GET ${path}`, { token: tokens[role] })).data
  return { inside, post, postAnew, get }
}
