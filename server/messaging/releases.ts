/** A message with a listed word goes out only when an administrator lets it pass. */
import { RUNS_COMPANY } from '../../api/rights'
import { NewRelease, type Release, ReleaseDecision, type ReleasesApi } from '../../api/messaging/releases'
import { peerIn } from '../../api/messaging/chat-keys'
import { hitsIn } from '../../api/messaging/screening'
import { RELEASE_STATES } from '../../api/messaging/states'
import { firstLetters } from '../../api/texts'
import { timeText } from '../../api/times'
import { notDecidedBy } from '../base/caller'
import { type Endpoints, refuse, audit } from '../base/endpoints'
import { newId, states } from '../base/database'
import { counted, type Waiting } from '../base/subsystem'
import { activeMembers, memberById } from '../org/people'
import { checkChat, EVERYONE, GONE, postMessage, sensitiveWords } from './chats'
import { notify, notifyThoseWho, settleNoticesOf } from './notices'

const WAITING = states(RELEASE_STATES, 'waiting')
interface Row extends Pick<Release, 'id' | 'content' | 'st'> {
  user_id: number
  ckey: string
  at: number
  decided_by: string
}

export const waitingReleases: Waiting<'release'> = {
  type: 'release',
  icon: '🛡',
  name: '消息放行',
  title: '含敏感词的消息，放行后才会发出',
  sub: '有消息待放行',
  right: RUNS_COMPANY,
  async find({ sql, session }, most) {
    const rows = await sql<{ id: number; by: string | null; at: number; count: number }>`
      select r.id, m.name as "by", r.at, count(*) over () as count
      from release_requests r left join members m on m.company = r.company and m.user_id = r.user_id
      where r.company = ${session.company} and r.st in ${WAITING} and r.user_id <> ${notDecidedBy(session)}
      order by r.id limit ${most}`
    return counted(rows, ({ id, by, at }) => ({ id, by: by ?? GONE, time: timeText(at).slice(0, 16) }))
  },
}

export const releases: Endpoints<ReleasesApi> = {
  'GET /sens/words': {
    right: 'member',
    run: async () => ({ words: sensitiveWords().map((word) => ({ word })) }),
  },

  'POST /msg/force/request': {
    right: { module: 'chat', edit: true },
    body: NewRelease,
    again: true,
    async run(change, { content, ckey }) {
      const { sql, session } = change
      await checkChat(sql, session, ckey)
      const id = newId()
      await sql`insert into release_requests (company, id, user_id, content, at, ckey)
        values (${session.company}, ${id}, ${session.user}, ${content}, ${Date.now()}, ${ckey})`
      const text = `${session.name} 申请发送含敏感词的消息（编号 ${id}），请到「管理后台 → 消息放行」处理`
      await notifyThoseWho(change, RUNS_COMPANY, '🛡 消息放行申请', text, '放行', id)
      return { auditId: id }
    },
  },

  'GET /msg/force/list': {
    right: RUNS_COMPANY,
    async run(reading) {
      const names = new Map((await activeMembers(reading)).map(({ id, name }) => [id, name]))
      const rows =
        await reading.sql<Row>`select * from release_requests where company = ${reading.session.company}
        order by st not in ${WAITING}, id desc limit 200`
      return rows.map(({ id, user_id, ckey, content, at, st, decided_by }) => ({
        id,
        by: names.get(user_id) ?? GONE,
        byId: user_id,
        to: ckey === 'all' ? EVERYONE : (names.get(peerIn(ckey, user_id)) ?? GONE),
        content,
        hits: hitsIn(content, sensitiveWords()),
        at: timeText(at),
        st,
        decidedBy: decided_by,
      }))
    },
  },

  'POST /msg/force/decide': {
    right: RUNS_COMPANY,
    body: ReleaseDecision,
    async passes({ sql, session }, { id, pass }) {
      const [request] = await sql<Row>`
        select user_id from release_requests where company = ${session.company} and id = ${id}`
      return pass ? request?.user_id : undefined
    },
    async run(change, { id, pass }) {
      const {
        sql,
        session: { company, name },
      } = change
      const st = pass ? '已放行' : '已驳回'
      const [request] = await sql<Row>`update release_requests set st = ${st}, decided_by = ${name}
        where company = ${company} and id = ${id} and st in ${WAITING} returning user_id, ckey, content`
      if (!request) refuse('这条申请已被处理')
      await settleNoticesOf(change, '放行', id)
      const { user_id: user, ckey, content } = request
      if (pass) {
        if (!(await memberById(change, user))) refuse('申请人已离开企业，只能驳回')
        await postMessage(sql, { company, user }, { ckey, content })
      }
      await audit(change, pass ? '放行消息' : '驳回消息放行', `编号 ${id}`)
      await notify(
        change,
        user,
        pass ? '✅ 消息已放行并发送' : '❌ 消息放行申请被驳回',
        firstLetters(content, 100),
        '消息',
        ckey,
      )
    },
  },
}
