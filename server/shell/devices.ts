/** Where an account is signed in, and how its owner ends that from another device. */
import { type DevicesApi, Kick, KickOthers, type SignInDevice } from '../../api/shell/devices'
import { type Endpoints, refuse } from '../base/endpoints'
import { endTickets, signOut } from './session'
import { timeText } from '../../api/times'

export const devices: Endpoints<DevicesApi> = {
  'GET /auth/devices': {
    right: 'member',
    async run({ sql, session }) {
      // A session's stored hash names it, and opens nothing.
      const rows = await sql<Omit<SignInDevice, 'last_at'> & { last_at: number }>`
        select token as id, device_type as dtype, device_id as dev_id, device_name as dev_name, last_at
        from sessions where user_id = ${session.user} order by last_at desc, token`
      return { list: rows.map((row) => ({ ...row, last_at: timeText(row.last_at) })) }
    },
  },

  'POST /auth/devices/kick': {
    right: 'member',
    body: Kick,
    async run({ sql, session, body }) {
      const [ended] = await sql`
        delete from sessions where token = ${body.id} and user_id = ${session.user} returning token`
      if (!ended) refuse('该设备已下线')
      // The device may have confirmed a desktop that hasn't come in yet.
      await endTickets(sql, session.user)
      return null
    },
  },

  'POST /auth/devices/kickall': {
    right: 'member',
    body: KickOthers,
    async run({ sql, session }) {
      // The device that asks stays, whatever it calls itself.
      const ended = await signOut(sql, session.user, session.token)
      return { kicked: ended.length }
    },
  },
}
