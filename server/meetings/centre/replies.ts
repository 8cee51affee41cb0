/** Attendees' replies, and the invitations that they make for the host to decide. */
import { Invitation, NewReply, type Replies, type RepliesApi } from '../../../api/meetings/attendance'
import { Decision } from '../../../api/meetings/fields'
import { minuteText } from '../../../api/meetings/rules'
import { SESSION } from '../../../api/meetings/states'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting } from '../../base/lists'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify, readNoticesOf } from '../../messaging/notices'
import { withNames, peopleOf } from './people'
import {
  addAttendee,
  attendeesOf,
  idsOfAttendees,
  detailsOf,
  mustFindSession,
  mustHost,
  type SessionRow,
  tellAttendees,
} from './session-records'

export const replies: Endpoints<RepliesApi> = {
  'GET /meet/session/replies': {
    right: 'member',
    async run(reading, { session_id }) {
      const { sql, session } = reading
      const row = await mustFindSession(reading, Number(session_id ?? 0))
      const attendees = await attendeesOf(sql, row)
      const me = attendees.find(({ id }) => id === session.user)
      const is_host = row.host_id === session.user
      const list = is_host
        ? attendees.map(({ name, reply, delegate_name }) => ({ name, status: reply, delegate_name }))
        : []
      const stats = { ok: 0, delegate: 0, none: 0 }
      for (const { status } of list) stats[status]++
      const invites = is_host
        ? await sql<
            Replies['invites'][number]
          >`select i.id, f.name as from_name, t.name as to_name from meet_invites i
            join members f on f.company = i.company and f.user_id = i.from_id
            join members t on t.company = i.company and t.user_id = i.to_id and t.status = 1
            where i.company = ${row.company} and i.session_id = ${row.id} order by i.id`
        : []
      return {
        is_host,
        stats,
        list,
        invites,
        me_in: me !== undefined,
        my_status: me?.reply ?? 'none',
        my_delegate: me?.delegate_name ?? '',
      }
    },
  },

  'POST /meet/session/reply': {
    right: 'member',
    body: NewReply,
    async run(change, body) {
      const { sql, session } = change
      const { row } = await mustAttend(change, body.session_id)
      const delegate = body.status === 'ok' ? '' : body.delegate_name.trim() || refuse('请输入代会人姓名')
      await sql`update meet_attendees set reply = ${body.status}, delegate_name = ${delegate}
        where company = ${row.company} and session_id = ${row.id} and user_id = ${session.user}`
      await readNoticesOf(change, '会议', row.id)
    },
  },

  'POST /meet/session/invite': {
    right: 'member',
    body: Invitation,
    async run(change, body) {
      const { sql, session } = change
      const { row, attendees } = await mustAttend(change, body.session_id)
      const invited = []
      for (const { id, name } of withNames(await peopleOf(change), body.user_ids)) {
        if (id === row.host_id || attendees.includes(id)) continue
        const [isNew] = await sql`insert into meet_invites (company, id, session_id, from_id, to_id)
          values (${row.company}, ${newId()}, ${row.id}, ${session.user}, ${id})
          on conflict (company, session_id, to_id) do nothing returning id`
        if (isNew) invited.push(name)
      }
      if (!invited.length) refuse('所选的人已在会议中，或已有邀请等待发起人确认')
      const news = `${session.name} 邀请 ${invited.join('、')} 参加「${detailsOf(row).title}」`
      await notify(change, row.host_id, '🙋 参会邀请待确认', news, '会议', row.id)
    },
  },

  'POST /meet/session/invite/handle': {
    right: 'member',
    body: Decision,
    async run(change, body) {
      const { sql, session } = change
      const [invite] = await sql<{ session_id: number; to_id: number }>`
        delete from meet_invites where company = ${session.company} and id = ${body.id} returning session_id, to_id`
      if (!invite) refuse('该邀请已处理')
      const row = await mustHost(change, invite.session_id)
      if (body.action === 'ok') {
        await addAttendee(change, row, invite.to_id)
        await tellAttendees(change, row, '📅 邀请你参加会议', [invite.to_id])
      }
      // All invitations to a meeting are told under its key, so the notices are done with once the last is handled.
      const [other] = await sql`
        select 1 as one from meet_invites where company = ${row.company} and session_id = ${row.id} limit 1`
      if (!other) await readNoticesOf(change, '会议', row.id)
    },
  },
}

export const waitingGuests: Waiting<'guest'> = {
  type: 'guest',
  icon: '🙋',
  name: '参会邀请',
  title: '参会人想邀请同事参加你发起的会议，等你确认',
  sub: '有参会邀请待确认',
  right: 'member',
  async find({ sql, session: { company, user } }, most) {
    const rows = await sql<Pick<SessionRow, 'id' | 'data'> & { guest: string; by: string }>`
      select s.id, s.data, t.name as guest, f.name as "by" from meet_sessions s
      join meet_invites i on i.company = s.company and i.session_id = s.id
      join members f on f.company = i.company and f.user_id = i.from_id
      join members t on t.company = i.company and t.user_id = i.to_id and t.status = 1
      where s.company = ${company} and s.host_id = ${user} and s.status = ${SESSION.open} and s.over_at >= ${minuteText()} order by i.id`
    return firstOf(rows, most, (row) => {
      return { meeting: row.id, title: detailsOf(row).title, name: row.guest, by: row.by }
    })
  },
}

async function mustAttend(reading: Acting, id: number) {
  const row = await mustFindSession(reading, id)
  const attendees = await idsOfAttendees(reading, row)
  return attendees.includes(reading.session.user) ? { row, attendees } : refuse('你不是该会议的参会人')
}
