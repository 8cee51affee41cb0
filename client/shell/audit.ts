/** The log of what was done. Entries go to the back end; those it hasn't taken yet wait for the next one. */
import type { AuditEntry } from '../../api/messaging'
import { nowHM, today } from '../kit/dates'
import { apiPost, lyToken } from './rest'
import { BRAND, state } from './state'

/** Newest first: what this page has logged, and what was loaded. */
export const AUDIT_LOG: AuditEntry[] = []

let unsent: AuditEntry[] = []

export function logAudit(action: string, detail: string) {
  const entry = { at: `${today()} ${nowHM()}`, by: state.user.split('（')[0] || BRAND, action, detail }
  AUDIT_LOG.unshift(entry)
  unsent.push(entry)
  void sendAudit()
}

/** Also called before the session ends, which would leave the last entries without a sender. */
export async function sendAudit() {
  if (!lyToken() || !unsent.length) return
  const entries = unsent
  unsent = []
  const reply = await apiPost('/audit/add', { entries }).catch(() => undefined)
  if (!reply?.ok) unsent.unshift(...entries)
}
