/** What the back end lets the user do, and the ways into modules that it hides. */
import { apiGet, settled } from '../requests/rest'
import { state, may } from '../session/user'
import type { Module } from '../../../api/modules'

/** Asks what the user may do by now. Without an answer, what was known stays. */
export async function loadPermissions(signal?: AbortSignal) {
  const reply = await settled(apiGet('/perm/my', signal))
  if (!reply.ok) return
  state.perms = reply.data.perms
  state.permOwner = reply.data.isOwner
  state.permRoleName = reply.data.roleName
  filterMenus()
}

/** A role without any permission hides nothing: its members would be left with an empty workbench. */
export function filterMenus() {
  for (const entry of document.querySelectorAll<HTMLElement>('[data-perm]')) {
    const module = entry.dataset.perm as Module | ''
    entry.hidden = Boolean(module && state.perms?.length) && !may({ module: module as Module })
  }
}
