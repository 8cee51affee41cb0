/** The centre's own token, and the requests that carry it. */
import type { BodyOf, DataOf, Reply, RouteOf } from '../../../api/contract'
import { apiGet, lyToken, request, settled } from '../../shell/rest'
import { redraw } from '../../shell/routing'
import { state } from '../../shell/state'
import { device } from '../../shell/storage/device'

const AG_TK = 'ly_agent_tk'

/** Tells the platform session in which a token was stored from any other, without keeping a second copy of its token. */
const sessionMark = () => lyToken().slice(-8)

/** The stored token. One that was stored in another platform session belongs to whoever used the device then. */
export function agTk() {
  const { token = '', session } = device.read<{ token?: string; session?: string }>(AG_TK, {})
  return session === sessionMark() ? token : ''
}

export function agSetTk(token: string) {
  if (token) device.write(AG_TK, { token, session: sessionMark() })
  else device.remove(AG_TK)
}

export function agGet<const Path extends `/agent/${string}`>(path: Path) {
  return settled(request('GET', path, undefined, { auth: agTk() })) as Promise<
    Reply<DataOf<RouteOf<'GET', Path>>>
  >
}

export function agPost<const Path extends `/agent/${string}`>(
  path: Path,
  body: BodyOf<RouteOf<'POST', Path>>,
) {
  return settled(request('POST', path, body, { auth: agTk() })) as Promise<
    Reply<DataOf<RouteOf<'POST', Path>>>
  >
}

/** Asks whether the user's company is a service provider, which gives the workbench one more tile. */
export async function agentCheck() {
  if (!lyToken()) return
  const reply = await settled(apiGet('/agent/whoami'))
  if (!reply.ok || reply.data.agent === Boolean(state.isAgent)) return
  state.isAgent = reply.data.agent
  if (state.v === 'dashboard' || state.v === 'mine') await redraw()
}
