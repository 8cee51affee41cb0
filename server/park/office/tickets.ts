/** Work orders for office devices. Everyone may report a fault and follow their own reports. */
import { NewTicket, type Ticket, TicketMove, type TicketsApi } from '../../../api/park/office'
import { TICKET_STATES, type TicketStatus } from '../../../api/park/office/catalogue'
import { timeText } from '../../../api/times'
import { type Caller, mayUse } from '../../base/caller'
import { type Sql, newId, states } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { counted, type Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { RUNS_OFFICE } from '../rights'
import { deviceSeenBy } from './devices'

export const ticketsTables = [
  `create table office_tickets (
    company bigint not null, id bigint not null, title text not null, content text not null, level text not null,
    status text not null default '待处理', device_name text not null, room text not null,
    reporter_id bigint not null, reporter_name text not null, created_at text not null,
    handle_note text not null default '', handler_id bigint not null default 0, handler text not null default '',
    primary key (company, id))`,
  'alter table office_tickets drop column handler_id',
]

const OPEN = states(TICKET_STATES, 'open')

const seesAll = (caller: Caller) => mayUse(caller, { module: 'office' })

export const tickets: Endpoints<TicketsApi> = {
  // Every open order, and of the finished ones those among the newest 200.
  'GET /home/tickets': {
    right: 'member',
    run: ({ sql, session, query: { status = 'all' } }) => sql<Ticket>`
      select id, title, content, level, status, device_name, room, reporter_id, reporter_name, created_at,
        handle_note, handler
      from (select *, row_number() over (order by id desc) as place from office_tickets
        where company = ${session.company} and (reporter_id = ${session.user} or ${seesAll(session)} = 1)
          and ${status} in ('all', status)) seen
      where place <= 200 or status in ${OPEN} order by id desc`,
  },

  'GET /home/ticket/stats': { right: 'member', run: ({ sql, session }) => countTickets(sql, session) },

  'POST /home/ticket/create': {
    right: 'member',
    body: NewTicket,
    again: true,
    async run({ sql, session }, body) {
      const title = body.title.trim() || refuse('请填写故障描述')
      const { name, room } = body.device_id
        ? await deviceSeenBy(sql, session, body.device_id)
        : { name: '', room: '' }
      const id = newId()
      await sql`insert into office_tickets (company, id, title, content, level, device_name, room, reporter_id, reporter_name, created_at)
        values (${session.company}, ${id}, ${title}, ${body.content.trim()}, ${body.level}, ${name}, ${room},
          ${session.user}, ${session.name}, ${timeText()})`
    },
  },

  'POST /home/ticket/handle': {
    right: 'member',
    body: TicketMove,
    async run(change, { id, status, note }) {
      const { sql, session } = change
      const [ticket] = await sql<Ticket & { reporter_id: number }>`
        select title, status, reporter_id from office_tickets where company = ${session.company} and id = ${id}`
      if (!ticket) refuse('工单不存在')
      const withdraws = ticket.reporter_id === session.user && status === '已关闭'
      if (!withdraws && !mayUse(session, RUNS_OFFICE)) refuse('没有处理工单的权限，请联系管理员')
      if (!TICKET_STATES[ticket.status].next.some((next) => next === status))
        refuse(`该工单状态为「${ticket.status}」，不能改为「${status}」`)
      await sql`update office_tickets set status = ${status}, handle_note = ${note.trim()},
        handler = ${session.name} where company = ${session.company} and id = ${id}`
      await settleNoticesOf(change, '办公报修', id)
      if (ticket.reporter_id === session.user) return
      const message = `${ticket.title}\n${session.name}${note.trim() && `：${note.trim()}`}`
      await notify(change, ticket.reporter_id, `🔧 你的报修${status}`, message, '办公报修', id)
    },
  },
}

export const openTickets: Waiting<'ticket'> = {
  type: 'ticket',
  icon: '🔧',
  name: '办公报修',
  title: '同事报修、还没有解决的办公设备',
  sub: '有办公设备报修待处理',
  right: RUNS_OFFICE,
  async find({ sql, session: { company } }, most) {
    const rows = await sql<Ticket & { count: number }>`
      select id, title, level, device_name, reporter_name, count(*) over () as count from office_tickets
      where company = ${company} and status in ${OPEN} order by id limit ${most}`
    return counted(rows, ({ id, title, level, device_name: dev, reporter_name: by }) => {
      return { id, title, level, dev, by }
    })
  },
}

export async function countTickets(sql: Sql, caller: Caller) {
  const counts = { 待处理: 0, 处理中: 0, 已解决: 0, 已关闭: 0 }
  const rows = await sql<{ status: TicketStatus; count: number }>`
    select status, count(*) as count from office_tickets
    where company = ${caller.company} and (reporter_id = ${caller.user} or ${seesAll(caller)} = 1) group by status`
  for (const { status, count } of rows) counts[status] = count
  return counts
}
