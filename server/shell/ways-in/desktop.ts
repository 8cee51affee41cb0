/** A desktop shows a code, a phone that is signed in confirms it, and the desktop gets a session of its own. */
import { createHash, randomBytes } from 'node:crypto'
import type { Device } from '../../../api/shell/session'
import { Scanned, WaitingDevice, type WaysInApi } from '../../../api/shell/ways-in'
import { countAttempt } from '../../base/attempts'
import { type Endpoints, LiveFile, refuse } from '../../base/endpoints'
import { pruning } from '../../base/jobs'
import { qrPng } from '../../base/qr-image'
import { memberOf, openSession } from '../session'

/** As long as the desktop asks: sixty times, two seconds apart, and the time that the last request takes. */
const LIFE = 125_000

export const desktopTables = [
  `create table desktop_tickets (
    code text primary key, device text not null, user_id bigint, company bigint, expires_at bigint not null)`,
]

export const expiredDesktopTickets = pruning(
  (sql, now) => sql`delete from desktop_tickets where expires_at < ${now}`,
)

export const desktop: Endpoints<
  Pick<WaysInApi, 'POST /qrlogin/new' | 'GET /qrlogin/qr' | 'GET /qrlogin/poll' | 'POST /qrlogin/scan'>
> = {
  'POST /qrlogin/new': {
    right: 'everyone',
    body: WaitingDevice,
    async steps({ change, address }, body) {
      await countAttempt(change, `desktop ${address}`, { most: 3000, minutes: 10 })
      const ticket = randomBytes(16).toString('hex').toUpperCase()
      await change(async ({ sql }) => {
        const now = Date.now()
        await sql`insert into desktop_tickets (code, device, expires_at)
          values (${codeOf(ticket)}, ${JSON.stringify(body)}, ${now + LIFE})`
      })
      return { ticket }
    },
  },

  'GET /qrlogin/qr': {
    right: 'everyone',
    run: async ({ query }) => new LiveFile('image/png', qrPng(`LYPCLOGIN-${codeOf(query.t ?? '')}`)),
  },

  'GET /qrlogin/poll': {
    right: 'everyone',
    async steps({ sql, change }, query) {
      const code = codeOf(query.ticket ?? '')
      const [waiting] = await sql<{ user_id: number | null }>`
        select user_id from desktop_tickets where code = ${code} and expires_at >= ${Date.now()}`
      if (!waiting) return { status: 'expired' }
      if (waiting.user_id === null) return { status: 'waiting' }
      return change(async ({ sql }) => {
        const [ticket] = await sql<{ device: string; user_id: number; company: number }>`
          delete from desktop_tickets where code = ${code} and user_id is not null and expires_at >= ${Date.now()}
          returning device, user_id, company`
        if (!ticket || !(await memberOf(sql, ticket.company, ticket.user_id))) return { status: 'expired' }
        const device: Partial<Device> = { ...JSON.parse(ticket.device), device_type: 'pc' }
        const { token } = await openSession(sql, ticket.user_id, ticket.company, device)
        return { status: 'ok', token }
      })
    },
  },

  'POST /qrlogin/scan': {
    right: 'member',
    body: Scanned,
    async steps({ change, session }, body) {
      await countAttempt(change, `scan ${session.user}`, { most: 30, minutes: 10 })
      await change(async ({ sql }) => {
        const [confirmed] = await sql`
          update desktop_tickets set user_id = ${session.user}, company = ${session.company}
          where code in (${body.ticket}, ${codeOf(body.ticket)}) and user_id is null and expires_at >= ${Date.now()}
          returning code`
        if (!confirmed) refuse('二维码已失效，请刷新后重新扫码')
      })
    },
  },
}

/**
 * What the picture shows. The ticket can't be worked out from it, so whoever photographs the screen may confirm the
 * sign-in, and can't fetch the session that follows.
 */
function codeOf(ticket: string) {
  return createHash('sha256').update(ticket).digest('hex').slice(0, 32).toUpperCase()
}
