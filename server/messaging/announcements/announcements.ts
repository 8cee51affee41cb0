/** Publishing announcements, confirming them, and following who has. */
import {
  type Addressee,
  ANNOUNCEMENT_SCOPES,
  addressed,
  leftOpen,
} from '../../../api/messaging/announcement-rules'
import {
  type Announcement,
  type AnnouncementsApi,
  NewAnnouncement,
  NewTime,
} from '../../../api/messaging/announcements'
import { Switch } from '../../../api/messaging/attachments'
import { isDraft } from '../../../api/messaging/states'
import { ById } from '../../../api/schemas'
import { firstLetters } from '../../../api/texts'
import { dayText, instantOf, shortDay, timeText } from '../../../api/times'
import type { Reminder } from '../../../api/workbench/workbench'
import { type Caller, mayUse } from '../../base/caller'
import { type Endpoints, refuse, refuseFor, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { inSteps } from '../../base/in-steps'
import { limitOf } from '../../base/input'
import type { Acting } from '../../base/lists'
import { firstOf, type Teller, type Waiting } from '../../base/subsystem'
import { declared } from '../../base/edits'
import { checkStored } from '../../base/files'
import { notify, readNoticesOf } from '../notices'
import {
  addressees,
  markRead,
  parsed,
  unconfirmedByCaller,
  publish,
  publishDue,
  PUBLISHED,
  recipientsOf,
  SCHEDULED,
  SCHEDULING,
  findAnnouncement,
  storeAnnouncement,
  unconfirmed,
} from './records'
import { PUBLISHING, templateEndpoints } from './templates'

const LEADING = { role: 'manager', ...PUBLISHING } as const

export const announcements: Endpoints<AnnouncementsApi> = {
  'GET /ann/list': {
    right: 'member',
    async run(reading, query) {
      const { sql, session } = reading
      const { company, user } = session
      const [rows, toConfirm] = await Promise.all([
        sql<Listed>`
        with visible as not materialized (
          select a.id, a.top, a.data, a.readers, r.user_id as reader from announcements a
          left join announcement_reads r on r.company = a.company and r.announcement = a.id and r.user_id = ${user}
          where a.company = ${company}
            and (a.st in ${PUBLISHED} or a.user_id = ${user} or a.st in ${SCHEDULED} and ${mayUse(session, SCHEDULING)} = 1))
        select data, readers, reader, (select count(*) from visible) as count,
          (select count(*) from visible where reader is null) as unread
        from visible order by top desc, id desc limit ${limitOf(query.newest, Number.MAX_SAFE_INTEGER)}`,
        unconfirmedByCaller(reading),
      ])
      const { count = 0, unread = 0 } = rows[0] ?? {}
      return {
        list: rows.map((row) => ({
          ...shortened(parsed(row)),
          readN: row.readers,
          isRead: row.reader !== null,
        })),
        count,
        unread,
        toConfirm: toConfirm.length,
      }
    },
  },

  'GET /ann/detail': {
    right: 'member',
    async run(reading, query) {
      const announcement = await findAnnouncement(reading, Number(query.id) || 0)
      const reads = await readsOf(reading, announcement)
      return {
        ...announcement,
        reads: reads.map(({ name }) => name),
        isRead: reads.some(({ id }) => id === reading.session.user),
        maySchedule: maySchedule(reading.session, announcement),
      }
    },
  },

  'GET /ann/stats': {
    right: LEADING,
    async run(reading, { whole, newest }) {
      const count = await announcementCount(reading)
      return { count, ...(await readFigures(reading, whole ? Infinity : 50, newest)) }
    },
  },

  'POST /ann/save': {
    right: PUBLISHING,
    body: NewAnnouncement,
    async run(change, body) {
      const { session } = change
      const fields = declared(NewAnnouncement, body)
      refuseFor(leftOpen(fields.title) ?? leftOpen(fields.body))
      const announcement: Announcement = {
        ...fields,
        id: newId(),
        title: fields.title.trim() || refuse('请填写公告标题'),
        body: fields.body.trim() || refuse('请填写正文内容'),
        ...(await checkedScope(change, fields.scope || '全员')),
        top: fields.top && mayUse(session, LEADING),
        files: fields.files ?? [],
        by: session.name,
        byId: session.user,
        at: timeText(),
        st: fields.when ? 'scheduled' : 'published',
        when: fields.when ? checkedTime(fields.when) : undefined,
      }
      await checkStored(change, [fields.imgUrl, ...announcement.files.map(({ url }) => url)])
      if (announcement.top) await checkRoomAtTop(change)
      await audit(change, '发布公告', announcement.title)
      if (fields.when) await storeAnnouncement(change, announcement)
      const told = fields.when
        ? (await recipientsOf(change, announcement)).length
        : await publish(change, announcement)
      await markRead(change, announcement.id, session)
      return { id: announcement.id, told }
    },
  },

  'POST /ann/publish': {
    right: PUBLISHING,
    body: ById,
    async run(change, { id }) {
      const announcement = await unpublished(change, id)
      await audit(change, '定时公告立即发布', announcement.title)
      return { told: await publish(change, { ...announcement, at: timeText() }) }
    },
  },

  'POST /ann/reschedule': {
    right: PUBLISHING,
    body: NewTime,
    async run(change, body) {
      const announcement = await unpublished(change, body.id)
      if (isDraft(announcement)) refuse('草稿只能立即发布')
      const when = checkedTime(body.when)
      await storeAnnouncement(change, { ...announcement, when })
      await audit(change, '修改公告定时', `${announcement.title} → ${when}`)
    },
  },

  'POST /ann/unschedule': {
    right: PUBLISHING,
    body: ById,
    async run(change, { id }) {
      const announcement = await unpublished(change, id)
      // A pinned draft would take a place at the top that nobody but its author could free.
      await storeAnnouncement(change, { ...announcement, st: 'draft', top: false })
      await audit(change, '取消公告定时', announcement.title)
    },
  },

  'POST /ann/top': {
    right: LEADING,
    body: Switch,
    async run(change, { id, on }) {
      const announcement = await findAnnouncement(change, id)
      if (announcement.top === on) return
      if (on && isDraft(announcement)) refuse('草稿发布后才能置顶')
      if (on) await checkRoomAtTop(change)
      await storeAnnouncement(change, { ...announcement, top: on })
      await audit(change, on ? '置顶公告' : '取消置顶公告', announcement.title)
    },
  },

  'POST /ann/confirm': {
    right: 'member',
    body: ById,
    async run(change, { id }) {
      const announcement = await findAnnouncement(change, id)
      if (await markRead(change, announcement.id, change.session))
        await audit(change, '确认公告已读', announcement.title)
      await readNoticesOf(change, '公告', announcement.id)
    },
  },

  'POST /ann/urge': {
    right: LEADING,
    body: ById,
    async run(change, { id }) {
      const announcement = await findAnnouncement(change, id)
      if (isDraft(announcement)) refuse('草稿还没有发布，不能催读')
      const unread = await unreadOf(change, announcement, addressed(announcement, await addressees(change)))
      if (!unread.length) refuse('全员已读，无需催读')
      const reached = unread.filter(({ userId }) => userId)
      if (!reached.length) refuse('未读的同事还没有登录账号，收不到催读')
      const ids = reached.map(({ userId }) => userId!)
      await notify(
        change,
        ids,
        `⏰ 催读公告：《${announcement.title}》`,
        '请尽快确认已读',
        '公告',
        announcement.id,
      )
      await audit(change, '催读公告', `${announcement.title} → ${reached.length} 人`)
      return reached.map(({ name }) => name)
    },
  },

  'POST /ann/catchup': {
    right: 'member',
    async run(change) {
      await publishDue(change.sql, change.session.company, Date.now())
      await remindUnread(change)
    },
  },

  ...templateEndpoints,
}

export const toConfirm: Waiting<'ann'> = {
  type: 'ann',
  icon: '📢',
  name: '公告确认',
  title: '请阅读这些公告，并确认已读',
  sub: '有公告待确认已读',
  right: 'member',
  reminded: true,
  find: async (reading, most) =>
    firstOf((await unconfirmedByCaller(reading)).toReversed(), most, ({ id, title, at }) => {
      return { id, title, date: shortDay(at) }
    }),
}

/** A worker hears of what addresses them. Who leads hears of all that they haven't confirmed. */
export const waitingAnnouncements: Teller<Reminder> = {
  right: 'member',
  async tell(reading) {
    const { session } = reading
    const isWorker = session.role === 'staff'
    if (!isWorker && !mayUse(session, { module: 'notice' })) return undefined
    const open = await (isWorker ? unconfirmedByCaller : unconfirmed)(reading)
    if (!open.length) return undefined
    const lines = open.slice(0, 2).map(({ title }) => title)
    return {
      icon: '📢',
      title: `${open.length} 条公告待确认已读`,
      lines,
      view: 'vAnnList',
      count: open.length,
    }
  },
}

async function remindUnread(change: Acting) {
  const { sql, session } = change
  const open = await unconfirmedByCaller(change)
  if (!open.length) return
  const [isFirstToday] = await sql`
    insert into announcement_reminders (company, user_id, day) values (${session.company}, ${session.user}, ${dayText()})
    on conflict (company, user_id) do update set day = excluded.day
    where announcement_reminders.day <> excluded.day returning day`
  const titles = open.slice(0, 2).map(({ title }) => title)
  const only = open.length === 1 ? open[0]!.id : undefined
  if (isFirstToday)
    await notify(
      change,
      session.user,
      `📢 您有 ${open.length} 条公告待确认已读`,
      titles.join('；'),
      '公告',
      only,
    )
}

interface Listed {
  data: string
  readers: number
  /** The caller's id, once they have read it. */
  reader: number | null
  count: number
  unread: number
}

const shortened = (announcement: Announcement) => ({
  ...announcement,
  body: firstLetters(announcement.body, 60),
})

function readsOf({ sql, session }: Acting, { id }: Announcement) {
  return sql<{ id: number; name: string }>`select user_id as id, name from announcement_reads
    where company = ${session.company} and announcement = ${id} order by place`
}

async function unreadOf(reading: Acting, announcement: Announcement, targets: Addressee[]) {
  const reads = await readsOf(reading, announcement)
  return notAmong(new Set(reads.map(({ id, name }) => (id < 0 ? name : id))), targets)
}

/** User ids. The demonstration's readers who have no account have ids below 0, and are known by name. */
type Readers = Set<number | string>

type Target = Pick<Addressee, 'userId' | 'name' | 'dept'>

function notAmong(readers: Readers, targets: Target[]) {
  return targets.filter(({ userId, name }) => !readers.has(userId ?? name))
}

/** The readers of each announcement since the one of that id, by its own. */
async function readersSince({ sql, session: { company } }: Acting, oldest: number) {
  const rows = await sql<{ announcement: number; ids: string }>`
    select announcement, string_agg(cast(user_id as text), ',') as ids from announcement_reads
    where company = ${company} and announcement >= ${oldest} group by announcement`
  const all = new Map(
    await inSteps(rows, ({ announcement, ids }): [number, Readers] => [
      announcement,
      new Set(ids.split(',').map(Number)),
    ]),
  )
  const named = await sql<{ announcement: number; name: string }>`
    select announcement, name from announcement_reads where company = ${company} and announcement >= ${oldest} and user_id < 0`
  for (const { announcement, name } of named) all.get(announcement)?.add(name)
  return all
}

function maySchedule(caller: Caller, { byId }: Announcement) {
  return mayUse(caller, PUBLISHING) && (byId === caller.user || mayUse(caller, SCHEDULING))
}

async function unpublished(change: Acting, id: number) {
  const announcement = await findAnnouncement(change, id)
  if (!maySchedule(change.session, announcement)) refuse('只有发布人或管理员可以操作')
  return announcement.st === 'published' ? refuse('该公告已经发布') : announcement
}

async function checkRoomAtTop({ sql, session }: Acting) {
  const pinned = await sql`select id from announcements where company = ${session.company} and top = 1`
  if (pinned.length >= 3) refuse('最多置顶 3 条公告\n请先取消其他置顶')
}

async function checkedScope({ sql, session }: Acting, scope: string) {
  // The author may move to another department later.
  if (scope === '仅本部门') return { scope, deptId: session.deptId }
  if (ANNOUNCEMENT_SCOPES.some((each) => each === scope)) return { scope }
  const [dept] = await sql<{ id: number }>`
    select id from departments where company = ${session.company} and name = ${scope} and on_chart = 1`
  return dept ? { scope, deptId: dept.id } : refuse('该部门不存在，请重新选择通知范围')
}

function checkedTime(when: string) {
  return Number.isNaN(instantOf(when.trim())) ? refuse('时间格式不正确') : when.trim()
}

/** Who has read each of the newest announcements, or of all. Of the unpublished, only the caller's own are among them. */
export async function readFigures(reading: Acting, mostNames: number, newest?: string) {
  const { sql, session } = reading
  const people = await addressees(reading)
  const rows = await sql<{ data: string }>`select data from announcements
    where company = ${session.company} and (st in ${PUBLISHED} or user_id = ${session.user})
    order by id desc limit ${limitOf(newest, Number.MAX_SAFE_INTEGER)}`
  const announcements = rows.map(parsed)
  const readers = await readersSince(reading, announcements.at(-1)?.id ?? 0)
  const audiences = new Map<string, Target[]>()
  const list = await inSteps(announcements, (announcement) => {
    const audience = `${announcement.scope} ${announcement.deptId} ${announcement.byId}`
    const targets =
      audiences.get(audience) ??
      addressed(announcement, people).map(({ userId, name, dept }) => ({ userId, name, dept }))
    audiences.set(audience, targets)
    const others = notAmong(readers.get(announcement.id) ?? new Set(), targets)
    const unread = others.slice(0, mostNames).map(({ name, dept }) => ({ name, dept }))
    return {
      ...shortened(announcement),
      targets: targets.length,
      read: targets.length - others.length,
      unread,
    }
  })
  return { list, people: people.filter(({ hasLeft }) => !hasLeft).length }
}

/** How many announcements the caller sees. */
export async function announcementCount({ sql, session }: Acting) {
  const [all] = await sql<{ count: number }>`select count(*) as count from announcements
    where company = ${session.company} and (st in ${PUBLISHED} or user_id = ${session.user})`
  return all!.count
}
