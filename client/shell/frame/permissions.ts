/** Hides the ways into modules that the user's role doesn't grant. What binds is checked by the back end. */
import { apiGet } from '../rest'
import { state } from '../state'

export async function permLoadMine() {
  try {
    const reply = await apiGet('/perm/my')
    if (!reply.ok) return
    const { perms = [], isOwner, roleName } = reply.data
    state.perms = perms
    state.permOwner = isOwner
    state.permRoleName = roleName ?? ''
    permFilterMenus()
  } catch {
    // What was known stays.
  }
}

/** An empty list hides nothing: the member has no role of the company's own. */
export function permCan(module: string): boolean {
  const { permOwner, perms = [] } = state
  if (!module || permOwner || !perms.length || perms.includes('*')) return true
  return perms.includes(`${module}.view`) || perms.includes(`${module}.edit`)
}

export function permFilterMenus() {
  for (const entry of document.querySelectorAll<HTMLElement>('[data-perm]'))
    entry.hidden = !permCan(entry.dataset.perm!)
}
