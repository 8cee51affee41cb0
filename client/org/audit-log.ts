/** The log of what was done: administrators read everyone's entries, everyone else their own. */
import { html, nothing } from 'lit-html'
import type { AuditEntry } from '../../api/messaging'
import { card, empty, failed, loading, page } from '../kit/page'
import { AUDIT_LOG, sendAudit } from '../shell/audit'
import { apiGet, lyToken } from '../shell/rest'
import { c, here, show } from '../shell/routing'
import { state } from '../shell/state'

export async function vAuditLog() {
  state.v = 'auditlog'
  const head = { back: ['返回权限设置', () => show('vApprPerm')], title: '操作日志' } as const
  if (!lyToken()) return draw(ownEntries())
  c(page(head, loading()))
  // What this page has just logged belongs to what is asked for.
  await here(sendAudit())
  const reply = await here(apiGet('/audit/list'))
  if (!reply.ok) return c(page(head, failed(reply.msg || '加载失败', vAuditLog)))
  draw(reply.data)

  function draw(entries: AuditEntry[]) {
    const whose = state.role === 'admin' ? '全部' : '我的'
    const sub = `${entries.length} 条 · ${whose}操作记录`
    c(page({ ...head, sub }, entries.length ? entries.map(entryCard) : nobody()))
  }
}

/** Without a session, the log is what this page has seen. */
function ownEntries() {
  const name = state.user.split('（')[0]
  return state.role === 'admin' ? AUDIT_LOG : AUDIT_LOG.filter(({ by }) => by.split('（')[0] === name)
}

function entryCard({ at, by, action, detail }: AuditEntry) {
  return card(
    action,
    [html`<p class="note">操作人：${by}</p>`, detail ? html`<p class="note">${detail}</p>` : nothing],
    at,
  )
}

function nobody() {
  if (state.role === 'admin') return empty('暂无操作记录')
  return empty('暂无你本人的操作记录', html`<small>操作日志仅显示自己的操作</small>`)
}
