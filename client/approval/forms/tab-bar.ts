/** The bar at the foot of the approval pages. */
import { html } from 'lit-html'
import { show } from '../../shell/routing'
import { type Role, state } from '../../shell/state'
import { isFlowAdmin } from './records'
import './tab-bar.css'

const TABS = [
  ['发起审批', '➕', 'vNewDoc', ['admin', 'manager', 'staff']],
  ['审批中心', '👤', 'vApprovalCenter', ['admin', 'manager', 'staff']],
  ['效率诊断', '📊', 'vApprovalDash', ['admin', 'manager']],
  ['设置', '⚙️', 'vApprSettings', ['admin']],
] as const
/** For those who were given the right to design without being administrators. */
const DESIGNER = ['审批设计', '🧩', 'vFlowConfig'] as const

/** The last part of a page. It stays at the bottom edge, and the page ends above it. */
export function approvalTabBar(active: (typeof TABS)[number][0]) {
  const own = TABS.filter(([, , , roles]) => (roles as readonly Role[]).includes(state.role))
  const tabs = state.role !== 'admin' && isFlowAdmin() ? [...own, DESIGNER] : own
  return html`<div class="appr-tabs no-print">
    <nav aria-label="审批">
      ${tabs.map(
        ([name, icon, screen]) =>
          html`<button
            type="button"
            aria-current=${name === active ? 'page' : 'false'}
            @click=${() => show(screen)}
          >
            <span aria-hidden="true">${icon}</span>${name}
          </button>`,
      )}
    </nav>
  </div>`
}
