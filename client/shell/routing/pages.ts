/** The pages beside the application page. They take the session from this browser's storage. */
import { RUNS_COMPANY } from '../../../api/rights'
import { may } from '../session/user'
import { show } from './routing'

/** Whoever runs the company has a page for that; who else leads manages the organisation. */
export function openAdmin() {
  if (may(RUNS_COMPANY)) openPage('admin')
  else void show('vOrgMgr')
}

export function openPage(name: 'admin' | 'audit') {
  // Embedded in one of those pages, the application leads the whole window there.
  window.top!.location.assign(`/factory/${name}.html`)
}
