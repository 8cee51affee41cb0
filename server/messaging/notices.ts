/** Notices to people. */
import { type NoticesApi, NewNotice, NoticeRead, type ServerNotice } from '../../api/messaging/notices'
import { APPROVAL_KINDS, type NoticeKind } from '../../api/messaging/notice-kinds'
import { MOST_IN_WINDOW } from '../../api/lists'
import type { Endpoints } from '../base/endpoints'
import { newId } from '../base/database'
import { limitOf } from '../base/input'
import { DAY, timeText } from '../../api/times'
import { pruning } from '../base/jobs'
import type { Acting, InCompany } from '../base/lists'
import type { Teller } from '../base/subsystem'
import { madeIn } from '../base/made-in'
import type { Right } from '../../api/rights'
import type { Reminder } from '../../api/workbench/workbench'
import { activeMembers, memberByName, membersByRole, whoSeesTo } from '../org/people'
import { idsOf } from '../../api/org/who'

/** The table of `base/endpoints.ts` is made here, too. */
export const noticesTables = madeIn(
  5,
  `create table notices (
    company bigint not null, user_id bigint not null, id bigint not null, kind text not null, title text not null,
    content text not null, created_at bigint not null, is_read bigint not null default 0,
    sender bigint, record text, primary key (company, user_id, id));
  create table audit_log (
    company bigint not null, id bigint not null, user_id bigint not null, name text not null, at text not null,
    action text not null, detail text not null, device_at text, day text, made_by bigint, paper bigint,
    primary key (company, id))`,
  // What a device sent is kept apart from what the back end wrote.
  `create index audit_of_back_end on audit_log (company, id) where device_at is null;
  create index audit_of_devices on audit_log (company, user_id, id) where device_at is not null`,
  `create index audit_by_time on audit_log (company, at)`,
  // `day` is that of what was taken back of an earlier month, and `paper` what it was.
  `create index audit_of_mistakes on audit_log (company, id) where day is not null`,
  `create index notices_unread on notices (company, record) where is_read = 0`,
)

/** What was taken back of an earlier month stands in `audit_log`. */
export const mistakeTables = [
  ...madeIn(7),
  // Who had entered it doesn't tell who enters it anew. What it was about does.
  `alter table audit_log drop column made_by;
  alter table audit_log add column about text not null default ''`,
]

/** The kinds that a device may give a notice. The others, such as "fire", have signs and screens of the system. */
const DEVICE_KINDS: string[] = ['审批', 'submit', 'pass', 'reject', 'assess'] satisfies NoticeKind[]

/** The kinds of notices that a request asks for, between commas; empty for all. */
const kindsOf = (of?: string) => (of === 'approvals' ? `,${APPROVAL_KINDS.join()},` : '')

interface NoticeRow extends Omit<ServerNotice, 'created_at' | 'is_read'> {
  created_at: number
  is_read: number
  sender: number | null
  /** How many notices the reader has left unread, the same in each row. */
  unread: number
  /** How many notices the reader has. */
  held: number
}

export const notices: Endpoints<NoticesApi> = {
  'GET /notice/list': {
    right: 'member',
    async run({ json, session }, query) {
      const most = limitOf(query.limit, MOST_IN_WINDOW, 200)
      const kinds = kindsOf(query.of)
      const { text } = await json`
        with own as not materialized (select * from notices where company = ${session.company}
          and user_id = ${session.user} and (${kinds} = '' or ${kinds} like '%,' || kind || ',%'))
        select id, kind, title, content, record, created_at, is_read, sender,
          (select count(*) from own where is_read = 0) as unread, (select count(*) from own) as held
        from (
          select * from (select * from own where sender is null order by is_read, id desc limit ${most}) of_system
          union all
          select * from (select * from own where sender is not null order by is_read, id desc limit ${most}) of_colleagues
        ) first order by is_read, id desc`
      const rows: NoticeRow[] = JSON.parse(text)
      // However many orders and reminders came since, what nobody has read stays in sight.
      const unread = newestOf(
        rows.filter(({ is_read }) => !is_read),
        most,
      )
      const read = newestOf(
        rows.filter(({ is_read }) => is_read),
        most - unread.length,
      )
      const shown = [...unread, ...read]
      const list = shown.map(({ id, kind, title, content, record, created_at, is_read }) => ({
        id,
        kind,
        title,
        content,
        record,
        created_at: timeText(created_at),
        is_read: is_read === 1,
      }))
      return { list, unread: rows[0]?.unread ?? 0, more: (rows[0]?.held ?? 0) > list.length }
    },
  },

  'POST /notice/read': {
    right: 'member',
    body: NoticeRead,
    async run({ sql, session }, body) {
      const kinds = kindsOf(body.of)
      await sql`update notices set is_read = 1 where company = ${session.company} and user_id = ${session.user}
        and is_read = 0
        and (id = ${body.id ?? 0} or ${body.all ?? 0} = 1 and (${kinds} = '' or ${kinds} like '%,' || kind || ',%'))`
    },
  },

  'POST /notice/push': {
    right: 'member',
    body: NewNotice,
    async run(change, body) {
      const { session } = change
      // The sender stands in the title itself, so that no screen can show the notice without it.
      const title = `💬 同事「${session.name}」：${body.title}`
      const kind = DEVICE_KINDS.includes(body.category) ? body.category : 'info'
      const to = await receivers(change, body.to)
      await deliver(change, to, { title, content: body.body, kind, sender: session.user })
    },
  },
}

/** However much colleagues send, the system's notices keep three quarters of the room. */
function newestOf(rows: NoticeRow[], room: number) {
  const ofSystem = rows.filter(({ sender }) => sender === null)
  const ofColleagues = rows.filter(({ sender }) => sender !== null)
  const roomForColleagues = Math.max(room - ofSystem.length, Math.floor(room / 4))
  return [...ofColleagues.slice(0, roomForColleagues), ...ofSystem].slice(0, room).sort((a, b) => b.id - a.id)
}

/**
 * Sends a notice to members, by user id, as part of the change. Ids of people who aren't members are passed over.
 * `record` is the key of the one record that the notice speaks of: a tap on the notice opens it, and once it has been
 * decided on, the notice counts as read.
 */
export async function notify(
  change: InCompany,
  to: number | number[],
  title: string,
  body: string,
  kind: NoticeKind,
  record?: string | number,
) {
  const notice = { title, content: body, kind, record: record?.toString(), sender: null }
  await deliver(change, [to].flat(), notice)
}

/** Whether somebody has had a notice of this title about the record. */
export async function wasTold({ sql, session }: InCompany, user: number, title: string, record: string) {
  const [notice] = await sql`select id from notices
    where company = ${session.company} and user_id = ${user} and title = ${title} and record = ${record} limit 1`
  return notice !== undefined
}

/** Whoever has dealt with a record has read what they were told of it, and so has somebody whose turn is over. */
export async function readNoticesOf(
  { sql, session }: Acting,
  kind: NoticeKind,
  record: string | number,
  user = session.user,
) {
  await sql`update notices set is_read = 1 where company = ${session.company} and user_id = ${user}
    and is_read = 0 and kind = ${kind} and record = ${record.toString()}`
}

/**
 * A record has been decided on, so everybody who was asked to is done with it. Call this before telling the outcome.
 * `content` names one event where the record's other notices still hold.
 */
export async function settleNoticesOf(
  { sql, session }: InCompany,
  kind: NoticeKind,
  record: string | number,
  content = '',
) {
  await sql`update notices set is_read = 1
    where company = ${session.company} and is_read = 0 and kind = ${kind} and record = ${record.toString()}
      and (${content} = '' or content = ${content})`
}

export async function notifyAdmins(
  change: InCompany,
  title: string,
  body: string,
  kind: NoticeKind,
  record?: string | number,
) {
  await notify(change, idsOf(await membersByRole(change, 'admin')), title, body, kind, record)
}

/** Tells whoever sees to something, such as a customer's order, unless it is the caller. */
export async function notifyThoseWho(
  change: InCompany & { session: { user?: number } },
  right: Right | readonly Right[],
  title: string,
  body: string,
  kind: NoticeKind,
  record?: string | number,
) {
  const others = (await whoSeesTo(change, right)).filter((id) => id !== change.session.user)
  await notify(change, others, title, body, kind, record)
}

/** `sender` is the user whose device sent the notice, or null for the system. */
async function deliver(
  { sql, session }: InCompany,
  to: number[],
  {
    kind,
    title,
    content,
    record = null,
    sender,
  }: Pick<ServerNotice, 'kind' | 'title' | 'content' | 'record'> & { sender: number | null },
) {
  if (!to.length) return
  // One statement for all: a store may have dozens of keepers. The first and the last id spare a look at all members.
  await sql`insert into notices (company, user_id, id, kind, title, content, record, created_at, sender)
    select company, user_id, ${newId()}, ${kind}, ${title}, ${content}, ${record}, ${Date.now()}, ${sender}
    from members where company = ${session.company} and status = 1
      and user_id between ${Math.min(...to)} and ${Math.max(...to)} and ${`,${to.join()},`} like '%,' || user_id || ',%'`
}

async function receivers(change: InCompany, to: NewNotice['to']) {
  if (typeof to === 'number') return [to]
  if (to === '') return idsOf(await activeMembers(change))
  const member = await memberByName(change, to)
  return member ? [member.id] : []
}

/** What the workbench tells of them. */
export const unreadNotices: Teller<Reminder> = {
  right: 'member',
  async tell({ sql, session: { company, user } }) {
    const newest = await sql<{ title: string; unread: number }>`
      select title, count(*) over () as unread from notices
      where company = ${company} and user_id = ${user} and is_read = 0 order by id desc limit 2`
    if (!newest.length) return undefined
    return {
      icon: '🔔',
      title: `${newest[0]!.unread} 条未读通知`,
      lines: newest.map(({ title }) => title),
      view: 'vChatList',
    }
  },
}

const KEPT = 90 * DAY

/** Deletes read notices that are older than ninety days. Unread ones stay. */
export const oldNotices = pruning(
  (sql, now) => sql`delete from notices where is_read = 1 and created_at < ${now - KEPT}`,
)
