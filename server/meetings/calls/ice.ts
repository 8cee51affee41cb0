/** The servers that help two devices reach each other across networks. Within one network they need none. */
import { createHmac } from 'node:crypto'
import type { CallsApi, IceServer } from '../../../api/meetings/calls'
import type { Endpoints } from '../../base/endpoints'

export const ice: Endpoints<CallsApi> = {
  'GET /call/ice': { right: 'member', run: async ({ session }) => iceServers(process.env, session.user) },
}

export function iceServers(settings: NodeJS.ProcessEnv, user: number, now = Date.now()): IceServer[] {
  const { STUN_HOSTS = '', TURN_HOST, TURN_SECRET } = settings
  const stun = (STUN_HOSTS.match(/[^,\s]+/g) ?? []).map((host) => ({ urls: `stun:${host}` }))
  if (!TURN_HOST || !TURN_SECRET) return stun
  // The TURN server knows the secret too. It checks the signature, and the time in the user name.
  const username = `${Math.floor(now / 1000) + 3600}:${user}`
  const credential = createHmac('sha1', TURN_SECRET).update(username).digest('base64')
  const turn = ['?transport=udp', '', '?transport=tcp'].map((way) => `turn:${TURN_HOST}${way}`)
  return [...stun, ...turn.map((urls) => ({ urls, username, credential }))]
}
