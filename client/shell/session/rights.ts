/**
 * Follows what the company lets the user do while the page stays open: it is asked again when a reply tells of a
 * change, when a request was refused, and when the user comes back to the page.
 */
import { $ } from '../../kit/dom'
import { toast } from '../../kit/page'
import { buildNav } from '../frame/frame'
import { loadPermissions } from '../frame/permissions'
import { rightsNow, ROLES, roleOfMember, state } from './user'
import { apiGet, onRightsChanged, settled } from '../requests/rest'
import { isOpen, openByRights, showTab } from '../routing/routing'
import { takeProfile } from './session'

export function followRights() {
  onRightsChanged(refreshRights)
  addEventListener('focus', refreshRights)
  document.addEventListener('visibilitychange', () => document.hidden || refreshRights())
}

let asking: Promise<void> | undefined

function refreshRights() {
  return (asking ??= askForRights().finally(() => (asking = undefined)))
}

async function askForRights() {
  if (!state.auth?.cloud) return
  const before = rightsNow()
  const [reply] = await Promise.all([settled(apiGet('/me')), loadPermissions()])
  if (!reply.ok) return
  takeProfile(reply.data)
  const { role } = reply.data.user
  if (roleOfMember(role) !== state.role) changeRole(role)
  else if (rightsNow() !== before) drawAgain()
}

function changeRole(serverRole: string) {
  state.role = roleOfMember(serverRole)
  if (state.auth) state.auth.r = serverRole
  $('#roleB')!.textContent = ROLES[state.role].short
  buildNav()
  toast(`你的角色已变更为${ROLES[state.role].short}`)
  drawAgain(() => (isOpen('vDashboard', 'vMytask') ? showTab('wk') : openByRights()))
}

/**
 * What is being typed stays, unless it is only a search, and so does the way to a screen that is still loading: it
 * draws by the new rights itself.
 */
const UNDER_WAY =
  'dialog[open], #content[aria-busy="true"], #content :is(form:not([role=search]), :focus:is(input:not([type=search]), textarea, select))'

function drawAgain(draw: () => unknown = openByRights) {
  if (!document.querySelector(UNDER_WAY)) draw()
}
