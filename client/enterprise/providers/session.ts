/** The centre's own token, and the requests that carry it. */
import type { BodyOf, DataOf, Reply, RouteOf } from '../../../api/contract'
import { $ } from '../../kit/dom'
import { apiGet, sessionToken, request, settled } from '../../shell/requests/rest'
import { embed, redraw, show, isOpen } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { device } from '../../shell/storage/device'

const TOKEN_KEY = 'ly_agent_tk'

/** Tells the platform session in which a token was stored from any other, without keeping a second copy of its token. */
const sessionMark = () => sessionToken().slice(-8)

/** The stored token. One that was stored in another platform session belongs to whoever used the device then. */
export function sellerToken() {
  const { token = '', session } = device.read<{ token?: string; session?: string }>(TOKEN_KEY, {})
  return session === sessionMark() ? token : ''
}

export function keepSellerToken(token: string) {
  if (token) device.write(TOKEN_KEY, { token, session: sessionMark() })
  else device.remove(TOKEN_KEY)
}

export function sellerGet<const Path extends `/agent/${string}`>(path: Path) {
  return settled(request('GET', path, undefined, { auth: sellerToken() })) as Promise<
    Reply<DataOf<RouteOf<'GET', Path>>>
  >
}

export function sellerPost<const Path extends `/agent/${string}`>(
  path: Path,
  body: BodyOf<RouteOf<'POST', Path>>,
) {
  return settled(request('POST', path, body, { auth: sellerToken() })) as Promise<
    Reply<DataOf<RouteOf<'POST', Path>>>
  >
}

/** Whether a link has opened the centre while the sign-in card is still in front. */
export const isBehindCard = () => !sessionToken() && $('#app')!.hidden

/** A provider's staff need no company, so the centre then takes the card's place, without the frame's bars. */
export function openAlone() {
  $('#login')!.hidden = true
  $('#app')!.hidden = false
  document.documentElement.classList.add('embedded')
  history.replaceState(history.state, '', 'local.html?go=agent')
  return embed('vAgent')
}

/** Back to the user's own page; without a user, to the sign-in card. */
export const toMine = () => (state.auth ? show('vMine') : location.assign('local.html'))

/** Asks whether the user's company is a service provider, which gives the workbench one more tile. */
export async function checkProvider() {
  if (!sessionToken()) return
  const reply = await settled(apiGet('/agent/whoami'))
  if (!reply.ok || reply.data.agent === Boolean(state.isAgent)) return
  state.isAgent = reply.data.agent
  if (isOpen('vDashboard', 'vMine')) await redraw()
}
