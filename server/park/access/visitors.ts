/** The gate's register of visitors, and the host's decision without which nobody is let in. */
import { isEdit } from '../../../api/edits'
import { DECISIONS, WHEREABOUTS, type Whereabouts } from '../../../api/park/access/labels'
import {
  Decision,
  PassCode,
  type Visit,
  type Visitor,
  VisitorFields,
  type VisitorsApi,
} from '../../../api/park/access/visitors'
import { ById, Saving } from '../../../api/schemas'
import { dayText, timeText } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import { mayUse } from '../../base/caller'
import { type Sql, states } from '../../base/database'
import { counted, type Waiting } from '../../base/subsystem'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { dependOnPeople, type Leaver } from '../../org/duties'
import { activeMembers, checkedName, memberById } from '../../org/people'
import { RUNS_PARK, SEES_PARK } from '../rights'
import {
  addVisit,
  firstDayToCome,
  type Hosted,
  hostOf,
  isPast,
  type StoredVisit,
  tellGate,
  tellHost,
  visitOf,
  visitText,
  withHostToday,
} from './visits'
import { narrow } from '../../../api/narrow'

export const visitors: Endpoints<VisitorsApi> = {
  /** The newest 300, and everyone who is still on the premises. Identity numbers are for those who edit the records. */
  'GET /park/access/visitors': {
    right: SEES_PARK,
    async run({ sql, session }) {
      const visits = await sql<Hosted & Visitor>`
        select v.id, v.name, v.phone, v.org, v.reason, v.host, v.host_id, v.plate_no, v.status, v.approve_status,
          v.in_time, v.out_time, v.qr, v.demo, m.name as host_today,
          case when ${mayUse(session, RUNS_PARK)} = 1 then v.idcard else '' end as idcard
        from visitors v left join members m on m.company = v.company and m.user_id = v.host_id
        where v.company = ${session.company} and v.id in (
          select id from visitors where company = ${session.company} and status in ${states(WHEREABOUTS, 'inside')} union all
          select id from (select id from visitors where company = ${session.company} order by id desc limit 300) newest)
        order by v.id desc`
      return visits.map(withHostToday)
    },
  },

  'POST /park/access/visitor/save': {
    right: RUNS_PARK,
    body: Saving(ById.properties, VisitorFields),
    async run({ sql, session: { company, user } }, body) {
      if (!isEdit(body)) {
        const host = await hostOf(sql, company, body)
        const name = checkedName(body.name, '访客姓名')
        const { phone, org, reason, plate_no, idcard } = body
        const about = { name, phone, org, reason, plate_no, idcard }
        const visit = await addVisit(sql, company, { ...about, ...host, registered_by: user })
        await tellHost(sql, visit)
        return { id: visit.id, qr: visit.qr }
      }
      const old = await visitOf(sql, company, body.id)
      const names = new Map(
        (await activeMembers({ sql, session: { company } })).map((each) => [each.id, each.name]),
      )
      const next = edited(VisitorFields, declared(VisitorFields, old), body, {
        host_id: (id) => names.get(id),
      })
      const { phone, org, reason, plate_no, idcard } = next
      // An old visit stays editable after its host has left the company.
      const isSameHost = next.host_id === old.host_id && next.host === old.host
      const chosen = next.host_id === old.host_id ? { host: next.host } : { host_id: next.host_id }
      const { host, host_id } = isSameHost ? old : await hostOf(sql, company, chosen)
      const [visit] = await sql<StoredVisit>`
        update visitors set name = ${checkedName(next.name, '访客姓名')}, phone = ${phone}, org = ${org},
          reason = ${reason}, host = ${host}, host_id = ${host_id}, plate_no = ${plate_no}, idcard = ${idcard}
        where company = ${company} and id = ${old.id} returning *`
      // What one host has decided binds no other. Once the visitor has come, there is nothing left to decide.
      if (host_id !== old.host_id && !WHEREABOUTS[old.status].barred) {
        await sql`update visitors set approve_status = 0, approve_by = '', approve_at = '', approve_note = ''
          where company = ${company} and id = ${old.id}`
        if (!old.demo) await tellHost(sql, visit!)
      }
      return { id: old.id }
    },
  },

  'POST /park/access/visitor/in': {
    right: RUNS_PARK,
    body: ById,
    run: async ({ sql, session, body }) => letIn(sql, await visitOf(sql, session.company, body.id)),
  },

  'POST /park/access/visitor/verify': {
    right: RUNS_PARK,
    body: PassCode,
    async steps({ change, session: { company, user } }, body) {
      await countAttempt(change, `pass code by ${user}`, { most: 120, minutes: 10 })
      const code = narrow(body.qr).trim().toUpperCase()
      return change(async ({ sql }) => {
        const [found] = await sql<{ id: number }>`
          select id from visitors where company = ${company} and qr = ${code}`
        const visit = await visitOf(sql, company, found?.id ?? refuse('通行码无效'))
        await letIn(sql, visit)
        const { name, org, host } = visit
        return { msg: '核验通过，已登记入厂', visitor: { name, org, host } }
      })
    },
  },

  'POST /park/access/visitor/out': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session: { company } }, { id }) {
      const { inside, over } = WHEREABOUTS[(await visitOf(sql, company, id)).status]
      if (!inside) refuse(over ? '该访客已离场' : '该访客还没有入厂')
      await sql`update visitors set status = ${'已离开' satisfies Whereabouts}, out_time = ${timeText()} where company = ${company} and id = ${id}`
    },
  },

  'POST /park/access/visitor/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session }, { id }) {
      const { company, user } = session
      const visit = await visitOf(sql, company, id)
      await sql`delete from visitors where company = ${company} and id = ${id}`
      for (const kind of ['接待', 'visitor'] as const) await settleNoticesOf({ sql, session }, kind, id)
      const { inside, over } = WHEREABOUTS[visit.status]
      if (!inside && !over && visit.host_id !== user)
        await notify({ sql, session }, visit.host_id, '🚪 访客登记已被删除', visitText(visit), 'visitor')
    },
  },

  /** The visits that wait come first, so that decided ones never push them out of the list. */
  'GET /park/access/visitor/approve/list': {
    right: 'member',
    async run({ sql, session }) {
      const list = await sql<Visit>`
        select id, name, org, reason, visit_at, phone, plate_no, approve_status, approve_by, approve_at, approve_note
        from visitors where company = ${session.company} and host_id = ${session.user}
        order by approve_status <> 0, id desc limit 200`
      const [waiting] = await sql<{ count: number }>`select count(*) as count from visitors
        where company = ${session.company} and host_id = ${session.user} and approve_status = 0
          and visit_at >= ${firstDayToCome()}`
      return { list, pending: waiting!.count }
    },
  },

  'POST /park/access/visitor/approve': {
    right: 'member',
    body: Decision,
    async run({ sql, session }, { id, pass }) {
      const visit = await visitOf(sql, session.company, id)
      if (visit.host_id !== session.user) refuse('只有被访人本人可以确认接待')
      if (!DECISIONS[visit.approve_status].open) refuse('该访客已经处理过了')
      await sql`update visitors set approve_status = ${pass ? 1 : 2}, approve_by = ${session.name},
        approve_at = ${timeText().slice(0, 16)} where company = ${session.company} and id = ${id}`
      await settleNoticesOf({ sql, session }, '接待', id)
      if (visit.demo) return
      const title = pass ? `✅ ${session.name}同意接待，请放行` : `⛔ ${session.name}不接待，请拦截`
      await tellGate(sql, visit, title, visitText(visit))
    },
  },
}

export const waitingVisitors: Waiting<'visitor'> = {
  type: 'visitor',
  icon: '🚪',
  name: '访客接待',
  title: '访客来找你，确认后门岗才放行',
  sub: '有访客等待你确认接待',
  right: 'member',
  async find({ sql, session: { company, user } }, most) {
    const rows = await sql<Pick<Visit, 'id' | 'name' | 'org' | 'visit_at'> & { count: number }>`
      select id, name, org, visit_at, count(*) over () as count from visitors
      where company = ${company} and host_id = ${user} and approve_status = 0 and visit_at >= ${firstDayToCome()}
      order by id limit ${most}`
    return counted(rows, ({ id, name, org, visit_at: time }) => ({ id, name, org, time }))
  },
}

/** By this hour, whoever came in the daytime should have left. */
const EVENING = '19:00'

/** The roll of a fire names whoever has come and not left, so the gate goes through them each evening. */
export const visitorsInside: Waiting<'inside'> = {
  type: 'inside',
  icon: '🚪',
  name: '访客未离场',
  title: '天黑了还登记为在厂的访客。已经走的请登记离场，火警点名时才不会去找他们',
  sub: '有访客还没有登记离场',
  right: RUNS_PARK,
  async find({ sql, session: { company } }, most) {
    const evening = `${dayText()} ${EVENING}`
    const before = timeText() < evening ? dayText() : evening
    const rows = await sql<Pick<Visitor, 'id' | 'name' | 'org' | 'in_time'> & { count: number }>`
      select id, name, org, in_time, count(*) over () as count from visitors
      where company = ${company} and demo = 0 and status in ${states(WHEREABOUTS, 'inside')} and in_time < ${before}
      order by in_time limit ${most}`
    return counted(rows, ({ id, name, org, in_time }) => ({ id, name, org, time: in_time.slice(0, 16) }))
  },
}

async function letIn(sql: Sql, visit: StoredVisit) {
  const { company, id, host, host_id, status, approve_status } = visit
  const { open, welcome } = DECISIONS[approve_status]
  if (open) refuse(`${host}还没有确认接待，暂不能放行`)
  if (!welcome) refuse(`${host}已拒绝接待，禁止入厂`)
  if (WHEREABOUTS[status].barred) refuse(WHEREABOUTS[status].barred)
  if (isPast(visit)) refuse(`预约的来访时间是 ${visit.visit_at}，通行码已过期，请重新登记`)
  const isHostHere = visit.demo || (await memberById({ sql, session: { company } }, host_id))
  if (!isHostHere) refuse(`${host}已离职，请在访客登记中改选被访人`)
  await sql`update visitors set status = ${'在厂' satisfies Whereabouts}, in_time = ${timeText()} where company = ${company} and id = ${id}`
  await settleNoticesOf({ sql, session: { company } }, 'visitor', id)
}

/** The visits to a leaver that are still to come: they wait for the host's word, or have it. */
async function visitsTo({ sql, session }: InCompany, { userId }: Leaver) {
  const visits = await sql<StoredVisit>`select * from visitors
    where company = ${session.company} and host_id = ${userId ?? 0} and host_id > 0 and approve_status <= 1
      and status in ${states(WHEREABOUTS, 'expected')} order by id`
  return visits.filter((visit) => visit.approve_status === 0 || !isPast(visit))
}

export const visitorDuty = dependOnPeople('待接待访客', {
  find: visitsTo,
  name: ({ name }) => name,
  right: 'member',
  async pass({ sql }, visit, { id, name }) {
    // What one host has decided binds no other.
    await sql`update visitors set host = ${name}, host_id = ${id}, approve_status = 0, approve_by = '', approve_at = ''
      where company = ${visit.company} and id = ${visit.id}`
    if (!visit.demo) await tellHost(sql, { ...visit, host: name, host_id: id })
  },
})
