/** Notices to people, and the log of what was done. */
import {
  AuditEntries,
  type AuditEntry,
  type NoticesApi,
  NewNotice,
  NoticeRead,
  type ServerNotice,
} from '../../api/messaging/notices'
import type { Caller } from '../base/caller'
import type { Sql } from '../base/database'
import type { Endpoints } from '../base/endpoints'
import { newId } from '../base/ids'
import { timeText } from '../../api/times'

export const noticesTables = [
  `create table notices (
    company bigint not null, user_id bigint not null, id bigint not null, kind text not null, title text not null,
    content text not null, created_at bigint not null, is_read bigint not null default 0,
    primary key (company, user_id, id));
  create table audit_log (
    company bigint not null, id bigint not null, user_id bigint not null, name text not null, at text not null,
    action text not null, detail text not null, primary key (company, id))`,
]

export const notices: Endpoints<NoticesApi> = {
  'GET /notice/list': {
    right: 'member',
    async run({ sql, session, query }) {
      const most = Math.min(200, Math.max(1, Math.trunc(Number(query.limit)) || 200))
      const rows = await sql<
        Omit<ServerNotice, 'created_at' | 'is_read'> & { created_at: number; is_read: number }
      >`
        select id, kind, title, content, created_at, is_read from notices
        where company = ${session.company} and user_id = ${session.user} order by id desc limit ${most}`
      const [count] = await sql<{ unread: number }>`
        select count(*) as unread from notices
        where company = ${session.company} and user_id = ${session.user} and is_read = 0`
      const list = rows.map((row) => ({
        ...row,
        created_at: timeText(row.created_at),
        is_read: row.is_read === 1,
      }))
      return { list, unread: count!.unread }
    },
  },

  'POST /notice/read': {
    right: 'member',
    body: NoticeRead,
    async run({ sql, session, body }) {
      await sql`update notices set is_read = 1 where company = ${session.company} and user_id = ${session.user}
        and (id = ${body.id ?? 0} or ${body.all ?? 0} = 1)`
      return null
    },
  },

  'POST /notice/push': {
    right: 'member',
    body: NewNotice,
    async run({ sql, session, body }) {
      const people = await sql<{ user_id: number; name: string }>`
        select user_id, name from members where company = ${session.company} and status = 1`
      // A name may carry a title: 岚峪（总经理）
      const bare = (name: string) => name.split('（')[0]
      for (const { user_id, name } of people) {
        if (!body.to || bare(name) === bare(body.to))
          await notify({ sql, session }, user_id, body.title, body.body, body.category)
      }
      return null
    },
  },

  'GET /audit/list': {
    right: 'member',
    run: ({ json, session }) => json<AuditEntry>`
      select at, name as "by", action, detail from audit_log
      where company = ${session.company} and (user_id = ${session.user} or ${session.role === 'admin'} = 1)
      order by id desc limit 1000`,
  },

  'POST /audit/add': {
    right: 'member',
    body: AuditEntries,
    async run({ sql, session, body }) {
      for (const { at, action, detail } of body.entries) {
        await sql`insert into audit_log (company, id, user_id, name, at, action, detail)
          values (${session.company}, ${newId()}, ${session.user}, ${session.name}, ${at}, ${action}, ${detail})`
      }
      return null
    },
  },
}

/** A change in a company. An action hands over what it was given; a job names the company itself. */
interface InCompany {
  sql: Sql
  session: Pick<Caller, 'company'>
}

/** Sends a notice to members, by user id, as part of the change. Ids of people who aren't members are passed over. */
export async function notify(
  { sql, session }: InCompany,
  to: number | number[],
  title: string,
  body: string,
  category: string,
) {
  for (const user of new Set([to].flat())) {
    await sql`insert into notices (company, user_id, id, kind, title, content, created_at)
      select company, user_id, ${newId()}, ${category || 'info'}, ${title}, ${body}, ${Date.now()}
      from members where company = ${session.company} and user_id = ${user} and status = 1`
  }
}

export async function notifyAdmins(change: InCompany, title: string, body: string, category: string) {
  const admins = await change.sql<{ id: number }>`
    select user_id as id from members where company = ${change.session.company} and role = 'admin' and status = 1`
  await notify(
    change,
    admins.map(({ id }) => id),
    title,
    body,
    category,
  )
}

/** Writes what the caller did into the company's log, as part of the change. */
export async function audit(
  { sql, session }: { sql: Sql; session: Pick<Caller, 'company' | 'user' | 'name'> },
  action: string,
  detail: string,
) {
  await sql`insert into audit_log (company, id, user_id, name, at, action, detail)
    values (${session.company}, ${newId()}, ${session.user}, ${session.name}, ${timeText(Date.now()).slice(0, 16)}, ${action}, ${detail})`
}
