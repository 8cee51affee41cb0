/** The log of what was done: administrators read everyone's entries, everyone else their own. */
import { may, myUser } from '../../shell/session/user'
import { RUNS_COMPANY } from '../../../api/rights'
import type { AuditEntry } from '../../../api/org/audit-log'
import { tag } from '../../kit/records'
import { manyCards } from '../../kit/long-list'
import { html, card, empty, note } from '../../kit/page'
import { service } from '../../shell/requests/service'
import { AUDIT_LOG, sendAudit } from '../../shell/session/audit'
import { reach } from '../../shell/requests/reach'
import { apiGet, sessionToken } from '../../shell/requests/rest'
import { backTo } from '../../shell/routing/routing'

export function vAuditLog() {
  let sub = ''
  const shown = reach(1000)
  return service({
    head: () => ({ back: backTo('返回权限设置', 'vApprPerm'), title: '操作日志', sub }),
    async load() {
      if (!sessionToken()) return { ok: true, data: ownEntries() }
      // Send this page's newest entries first, so that the list includes them.
      await sendAudit()
      return apiGet(`/audit/list?newest=${shown.newest}`)
    },
    content(entries) {
      // The back end's entries and the devices' have so many places each.
      const ofDevices = entries.filter(({ deviceAt }) => deviceAt).length
      const most = Math.max(ofDevices, entries.length - ofDevices)
      sub = `${entries.length} 条 · ${may(RUNS_COMPANY) ? '全部' : '我的'}操作记录`
      return entries.length
        ? [manyCards(entries, entryCard, { line: 130 }), shown.more('查看更早的记录', most >= shown.newest)]
        : nobody()
    },
  })
}

/** Without a session, the log is what this page has seen. */
function ownEntries() {
  return may(RUNS_COMPANY) ? AUDIT_LOG : AUDIT_LOG.filter(({ user }) => user === myUser().id)
}

function entryCard({ at, by, action, detail, deviceAt }: AuditEntry) {
  const isReported = typeof deviceAt === 'string'
  return card(
    action,
    [
      html`<p class="note">${isReported && tag('设备上报', 'amber')} 操作人：${by}</p>`,
      detail && note(detail),
      deviceAt && deviceAt !== at && html`<p class="note">设备时间：${deviceAt}</p>`,
    ],
    at,
  )
}

function nobody() {
  if (may(RUNS_COMPANY)) return empty('暂无操作记录')
  return empty('暂无你本人的操作记录', html`<small>操作日志仅显示自己的操作</small>`)
}
