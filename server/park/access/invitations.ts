/** Links through which visitors register without an account, and the public pages behind them. */
import { hash } from 'node:crypto'
import type { FastifyInstance, FastifyReply } from 'fastify'
import { nameFault } from '../../../api/names'
import { Invitation, type InvitationsApi } from '../../../api/park/access/visitors'
import { DAY, instantOf, midnight, timeText } from '../../../api/times'
import { hashOf, mayUse, newToken } from '../../base/caller'
import type { Database, Sql } from '../../base/database'
import { type Endpoints, Refusal, refuse } from '../../base/endpoints'
import { pruning } from '../../base/jobs'
import { receiptFor } from '../../base/receipts'
import { RUNS_PARK, SEES_PARK } from '../rights'
import {
  ENTRIES,
  type Entries,
  formPage,
  type Invited,
  messagePage,
  PAGE_POLICY,
  passPage,
} from './public-pages'
import { addVisit, type Hosted, hostOf, tellHost, withHostToday } from './visits'

export const invitationsTables = [
  `create table visitor_invitations (
    token text primary key, company bigint not null, host_id bigint not null, note text not null,
    expires_at bigint not null, used bigint not null default 0)`,
]

const MOST_DAYS = 30
/** A link serves a whole delegation, but can't flood its host. */
const MOST_VISITORS = 30

export const invitations: Endpoints<InvitationsApi> = {
  'POST /park/access/visitor/invite': {
    right: SEES_PARK,
    body: Invitation,
    async run({ sql, session }, body) {
      const { host_id } = await hostOf(sql, session.company, body)
      if (host_id !== session.user && !mayUse(session, RUNS_PARK)) refuse('你只能为自己邀请访客')
      const [token, days] = [newToken(), Math.min(body.days ?? 3, MOST_DAYS)]
      await sql`insert into visitor_invitations (token, company, host_id, note, expires_at)
        values (${hashOf(token)}, ${session.company}, ${host_id}, ${body.note}, ${Date.now() + days * DAY})`
      return { url: `/visit/${token}`, days }
    },
  },
}

export const expiredVisitorInvitations = pruning(
  (sql, now) => sql`delete from visitor_invitations where expires_at < ${now}`,
)

export function serveVisitorPages(app: FastifyInstance, { sql, change }: Database) {
  const send = (reply: FastifyReply, page: string) =>
    reply.type('text/html; charset=utf-8').header('content-security-policy', PAGE_POLICY).send(page)

  app.register(async (pages) => {
    pages.removeAllContentTypeParsers()
    pages.addContentTypeParser('application/x-www-form-urlencoded', { parseAs: 'string' }, (_, text, done) =>
      done(null, new URLSearchParams(text as string)),
    )
    pages.setErrorHandler((error, _, reply) => {
      if (!(error instanceof Refusal)) throw error
      return send(reply.code(404), messagePage(error.msg))
    })

    pages.get<{ Params: { token: string } }>('/visit/:token', async (request, reply) => {
      const invited = await invitationOf(sql, request.params.token)
      return send(
        reply,
        formPage(invited, receiptFor(request, reply), {
          visit_at: timeText().slice(0, 16).replace(' ', 'T'),
        }),
      )
    })

    pages.post<{ Params: { token: string }; Body?: URLSearchParams }>(
      '/visit/:token',
      { bodyLimit: 10_000 },
      async ({ params: { token }, body }, reply) => {
        const receipt = /^[\w-]{43}$/.exec(body?.get('receipt') ?? '')?.[0] ?? newToken()
        const entries = Object.fromEntries(
          ENTRIES.map(({ name }) => [name, body?.get(name)?.trim() ?? '']),
        ) as Entries
        // The pass belongs to the form and its visitor, so a form that is sent twice registers once.
        const { visit_at: _, ...visitor } = entries
        const pass = hash('sha256', JSON.stringify([receipt, token, visitor]), 'base64url')
        const problem = await change(({ sql }) => register(sql, token, pass, entries))
        if (!problem) return reply.redirect(`/visit/pass/${pass}`, 303)
        return send(reply.code(400), formPage(await invitationOf(sql, token), receipt, entries, problem))
      },
    )

    pages.get<{ Params: { pass: string } }>('/visit/pass/:pass', async ({ params }, reply) => {
      const [visit] = await sql<Hosted & { company_name: string }>`
        select v.*, c.name as company_name, m.name as host_today from visitors v join companies c on c.id = v.company
        left join members m on m.company = v.company and m.user_id = v.host_id
        where v.receipt = ${hashOf(params.pass)}`
      return send(reply, passPage(withHostToday(visit ?? refuse('没有找到这次来访的登记，请联系接待人'))))
    })
  })
}

/** Registers the visitor, or answers what is wrong. Until the host has decided, sending the form again corrects the time. */
async function register(sql: Sql, token: string, pass: string, entries: Entries) {
  const visit_at = entries.visit_at.replace('T', ' ').slice(0, 16) || undefined
  const [registered] = await sql`select id from visitors where receipt = ${hashOf(pass)}`
  const invited = registered ? undefined : await invitationOf(sql, token)
  const problem = problemOf(entries)
  if (problem) return problem
  if (!invited) {
    if (visit_at)
      await sql`update visitors set visit_at = ${visit_at} where receipt = ${hashOf(pass)} and approve_status = 0`
    return undefined
  }
  const { company, host, host_id } = invited
  const visit = await addVisit(sql, company, {
    ...entries,
    idcard: '',
    visit_at,
    host,
    host_id,
    receipt: hashOf(pass),
  })
  await sql`update visitor_invitations set used = used + 1 where token = ${hashOf(token)}`
  await tellHost(sql, visit)
  return undefined
}

function problemOf(entries: Entries) {
  for (const { name, label, most } of ENTRIES) {
    if (entries[name].length > most) return `${label}最多 ${most} 个字`
    const fault = (name === 'name' || entries[name]) && nameFault(entries[name], label)
    if (fault) return fault
  }
  if (entries.visit_at && !(instantOf(entries.visit_at) >= midnight())) return '来访时间请选择今天或以后'
  return undefined
}

/** A link ends with its days, with its host's membership, and when too many have used it. */
async function invitationOf(sql: Sql, token: string) {
  const [invited] = await sql<Invited & { company: number; host_id: number; used: number }>`
    select i.company, i.host_id, i.note, i.used, m.name as host, c.name as company_name
    from visitor_invitations i join companies c on c.id = i.company
    join members m on m.company = i.company and m.user_id = i.host_id and m.status = 1
    where i.token = ${hashOf(token)} and i.expires_at > ${Date.now()}`
  if (!invited) refuse('邀请链接无效或已过期，请联系接待人重新邀请')
  if (invited.used >= MOST_VISITORS) refuse('这个邀请链接的登记人数已满，请联系接待人重新邀请')
  return invited
}
