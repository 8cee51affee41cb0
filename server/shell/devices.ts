/** The devices on which an account is signed in. A sign-in ends when its owner says so, or after long disuse. */
import type { FastifyInstance } from 'fastify'
import { type DevicesApi, Kick, KickOthers, type SignInDevice } from '../../api/shell/devices'
import { DAY, timeText } from '../../api/times'
import type { Database } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'
import { pruning } from '../base/jobs'
import { endTickets, signOut } from '../base/sign-outs'
import { forgetDevices } from '../base/guesses'

const HALF_A_YEAR = 183 * DAY

export const devices: Endpoints<DevicesApi> = {
  'GET /auth/devices': {
    right: 'member',
    async run({ sql, session }) {
      // The token's hash serves as the id: nobody can sign in with it.
      const rows = await sql<Omit<SignInDevice, 'last_at'> & { last_at: number }>`
        select token as id, device_type as dtype, device_id as dev_id, device_name as dev_name, last_at
        from sessions where user_id = ${session.user} order by last_at desc, token`
      return { list: rows.map((row) => ({ ...row, last_at: timeText(row.last_at) })) }
    },
  },

  'POST /auth/devices/kick': {
    right: 'member',
    body: Kick,
    async run({ sql, session }, body) {
      const [ended] = await sql`
        delete from sessions where token = ${body.id} and user_id = ${session.user} returning token`
      if (!ended) refuse('该设备已下线')
      // The device may have confirmed a desktop that hasn't come in yet.
      await endTickets(sql, session.user)
      await forgetDevices(sql, session.user)
    },
  },

  'POST /auth/devices/kickall': {
    right: 'member',
    body: KickOthers,
    async run({ sql, session }) {
      // The session that sends this request stays, whichever device the body names.
      const ended = await signOut(sql, session.user, session.token)
      return { kicked: ended.length }
    },
  },
}

export const unusedSessions = pruning(
  (sql, now) => sql`delete from sessions where last_at < ${now - HALF_A_YEAR}`,
)

/** Keeps `last_at` up to date. A request only notes the time in memory, and one change a minute writes all of them. */
export function recordUse(app: FastifyInstance, { change }: Database) {
  let used = new Map<string, number>()
  app.addHook('preHandler', ({ caller }, _, next) => {
    if (caller) used.set(caller.token, Date.now())
    next()
  })

  async function write() {
    if (!used.size) return
    const times = used
    used = new Map()
    await change(async ({ sql }) => {
      for (const [token, at] of times) {
        await sql`update sessions set last_at = ${at} where token = ${token} and last_at < ${at}`
      }
    }).catch(() => (used = new Map([...times, ...used]))) // The next round tries again.
  }

  const timer = setInterval(write, 60_000).unref()
  app.addHook('onClose', async () => {
    clearInterval(timer)
    await write()
  })
}
