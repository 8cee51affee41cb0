/** Messages between colleagues: direct ones, and those to the whole company. */
import {
  type ChatsApi,
  type CorpChat,
  type CorpMember,
  type CorpMessage,
  type MessageMore,
  NewMessage,
  OneChat,
  OneMessage,
} from '../../api/messaging/chats'
import { directKey, peerIn } from '../../api/messaging/chat-keys'
import { hitsIn } from '../../api/messaging/screening'
import { type Caller, hashOf } from '../base/caller'
import { type Sql, newId } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'
import { nameFormer } from '../org/employees'
import { memberById } from '../org/people'
import { checkStored, dropChatFile } from '../base/files'
import { madeIn } from '../base/made-in'
import { readNoticesOf } from './notices'

export const chatsTables = madeIn(
  6,
  // Each change of a chat takes the next number while the chat's row is locked, so a reader never skips a change.
  // `joined` is the last message from before the person came into the chat: those didn't go to them.
  `create table chats (
    company bigint not null, ckey text not null, changes bigint not null, last text not null, last_user bigint not null,
    last_at bigint not null, primary key (company, ckey));
  create table chat_people (
    company bigint not null, user_id bigint not null, ckey text not null, seen bigint not null, cleared bigint not null,
    joined bigint not null default 0, primary key (company, user_id, ckey));
  create table chat_messages (
    company bigint not null, ckey text not null, id bigint not null, change bigint not null, user_id bigint not null,
    at bigint not null, content text not null, more text, once text not null, primary key (company, ckey, id));
  create index chat_changes on chat_messages (company, ckey, change);
  create table release_requests (
    company bigint not null, id bigint not null, user_id bigint not null, content text not null, at bigint not null,
    ckey text not null default '', st text not null default '待审批', decided_by text not null default '',
    primary key (company, id))`,
  'create index chat_readers on chat_people (company, ckey)',
  `create index release_requests_that_wait on release_requests (company, id) where st in ('待审批')`,
)

const PAGE = 100
/** Unread messages are counted up to here: counting them all would get slower with every message. */
const MOST_UNREAD = 1000
const MOST_FOUND = 100
const RECALLED = '撤回了一条消息'

export const chats: Endpoints<ChatsApi> = {
  'GET /corp/chats': {
    right: { module: 'chat' },
    async run({ sql, json, session }, query) {
      const { company, user } = session
      const [{ text }, rows, companyChat] = await Promise.all([
        // One text is read faster than hundreds of rows.
        json`select user_id as id, name, pos, status * works as status from members
          where company = ${company} order by user_id`,
        chatsOf(sql, session),
        sql`select ckey from chat_people where company = ${company} and user_id = ${user} and ckey = 'all'`,
      ])
      const everybody: (CorpMember & { status: number })[] = JSON.parse(text)
      const members = everybody.flatMap(({ status, ...member }) => (status ? [member] : []))
      const names = new Map(everybody.map(({ id, name }) => [id, name]))
      const others = rows.flatMap(({ ckey, last_user }) => [last_user, peerIn(ckey, user)])
      const formerMembers = others.flatMap((user_id) =>
        user_id && !names.has(user_id) ? { user_id, name: '' } : [],
      )
      for (const { user_id, name } of await nameFormer({ sql, session }, formerMembers))
        names.set(user_id, name || GONE)
      const chats = rows.map((row): CorpChat => {
        const peerUid = peerIn(row.ckey, user)
        return {
          ckey: row.ckey,
          name: peerUid ? (names.get(peerUid) ?? GONE) : EVERYONE,
          ctype: peerUid ? 'direct' : 'group',
          peerUid,
          members: peerUid ? 2 : members.length,
          last: row.last,
          lastUid: row.last_user,
          lastName: names.get(row.last_user) ?? GONE,
          lastAt: row.last_at,
          unread: row.unread,
          changes: row.changes,
        }
      })
      // The company's group is listed from the start. If the user removed it, it returns with its next message.
      if (!companyChat.length) {
        const silent = { peerUid: 0, last: '', lastUid: 0, lastName: '', lastAt: 0, unread: 0, changes: 0 }
        chats.push({ ckey: 'all', name: EVERYONE, ctype: 'group', members: members.length, ...silent })
      }
      const [chatsHash, membersHash] = [chats, members].map((each) => hashOf(JSON.stringify(each)))
      const stamp = `${chatsHash}.${membersHash}`
      if (stamp === query.since) return null
      // A large company's members weigh more than its chats, and change rarely: the device may have them already.
      const hasMembers = query.since?.endsWith(`.${membersHash}`)
      return { me: user, chats, members: hasMembers ? undefined : members, stamp }
    },
  },

  'GET /corp/msgs': {
    right: { module: 'chat' },
    async steps({ sql, change, session }, query) {
      const { company, user } = session
      const { ckey = '' } = query
      const [after, before] = [numberOf(query.after), numberOf(query.before)]
      // This is read first: what is written from now on, the next request asks for.
      const { changes, seen, readers, joined } = await chatNow(sql, session, ckey)
      // What a colleague wrote before leaving can still be read.
      if (seen === null) await checkChat(sql, session, ckey)
      const rows = await (after === undefined
        ? newestIn(sql, session, ckey, before)
        : changesIn(sql, session, ckey, after))
      const isAll = rows.length < PAGE
      // Reading the newest page counts for all before it, too.
      const read = isAll || after === undefined ? changes : rows.at(-1)!.change
      const upTo = Math.min(read, numberOf(query.seen) ?? read)
      if (before === undefined && upTo > (seen ?? 0)) {
        await change(async ({ sql }) => {
          await sql`update chat_people set seen = ${upTo}
            where company = ${company} and user_id = ${user} and ckey = ${ckey} and seen < ${upTo}`
          await readNoticesOf({ sql, session }, '催读', ckey)
        })
      }
      return {
        me: user,
        msgs: (await nameFormer({ sql, session }, rows)).map(messageOf),
        next: after === undefined ? changes : (rows.at(-1)?.change ?? after),
        more: !isAll,
        seen: seen ?? 0,
        readers,
        joined: joined.some(Boolean) ? joined : undefined,
      }
    },
  },

  // Looks through all chats of the caller, also those that the device has never opened.
  'GET /corp/search': {
    right: { module: 'chat' },
    async run({ sql, session }, query) {
      const { company, user } = session
      const wanted = (query.q ?? '').trim().toLowerCase()
      if (!wanted) return []
      const pattern = `%${wanted.replace(/[!%_]/g, '!$&')}%`
      const rows = await sql<MessageRow & { ckey: string }>`
        select c.*, m.name from chat_people p
        join chat_messages c on c.company = p.company and c.ckey = p.ckey and c.id > p.cleared
        left join members m on m.company = c.company and m.user_id = c.user_id
        where p.company = ${company} and p.user_id = ${user}
          and (lower(c.content) like ${pattern} escape '!' or lower(c.more) like ${pattern} escape '!')
        order by c.at desc limit ${MOST_FOUND * 3}`
      // `more` also holds what isn't text, such as a file's address.
      const found = rows
        .filter(({ content, more }) => textOf(content, more).toLowerCase().includes(wanted))
        .slice(0, MOST_FOUND)
      return (await nameFormer({ sql, session }, found)).map((row) => ({ ckey: row.ckey, ...messageOf(row) }))
    },
  },

  'POST /corp/msg': {
    right: { module: 'chat', edit: true },
    body: NewMessage,
    again: false,
    async run(change, body) {
      const { sql, session, requestKey } = change
      checkWords(body)
      await checkStored(change, [body.more?.file?.url])
      return postMessage(sql, session, body, requestKey)
    },
  },

  'POST /corp/recall': {
    right: { module: 'chat', edit: true },
    body: OneMessage,
    async run({ sql, session }, { ckey, id }) {
      const { company, user } = session
      const [message] = await sql<{ more: string | null }>`select more from chat_messages
        where company = ${company} and ckey = ${ckey} and id = ${id} and user_id = ${user}`
      if (!message) refuse('只能撤回自己发出的消息')
      const { file } = JSON.parse(message.more ?? '{}') as MessageMore
      if (file) await dropChatFile(sql, session, file.url)
      const [newest] = await sql<{ id: number }>`
        select max(id) as id from chat_messages where company = ${company} and ckey = ${ckey}`
      const change = await nextChange(
        sql,
        company,
        ckey,
        newest!.id === id ? { last: RECALLED, user, at: Date.now() } : undefined,
      )
      await sql`update chat_messages set content = '', more = null, change = ${change}
        where company = ${company} and ckey = ${ckey} and id = ${id}`
    },
  },

  'POST /corp/clear': {
    right: { module: 'chat' },
    body: OneChat,
    async run({ sql, session }, { ckey }) {
      const { company, user } = session
      const [chat] = await sql<{ changes: number }>`
        select changes from chats where company = ${company} and ckey = ${ckey}`
      const upTo = chat?.changes ?? 0
      // The company's own group is listed before anybody writes to it, and goes all the same.
      if (ckey === 'all') {
        await sql`insert into chat_people (company, user_id, ckey, seen, cleared)
          values (${company}, ${user}, ${ckey}, 0, 0) on conflict (company, user_id, ckey) do nothing`
      }
      await sql`update chat_people set cleared = ${upTo}, seen = ${upTo}
        where company = ${company} and user_id = ${user} and ckey = ${ckey}`
    },
  },
}

/** The chats of which the caller sees a message, the one that was last written to first. */
function chatsOf(sql: Sql, { company, user }: Writer) {
  return sql<ChatRow>`
    select c.ckey, c.changes, c.last, c.last_user, c.last_at,
      (select count(*) from (
        select n.id from chat_messages n where n.company = c.company and n.ckey = c.ckey and n.id > p.seen
          and n.user_id <> p.user_id and n.content <> '' limit ${MOST_UNREAD}) newer) as unread
    from chat_people p join chats c on c.company = p.company and c.ckey = p.ckey
    where p.company = ${company} and p.user_id = ${user}
      and exists (select id from chat_messages n
        where n.company = c.company and n.ckey = c.ckey and n.id > p.cleared)
    order by c.last_at desc`
}

/**
 * How far a chat has come, how far the caller has read (null for who has never been in it), and how far each of the
 * others has and where they came in. A whole company reads along, so its hundreds of rows come as two texts.
 */
async function chatNow(sql: Sql, { company, user }: Writer, ckey: string) {
  const [chat] = await sql<{
    changes: number
    seen: number | null
    readers: string | null
    joined: string | null
  }>`
    select coalesce(c.changes, 0) as changes, own.seen, others.seen as readers, others.joined
    from members m
    cross join (select string_agg(cast(p.seen as text), ',' order by p.user_id) as seen,
        string_agg(cast(p.joined as text), ',' order by p.user_id) as joined
      from chat_people p join members r on r.company = p.company and r.user_id = p.user_id and r.status = 1
      where p.company = ${company} and p.ckey = ${ckey} and p.user_id <> ${user}) others
    left join chats c on c.company = m.company and c.ckey = ${ckey}
    left join chat_people own on own.company = m.company and own.user_id = m.user_id and own.ckey = ${ckey}
    where m.company = ${company} and m.user_id = ${user}`
  const numbersIn = (text: string | null) => (text ? text.split(',').map(Number) : [])
  return { ...chat!, readers: numbersIn(chat!.readers), joined: numbersIn(chat!.joined) }
}

/** The newest messages before that one which the caller hasn't cleared away, oldest first. */
async function newestIn(sql: Sql, { company, user }: Writer, ckey: string, before = Number.MAX_SAFE_INTEGER) {
  const rows = await sql<MessageRow>`
    select c.*, m.name from chat_messages c left join members m on m.company = c.company and m.user_id = c.user_id
    where c.company = ${company} and c.ckey = ${ckey} and c.id < ${before} and c.id > coalesce((select cleared
      from chat_people where company = ${company} and user_id = ${user} and ckey = ${ckey}), 0)
    order by c.id desc limit ${PAGE}`
  return rows.toReversed()
}

/** The messages of a chat that came or changed after that change, without those that the reader has cleared. */
const changesIn = (sql: Sql, { company, user }: Writer, ckey: string, after: number) =>
  sql<MessageRow>`
    select c.*, m.name from chat_messages c left join members m on m.company = c.company and m.user_id = c.user_id
    where c.company = ${company} and c.ckey = ${ckey} and c.change > ${after} and c.id > coalesce((select cleared
      from chat_people where company = ${company} and user_id = ${user} and ckey = ${ckey}), 0)
    order by c.change limit ${PAGE}`

type Writer = Pick<Caller, 'company' | 'user'>

/** Adds a message to a chat of the writer's. `once` lets the writer's device recognise it. */
export async function postMessage(
  sql: Sql,
  writer: Writer,
  { ckey, content, more }: NewMessage,
  once = `m${newId()}`,
) {
  const { company, user } = writer
  await checkChat(sql, writer, ckey)
  const at = Date.now()
  const id = await nextChange(sql, company, ckey, { last: content.slice(0, 200), user, at })
  await sql`insert into chat_messages (company, ckey, id, change, user_id, at, content, more, once)
    values (${company}, ${ckey}, ${id}, ${id}, ${user}, ${at}, ${content}, ${more ? JSON.stringify(more) : null}, ${once})`
  // Who joined the company since has seen what was written before.
  await sql`insert into chat_people (company, user_id, ckey, seen, cleared, joined)
    select company, user_id, ${ckey}, ${id - 1}, 0, ${id - 1} from members
    where company = ${company} and status = 1 and (${ckey} = 'all' or user_id in (${user}, ${peerIn(ckey, user)}))
    on conflict (company, user_id, ckey) do nothing`
  return { id, at }
}

/** Writes to a colleague in the caller's name, as part of an action. One who has left is passed over. */
export async function sendDirect(
  { sql, session }: { sql: Sql; session: Caller },
  to: number,
  content: string,
) {
  if (to !== session.user && (await memberById({ sql, session }, to)))
    await postMessage(sql, session, { ckey: directKey(session.user, to), content })
}

export function checkWords({ content, more }: NewMessage) {
  // A file or a piece of code is shown in place of the text.
  const hits = more?.file || more?.code ? [] : hitsIn(content, sensitiveWords())
  if (hits.length) refuse(`内容含敏感词：${hits.join('、')}`)
}

/** `SENSITIVE_WORDS` lists them, with commas between. */
export function sensitiveWords() {
  const words = (process.env.SENSITIVE_WORDS ?? '').split(/[,，]/)
  return words.map((word) => word.trim()).filter(Boolean)
}

export const EVERYONE = '全员群'
export const GONE = '已离开的同事'

interface ChatRow {
  ckey: string
  changes: number
  last: string
  last_user: number
  last_at: number
  unread: number
}

interface MessageRow {
  id: number
  change: number
  user_id: number
  name: string | null
  at: number
  content: string
  more: string | null
  once: string
}

function messageOf(row: MessageRow): CorpMessage {
  const { id, user_id, name, at, content, more, once } = row
  const message = { id, from_uid: user_id, from_name: name ?? GONE, content, at, once }
  if (!content) return { ...message, recalled: true }
  return more ? { ...message, more: JSON.parse(more) } : message
}

/** What the search looks through: a file goes by its name. Code and recordings hold no text. */
function textOf(content: string, more: string | null) {
  const { file, code, voice }: MessageMore = JSON.parse(more ?? '{}')
  return code || voice ? '' : (file?.name ?? content)
}

/** Refuses a chat with somebody who isn't a colleague, and one between others. */
export async function checkChat(sql: Sql, { company, user }: Writer, ckey: string) {
  if (ckey === 'all') return
  const [peer] = await sql`select user_id from members
    where company = ${company} and user_id = ${peerIn(ckey, user)} and status = 1`
  if (!peer) refuse('对方不在本企业，或已经离开')
}

interface Last {
  last: string
  user: number
  at: number
}

/** The chat's next number; `last` is what the list of chats then shows. */
async function nextChange(sql: Sql, company: number, ckey: string, last?: Last) {
  const [row] = last
    ? await sql<{ changes: number }>`
        insert into chats (company, ckey, changes, last, last_user, last_at)
        values (${company}, ${ckey}, 1, ${last.last}, ${last.user}, ${last.at})
        on conflict (company, ckey) do update set
          changes = chats.changes + 1, last = excluded.last, last_user = excluded.last_user, last_at = excluded.last_at
        returning changes`
    : await sql<{ changes: number }>`
        update chats set changes = changes + 1 where company = ${company} and ckey = ${ckey} returning changes`
  return row!.changes
}

function numberOf(text: string | undefined) {
  return text === undefined ? undefined : Number(text) || 0
}
