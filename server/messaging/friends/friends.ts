/**
 * Friends across companies. A friendship is between two users, whichever company they work in at the moment. Each
 * knows the other only by the card of the company in which the code was shown or scanned.
 */
import { randomInt } from 'node:crypto'
import {
  type Friend,
  type FriendCard,
  FriendMessage,
  FriendRequest,
  type FriendsApi,
  type Relation,
} from '../../../api/messaging/friends'
import { ById } from '../../../api/schemas'
import { firstLetters } from '../../../api/texts'
import { countAttempt } from '../../base/attempts'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting, InCompany } from '../../base/lists'
import { notify, readNoticesOf, settleNoticesOf } from '../notices'

export const friendsTables = [
  // A friendship has a row for each of the two. `sent` counts its messages, and gives each its number.
  `create table friend_codes (
    company bigint not null, user_id bigint not null, code text not null unique, primary key (company, user_id));
  create table friend_requests (
    id bigint primary key, asker bigint not null, asker_company bigint not null, asked bigint not null,
    asked_company bigint not null, unique (asked, asker));
  create table friends (
    user_id bigint not null, friend bigint not null, friend_company bigint not null, pair text not null,
    sent bigint not null, seen bigint not null, last_at bigint not null, primary key (user_id, friend));
  create table friend_messages (
    pair text not null, place bigint not null, user_id bigint not null, content text not null, at bigint not null,
    primary key (pair, place))`,
]

export const friends: Endpoints<FriendsApi> = {
  'GET /friend/list': {
    right: 'member',
    async run({ sql, session: { user } }) {
      const requests = await sql<{ reqId: number; name: string; company: string }>`
        select r.id as "reqId", m.name, c.name as company from friend_requests r
        join members m on m.company = r.asker_company and m.user_id = r.asker join companies c on c.id = m.company
        where r.asked = ${user} order by r.id desc`
      const friends = await sql<Omit<Friend, 'realname'> & { verified: number | null }>`
        select f.friend as fid, coalesce(m.name, '已离开的好友') as name, coalesce(c.name, '') as company,
          (select substr(content, 1, 100) from friend_messages where pair = f.pair and place = f.sent) as "lastMsg",
          (select count(*) from friend_messages where pair = f.pair and place > f.seen and user_id = f.friend) as unread,
          (select 1 from real_names where user_id = f.friend and status = 2) as verified
        from friends f left join members m on m.company = f.friend_company and m.user_id = f.friend
        left join companies c on c.id = f.friend_company
        where f.user_id = ${user} order by f.last_at desc`
      return { requests, friends: friends.map(withRealName) }
    },
  },

  'GET /friend/qr': {
    right: 'member',
    async steps({ sql, change, session: { company, user } }) {
      const stored = () =>
        sql<{ code: string }>`select code from friend_codes where company = ${company} and user_id = ${user}`
      if (!(await stored()).length) {
        await change(
          ({
            sql,
          }) => sql`insert into friend_codes (company, user_id, code) values (${company}, ${user}, ${newCode()})
            on conflict (company, user_id) do nothing`,
        )
      }
      const { code } = (await stored())[0]!
      return { ...(await cardOf(sql, code)).card, code }
    },
  },

  'GET /friend/lookup': {
    right: 'member',
    async steps({ sql, change, session }, query) {
      await countAttempt(change, `friend codes of ${session.user}`, { most: 60, minutes: 10 })
      const { card } = await cardOf(sql, query.code ?? '')
      return { ...card, relation: await relationOf(sql, session.user, card.id) }
    },
  },

  'POST /friend/add': {
    right: 'member',
    body: FriendRequest,
    async run(change, body) {
      const { sql, session } = change
      const { company, user, name } = session
      const { card, companyId } = await cardOf(sql, body.code)
      if (card.id !== body.uid) refuse('用户不存在')
      if (card.id === user) refuse('不能添加自己为好友')
      const relation = await relationOf(sql, user, card.id)
      if (relation === 'friend') refuse('你们已是好友')
      if (relation === 'sent') refuse('已发送申请，等待对方同意')
      if (relation === 'incoming') await befriend(change, card.id)
      else {
        const id = newId()
        await sql`insert into friend_requests (id, asker, asker_company, asked, asked_company)
          values (${id}, ${user}, ${company}, ${card.id}, ${companyId})`
        const [sender] = await sql<{
          company: string
        }>`select name as company from companies where id = ${company}`
        await notify(
          inCompany(sql, companyId),
          card.id,
          `👋 ${name} 想加你为好友`,
          sender!.company,
          '好友',
          id,
        )
      }
      return { mutual: relation === 'incoming' }
    },
  },

  'POST /friend/accept': {
    right: 'member',
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const [request] = await sql<{ asker: number }>`
        select asker from friend_requests where id = ${body.id} and asked = ${session.user}`
      await befriend(change, request?.asker ?? refuse('该申请不存在或已处理'))
    },
  },

  'POST /friend/reject': {
    right: 'member',
    body: ById,
    async run({ sql, session }, body) {
      const [request] = await sql<{ asked_company: number }>`
        delete from friend_requests where id = ${body.id} and asked = ${session.user} returning asked_company`
      if (request) await settleNoticesOf(inCompany(sql, request.asked_company), '好友', body.id)
    },
  },

  'GET /friend/msgs': {
    right: 'member',
    async steps({ sql, change, session }, query) {
      const { user } = session
      const friend = Number(query.fid) || 0
      const { pair, sent, seen } = await friendshipOf(sql, user, friend)
      const msgs = await sql<{ id: number; from_uid: number; content: string }>`
        select place as id, user_id as from_uid, content from friend_messages
        where pair = ${pair} and place > ${sent - limitOf(query.most, 5000, 50)} order by place`
      if (sent > seen) {
        await change(async ({ sql }) => {
          await sql`update friends set seen = ${sent} where user_id = ${user} and friend = ${friend} and seen < ${sent}`
          await readNoticesOf({ sql, session }, '好友', friend)
        })
      }
      return { me: user, msgs }
    },
  },

  'POST /friend/msg': {
    right: 'member',
    body: FriendMessage,
    async run({ sql, session: { user, name } }, { fid, content }) {
      const { pair, sent, friend_company } = await friendshipOf(sql, user, fid)
      const now = Date.now()
      await sql`update friends set sent = ${sent + 1}, last_at = ${now}
        where (user_id = ${user} and friend = ${fid}) or (user_id = ${fid} and friend = ${user})`
      await sql`insert into friend_messages (pair, place, user_id, content, at)
        values (${pair}, ${sent + 1}, ${user}, ${content.trim() || refuse('请输入消息')}, ${now})`
      // Nothing else tells of it, and one notice is enough until the friend has read.
      const [hasReadAll] =
        await sql`select 1 as one from friends where user_id = ${fid} and friend = ${user} and seen >= ${sent}`
      if (!hasReadAll) return
      const excerpt = firstLetters(content, 60)
      await notify(inCompany(sql, friend_company), fid, `💬 好友 ${name} 发来消息`, excerpt, '好友', user)
    },
  },
}

/** Twenty random digits can't be counted through. */
const newCode = () => `LYUID-${Array.from({ length: 20 }, () => randomInt(10)).join('')}`

async function cardOf(sql: Sql, code: string) {
  if (!code.startsWith('LYUID-')) refuse('用户不存在')
  const [row] = await sql<FriendCard & { companyId: number; verified: number | null }>`
    select m.user_id as id, m.name, m.dept, m.pos, c.name as company, c.id as "companyId",
      (select 1 from real_names where user_id = f.user_id and status = 2) as verified from friend_codes f
    join members m on m.company = f.company and m.user_id = f.user_id and m.status = 1
    join companies c on c.id = f.company where f.code = ${code}`
  const { companyId, ...card } = row ?? refuse('用户不存在')
  return { card: withRealName(card), companyId }
}

function withRealName<Person extends { verified: number | null }>({ verified, ...person }: Person) {
  return verified ? { ...person, realname: true } : person
}

async function relationOf(sql: Sql, user: number, other: number): Promise<Relation> {
  const [friendship] = await sql`select pair from friends where user_id = ${user} and friend = ${other}`
  if (friendship) return 'friend'
  const [request] = await sql<{ asker: number }>`select asker from friend_requests
    where (asked = ${user} and asker = ${other}) or (asked = ${other} and asker = ${user})`
  if (!request) return 'other'
  return request.asker === user ? 'sent' : 'incoming'
}

/** A friend reads their notices in their own company. */
const inCompany = (sql: Sql, company: number): InCompany => ({ sql, session: { company } })

/** Turns the asker's request to the caller into a friendship. */
async function befriend({ sql, session: { user: asked, name } }: Acting, asker: number) {
  const [request] = await sql<{ id: number; asker_company: number; asked_company: number }>`
    delete from friend_requests where asked = ${asked} and asker = ${asker} returning id, asker_company, asked_company`
  const [pair, now] = [`${asker}-${asked}`, Date.now()]
  await sql`insert into friends (user_id, friend, friend_company, pair, sent, seen, last_at) values
    (${asked}, ${asker}, ${request!.asker_company}, ${pair}, 0, 0, ${now}),
    (${asker}, ${asked}, ${request!.asked_company}, ${pair}, 0, 0, ${now})`
  await settleNoticesOf(inCompany(sql, request!.asked_company), '好友', request!.id)
  await notify(
    inCompany(sql, request!.asker_company),
    asker,
    `🤝 ${name} 同意了你的好友申请`,
    '现在可以聊天了',
    '好友',
    asked,
  )
}

async function friendshipOf(sql: Sql, user: number, friend: number) {
  const [row] = await sql<{ pair: string; sent: number; seen: number; friend_company: number }>`
    select pair, sent, seen, friend_company from friends where user_id = ${user} and friend = ${friend}`
  return row ?? refuse('你们还不是好友')
}
