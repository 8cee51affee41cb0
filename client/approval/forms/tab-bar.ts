/** The bar at the foot of the approval pages. */
import { html } from '../../kit/page'
import { RUNS_COMPANY } from '../../../api/rights'
import { may } from '../../shell/session/user'
import { show } from '../../shell/routing/routing'
import { isFlowAdmin } from './records'
import './tab-bar.css'

const TABS = [
  ['发起审批', '➕', 'vNewDoc', 'member'],
  ['审批中心', '👤', 'vApprovalCenter', 'member'],
  ['效率诊断', '📊', 'vApprovalDash', { role: 'manager', module: 'appr' }],
  ['设置', '⚙️', 'vApprSettings', RUNS_COMPANY],
] as const
/** For those who were given the right to design without running the company. */
const DESIGNER = ['审批设计', '🧩', 'vFlowConfig'] as const

/** The last part of a page. It stays at the bottom edge, and the page ends above it. */
export function approvalTabBar(active: (typeof TABS)[number][0]) {
  const permitted = TABS.filter(([, , , right]) => may(right))
  const tabs = !may(RUNS_COMPANY) && isFlowAdmin() ? [...permitted, DESIGNER] : permitted
  return html`<div class="appr-tabs no-print">
    <nav class="tabs" aria-label="审批">
      ${tabs.map(
        ([name, icon, screen]) =>
          html`<button
            type="button"
            class=${name === active ? 'on' : ''}
            aria-current=${name === active ? 'page' : 'false'}
            @click=${() => show(screen)}
          >
            <span aria-hidden="true">${icon}</span>${name}
          </button>`,
      )}
    </nav>
  </div>`
}
