/** Announcements as they are stored, whom they address, and their publication. */
import { isWorking } from '../../../api/org/employee-rules'
import { type Addressee, addressed } from '../../../api/messaging/announcement-rules'
import { isEmployee, type Who } from '../../../api/org/who'
import type { Announcement } from '../../../api/messaging/announcements'
import { ANNOUNCEMENT_STATES } from '../../../api/messaging/states'
import { instantOf } from '../../../api/times'
import { type Caller, mayUse } from '../../base/caller'
import { type Sql, states, newId } from '../../base/database'
import { refuse, audit } from '../../base/endpoints'
import type { Hears } from '../../base/hears'
import { askedOnce } from '../../base/held-rows'
import type { Job } from '../../base/jobs'
import type { Acting, InCompany } from '../../base/lists'
import { employeeOf, employeesOf } from '../../org/employees'
import { activeMembers, memberById } from '../../org/people'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'
import { notify } from '../notices'

export const PUBLISHED = states(ANNOUNCEMENT_STATES, 'published')
export const SCHEDULED = states(ANNOUNCEMENT_STATES, 'scheduled')
export const announcementsTables = madeIn(
  3,
  // Hundreds read each announcement, so its readers are counted as they come.
  `create table announcements (
    company bigint not null, id bigint not null, user_id bigint not null, st text not null, top bigint not null,
    need_read bigint not null, publish_at bigint, data text not null, readers bigint not null default 0,
    primary key (company, id));
  create index announcements_due on announcements (publish_at) where publish_at is not null;
  create table announcement_reads (
    company bigint not null, announcement bigint not null, user_id bigint not null, name text not null,
    place bigint not null, primary key (company, announcement, user_id));
  create table announcement_reminders (
    company bigint not null, user_id bigint not null, day text not null, primary key (company, user_id))`,
  `create index announcement_reads_by_reader on announcement_reads (company, user_id, announcement)`,
)

export async function storeAnnouncement({ sql, session }: InCompany, announcement: Announcement) {
  const { id, byId, st, top, needRead, when = '' } = announcement
  const publish_at = st === 'scheduled' ? instantOf(when) : null
  const columns = { st, top, publish_at, data: JSON.stringify(announcement) }
  const key = { company: session.company, id }
  await putRow(sql, 'announcements', key, columns, { user_id: byId, need_read: needRead })
}

/** False when that reader had confirmed it before. */
export async function markRead(
  { sql, session }: InCompany,
  announcement: number,
  reader: Pick<Caller, 'user' | 'name'>,
) {
  const [added] = await sql`insert into announcement_reads (company, announcement, user_id, name, place)
    values (${session.company}, ${announcement}, ${reader.user}, ${reader.name}, ${newId()})
    on conflict (company, announcement, user_id) do nothing returning place`
  if (!added) return false
  await sql`update announcements set readers = readers + 1
    where company = ${session.company} and id = ${announcement}`
  return true
}

export const parsed = ({ data }: { data: string }): Announcement => JSON.parse(data)

/** Who sees a colleague's announcement before its time, and may publish it. */
export const SCHEDULING = { role: 'admin', module: 'notice', edit: true } as const

/** The announcement, unless it is somebody else's and isn't published yet. */
export async function findAnnouncement({ sql, session }: Acting, id: number) {
  const [row] = await sql<{ data: string }>`select data from announcements
    where company = ${session.company} and id = ${id} and (st in ${PUBLISHED} or user_id = ${session.user}
      or st in ${SCHEDULED} and ${mayUse(session, SCHEDULING)} = 1)`
  return row ? parsed(row) : refuse('公告不存在')
}

/** The employees, then the members who have no employee record; or only those of them who have one of these accounts. */
export async function addressees(reading: InCompany, users?: readonly number[]): Promise<Addressee[]> {
  const { sql, session } = reading
  const [members, records] = users
    ? await Promise.all([
        foundOf(users, (user) => memberById(reading, user)),
        foundOf(users, (user) => employeeOf(reading, user)),
      ])
    : [await activeMembers(reading), await employeesOf(sql, session.company)]
  const active = new Set(members.map(({ id }) => id))
  const recorded = new Set(records.map(({ userId }) => userId))
  const people = [
    ...records.map(({ no, name, dept, deptId = 0, pos, userId = 0, st, isHead }) => {
      const hasLeft = !isWorking({ st })
      // Whoever has left may have written the announcement, and is found by their account.
      const account = hasLeft || active.has(userId) ? userId : 0
      return { no, name, dept, deptId, pos, isHead, userId: account || undefined, hasLeft }
    }),
    ...members
      .filter(({ id }) => !recorded.has(id))
      .map((member) => ({ ...member, no: '', isHead: false, userId: member.id, hasLeft: false })),
  ]
  const working = people.filter(({ hasLeft }) => !hasLeft)
  const depts = await sql<{ id: number; heads: string }>`
    select id, heads from departments where company = ${session.company}`
  const heads = new Set(
    depts.flatMap((dept) => {
      const named: Who[] = JSON.parse(dept.heads)
      if (!named.length) return working.filter(({ deptId, isHead }) => isHead && deptId === dept.id)
      return working.filter((each) => named.some((head) => isEmployee(head, each)))
    }),
  )
  const leaders = new Set(members.flatMap(({ id, role }) => (role === 'staff' ? [] : id)))
  return people.map((each) => ({
    ...each,
    headsDept: heads.has(each),
    leads: leaders.has(each.userId ?? 0),
  }))
}

const foundOf = async <Found>(users: readonly number[], find: (user: number) => Promise<Found | undefined>) =>
  (await Promise.all(users.map(find))).filter((found) => found !== undefined)

/** The user ids of the targets who have an account, without the author. */
export async function recipientsOf(reading: InCompany, announcement: Announcement) {
  return addressed(announcement, await addressees(reading)).flatMap(({ userId }) =>
    userId && userId !== announcement.byId ? [userId] : [],
  )
}

/** Stores it as published and tells its recipients. Answers how many those are. */
export async function publish(change: InCompany, announcement: Announcement) {
  const { title, type, by, needRead } = announcement
  await storeAnnouncement(change, { ...announcement, st: 'published' })
  const to = await recipientsOf(change, announcement)
  await notify(
    change,
    to,
    `📢 新公告：${title}`,
    `${type} · 发布人 ${by}${needRead ? ' · 需确认已读' : ''}`,
    '公告',
    announcement.id,
  )
  return to.length
}

export async function publishDue(sql: Sql, company: number, now: number) {
  const change = { sql, session: { company, user: 0, name: '系统' } }
  const due = await sql<{ data: string }>`
    select data from announcements where publish_at <= ${now} and company = ${company} order by id`
  for (const row of due) await publish(change, parsed(row))
  if (due.length) await audit(change, '定时公告自动发布', `${due.length} 条`)
}

export const scheduledAnnouncements: Job = {
  every: 15_000,
  async run({ sql }, now) {
    const companies = await sql<{ company: number }>`
      select distinct company from announcements where publish_at <= ${now}`
    for (const { company } of companies) await publishDue(sql, company, now)
  },
}

/** What asks for a confirmation that the caller hasn't given, whomever it addresses. Newest first. */
export const unconfirmed = async (reading: Acting) => (await unconfirmedRows(reading)).map(parsed)

/** `works` is 1 if the caller works here. */
type Unconfirmed = { data: string; works: number }

/** The to-do board and the workbench's reminder ask in the same request. */
const unconfirmedRows = ({ sql, session: { company, user } }: Acting) =>
  askedOnce(
    sql,
    'unconfirmed announcements',
    () => sql<Unconfirmed>`
      select a.data, m.works from announcements a join members m on m.company = a.company and m.user_id = ${user}
      where a.company = ${company} and a.need_read = 1 and a.st in ${PUBLISHED} and a.id not in (
        select announcement from announcement_reads where company = ${company} and user_id = ${user})
      order by a.id desc`,
  )

/** Of those, what addresses the caller. */
export async function unconfirmedByCaller(reading: Acting) {
  const rows = await unconfirmedRows(reading)
  const open = rows.map(parsed)
  if (!open.length) return open
  // Whoever works here is among everybody.
  if (open.every(({ scope }) => scope === '全员')) return rows[0]!.works ? open : []
  const { user } = reading.session
  // Some address the department of whoever wrote them.
  const people = await addressees(reading, [...new Set([user, ...open.map(({ byId }) => byId)])])
  return open.filter((each) => addressed(each, people).some(({ userId }) => userId === user))
}

export const moveAnnouncements: Hears['departmentsJoined'] = async (change, gone, into) => {
  const rows = await change.sql<{ data: string }>`
    select data from announcements where company = ${change.session.company}`
  for (const announcement of rows.map(parsed))
    if (announcement.deptId === gone) await storeAnnouncement(change, { ...announcement, deptId: into })
}
