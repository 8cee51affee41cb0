/** What hangs off a chat: its members and files, forwarding, and reminding those who haven't read. */
import {
  type ChatToolsApi,
  Forward,
  type GroupMember,
  Reach,
  type Reader,
  Remind,
} from '../../api/messaging/chat-tools'
import type { MessageMore, OneMessage } from '../../api/messaging/chats'
import { isPhone } from '../../api/phones'
import { countAttempt } from '../base/attempts'
import { type Endpoints, refuse, audit } from '../base/endpoints'
import type { Acting } from '../base/lists'
import { employeeOf } from '../org/employees'
import { hasSmsGateway, sendSms } from '../outside/sms'
import { hasVoiceGateway, placeCall } from '../outside/voice'
import { copyChatFile } from '../base/files'
import { checkWords, EVERYONE, postMessage } from './chats'
import { notify } from './notices'

const MOST_REMINDED = 6
const TITLES = { quick: '⏰ 群消息催读', app: '⏰ 群消息催读', sms: '📲 短信提醒', tel: '📞 电话提醒' }

export const chatTools: Endpoints<ChatToolsApi> = {
  'GET /corp/members': {
    right: { module: 'chat' },
    run: ({ json, session }) => json<GroupMember>`
      select user_id as id, name, dept, pos, case when owner = 1 then 'owner' when role = 'admin' then 'admin' else 'member' end as role
      from members where company = ${session.company} and status = 1 and works = 1 order by owner desc, user_id`,
  },

  'GET /corp/files': {
    right: { module: 'chat' },
    async run({ sql, session }, query) {
      const rows = await sql<{ id: number; at: number; more: string }>`
        select m.id, m.at, m.more from chat_people p
        join chat_messages m on m.company = p.company and m.ckey = p.ckey and m.id > p.cleared
        where p.company = ${session.company} and p.user_id = ${session.user} and p.ckey = ${query.ckey ?? ''}
          and m.more like '%"file":%' order by m.id`
      return rows
        .map((row) => ({ ...row, more: JSON.parse(row.more) as MessageMore }))
        .filter(({ more }) => more.file && !more.voice)
    },
  },

  'POST /corp/forward': {
    right: { module: 'chat', edit: true },
    body: Forward,
    async run(change, body) {
      const { sql, session } = change
      const [message] = await sql<{ content: string; more: string | null }>`
        select m.content, m.more from chat_people p
        join chat_messages m on m.company = p.company and m.ckey = p.ckey and m.id > p.cleared
        where p.company = ${session.company} and p.user_id = ${session.user} and p.ckey = ${body.ckey}
          and m.id = ${body.id} and m.content <> ''`
      if (!message) refuse('这条消息不存在或已被撤回')
      const more = message.more ? (JSON.parse(message.more) as MessageMore) : undefined
      // Those who were mentioned aren't called on a second time.
      delete more?.at
      if (more?.file) more.file.url = await copyChatFile(change, more.file.url)
      const forwarded = { ckey: body.to, content: message.content, more }
      // A release was given for one chat only.
      checkWords(forwarded)
      await postMessage(sql, session, forwarded)
    },
  },

  'GET /corp/readers': {
    right: { module: 'chat' },
    run: (reading) =>
      readersOf(reading, { ckey: reading.query.ckey ?? '', id: Number(reading.query.id) || 0 }),
  },

  'POST /corp/remind': {
    right: { module: 'chat', edit: true },
    body: Remind,
    async run(change, body) {
      const { session } = change
      const { unread } = await readersOf(change, body)
      if (!unread.length) refuse('所有人已读，无需提醒')
      const start = body.skip % unread.length
      const people = [...unread.slice(start), ...unread.slice(0, start)].slice(0, MOST_REMINDED)
      const ids = people.map(({ id }) => id)
      const isGroup = body.ckey === 'all'
      const isToOne = body.way === 'quick' && !isGroup
      const [title, text] = isToOne
        ? ['📨 您有一条未读消息', `${session.name} 刚刚发送，请查看`]
        : [TITLES[body.way], `${nameForReader(change, body)} 有未读消息，请及时查看`]
      await notify(change, ids, title, text, '催读', body.ckey)
      const whom = isGroup ? EVERYONE : people[0]!.name
      const what = `${isGroup ? '群消息' : '单聊'}${body.way === 'app' ? '应用内' : ''}催读`
      if (body.way === 'quick' || body.way === 'app')
        await audit(change, what, isToOne ? whom : `${whom} 提醒${people.length}人`)
      return { people, unread: unread.length }
    },
  },

  'POST /corp/remind/phone': {
    right: { module: 'chat', edit: true },
    body: Reach,
    async steps(request, body) {
      const { change, session } = request
      const { unread } = await readersOf(request, body)
      const { id, name } = unread.find((each) => each.id === body.uid) ?? refuse('对方已读，无需提醒')
      if (body.way === 'tel' && !hasVoiceGateway()) return 'notConfigured'
      const phone = await phoneOf(request, id)
      if (!phone) return 'noPhone'
      if (body.way === 'sms' && !hasSmsGateway()) refuse('未配置短信网关，短信没有发出')
      await countAttempt(change, `phone reminders by ${session.user}`, { most: 60, minutes: 60 })
      await countAttempt(change, `phone reminders to ${id}`, { most: 5, minutes: 60 })
      const group = nameForReader(request, body)
      const text = `${name}您好，${group} 有未读消息，请及时查看。`
      await (body.way === 'sms' ? sendSms(phone, text, { name }) : placeCall(phone, text, { group, name }))
      return 'reached'
    },
  },
}

async function readersOf({ sql, session: { company, user, name } }: Acting, { ckey, id }: OneMessage) {
  const [message] = await sql`select id from chat_messages
    where company = ${company} and ckey = ${ckey} and id = ${id} and user_id = ${user} and content <> ''`
  if (!message) refuse('只能查看和提醒自己发出的消息')
  const others = await sql<Reader & { seen: number }>`
    select m.user_id as id, m.name, p.seen from chat_people p
    join members m on m.company = p.company and m.user_id = p.user_id and m.status = 1
    where p.company = ${company} and p.ckey = ${ckey} and p.user_id <> ${user} and p.joined < ${id} order by m.user_id`
  const read: Reader[] = ckey === 'all' ? [{ id: user, name }] : []
  const unread: Reader[] = []
  for (const { seen, ...reader } of others) (seen >= id ? read : unread).push(reader)
  return { read, unread }
}

/** The other person knows a chat of two by the sender's name. */
const nameForReader = ({ session }: Acting, { ckey }: OneMessage) =>
  ckey === 'all' ? EVERYONE : session.name

/** The number in the employee's record, or else the one with which they sign in. */
async function phoneOf(reading: Acting, user: number) {
  const record = await employeeOf(reading, user)
  const [account] = await reading.sql<{ phone: string | null }>`select phone from users where id = ${user}`
  return [record?.ph, account?.phone].find((phone) => isPhone(phone ?? ''))
}
