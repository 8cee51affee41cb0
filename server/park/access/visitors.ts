/** The gate's register of visitors, and the host's decision without which nobody is let in. */
import {
  Decision,
  PassCode,
  type Visit,
  type Visitor,
  VisitorEdit,
  type VisitorsApi,
} from '../../../api/park/access/visitors'
import { ById } from '../../../api/park/fields'
import { timeText } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import { mayUse } from '../../base/caller'
import type { Sql } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { checkedName } from '../../org/people'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { addVisit, hostOf, type StoredVisit, tellGate, tellHost, visitText } from './visits'

export const visitors: Endpoints<VisitorsApi> = {
  /** The newest 300, and everyone who is still on the premises. Identity numbers are for those who edit the records. */
  'GET /park/access/visitors': {
    right: SEES_PARK,
    run: ({ json, session }) => json<Visitor>`
      select id, name, phone, org, reason, host, host_id, plate_no, status, approve_status, in_time, out_time, qr, demo,
        case when ${mayUse(session, RUNS_PARK)} = 1 then idcard else '' end as idcard
      from visitors where company = ${session.company} and id in (
        select id from visitors where company = ${session.company} and status = '在厂' union all
        select id from (select id from visitors where company = ${session.company} order by id desc limit 300) newest)
      order by id desc`,
  },

  'POST /park/access/visitor/save': {
    right: RUNS_PARK,
    body: VisitorEdit,
    async run({ sql, session: { company, user }, body }) {
      const { id, phone, org, reason, plate_no, idcard } = body
      const name = checkedName(body.name, '访客姓名')
      if (!id) {
        const host = await hostOf(sql, company, body)
        const visit = await addVisit(sql, company, {
          name,
          phone,
          org,
          reason,
          plate_no,
          idcard,
          ...host,
          registered_by: user,
        })
        await tellHost(sql, visit)
        return { qr: visit.qr }
      }
      const old = await visitOf(sql, company, id)
      // An old visit stays editable after its host has left the company.
      const isSameHost = body.host_id ? body.host_id === old.host_id : body.host === old.host
      const { host, host_id } = isSameHost ? old : await hostOf(sql, company, body)
      const [visit] = await sql<StoredVisit>`
        update visitors set name = ${name}, phone = ${phone}, org = ${org}, reason = ${reason}, host = ${host},
          host_id = ${host_id}, plate_no = ${plate_no}, idcard = ${idcard}
        where company = ${company} and id = ${id} returning *`
      if (host_id !== old.host_id && !old.approve_status && !old.demo) await tellHost(sql, visit!)
      return {}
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
    async steps({ change, session: { company, user }, body }) {
      await countAttempt(change, `pass code by ${user}`, { most: 120, minutes: 10 })
      const code = body.qr.normalize('NFKC').trim().toUpperCase()
      return change(async ({ sql }) => {
        const [visit] =
          await sql<StoredVisit>`select * from visitors where company = ${company} and qr = ${code}`
        if (!visit) refuse('通行码无效')
        await letIn(sql, visit)
        const { name, org, host } = visit
        return { msg: '核验通过，已登记入厂', visitor: { name, org, host } }
      })
    },
  },

  'POST /park/access/visitor/out': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session: { company }, body: { id } }) {
      const { status } = await visitOf(sql, company, id)
      if (status !== '在厂') refuse(status === '已离开' ? '该访客已离场' : '该访客还没有入厂')
      await sql`update visitors set status = '已离开', out_time = ${timeText()} where company = ${company} and id = ${id}`
      return null
    },
  },

  'POST /park/access/visitor/del': {
    right: RUNS_PARK,
    body: ById,
    async run({ sql, session: { company }, body: { id } }) {
      await visitOf(sql, company, id)
      await sql`delete from visitors where company = ${company} and id = ${id}`
      return null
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
        where company = ${session.company} and host_id = ${session.user} and approve_status = 0`
      return { list, pending: waiting!.count }
    },
  },

  'POST /park/access/visitor/approve': {
    right: 'member',
    body: Decision,
    async run({ sql, session, body: { id, pass } }) {
      const visit = await visitOf(sql, session.company, id)
      if (visit.host_id !== session.user) refuse('只有被访人本人可以确认接待')
      if (visit.approve_status) refuse('该访客已经处理过了')
      await sql`update visitors set approve_status = ${pass ? 1 : 2}, approve_by = ${session.name},
        approve_at = ${timeText().slice(0, 16)} where company = ${session.company} and id = ${id}`
      if (visit.demo) return null
      const title = pass ? `✅ ${session.name}同意接待，请放行` : `⛔ ${session.name}不接待，请拦截`
      await tellGate(sql, visit, title, visitText(visit))
      return null
    },
  },
}

async function letIn(sql: Sql, { company, id, host, status, approve_status }: StoredVisit) {
  if (approve_status === 0) refuse(`${host}还没有确认接待，暂不能放行`)
  if (approve_status !== 1) refuse(`${host}已拒绝接待，禁止入厂`)
  if (status === '在厂') refuse('该访客已在厂内')
  if (status === '已离开') refuse('该访客已离场，通行码已失效')
  await sql`update visitors set status = '在厂', in_time = ${timeText()} where company = ${company} and id = ${id}`
  return null
}

async function visitOf(sql: Sql, company: number, id: number) {
  const [visit] = await sql<StoredVisit>`select * from visitors where company = ${company} and id = ${id}`
  return visit ?? refuse('访客记录不存在')
}
