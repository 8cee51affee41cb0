/** The "我的" page: who works here, in which company, and the ways to leave it. */
import { html, nothing } from 'lit-html'
import { card, page } from '../kit/page'
import { buildNav, companyName } from '../shell/frame'
import { __indName, rePickIndustry } from '../shell/first-launch'
import { _LY_IND } from '../shell/industry-words'
import { c, show } from '../shell/routing'
import { doLogout, roleLabel, vSwitchCompany } from '../shell/session'
import { state } from '../shell/state'
import { toggleTheme } from '../shell/theme'

/**
 * Draws the page from the shared state each time it is called. The profile in state.me may be
 * absent, so the department falls back to "未分组" and the account to "未绑定".
 */
export function vMine() {
  // Both marks are set before buildNav runs, so whatever it reads from the state already names
  // this page.
  state.v = 'mine'
  state.tab = 'mine'
  buildNav()
  const user = state.me?.user
  // The name is spread into whole characters before the first is taken, since an index would cut a
  // character such as an emoji in half. Changing the password or the phone number loads its module
  // on the tap, which keeps both out of the page's own imports. The row for managing accounts is
  // drawn for the admin role alone.
  c(
    page(
      { title: '👤 我的' },
      card(
        '',
        html`<div class="row flat">
          <span class="lead">${[...state.user][0]}</span>
          <span class="main">
            <b>${state.user}</b>
            <p>${companyName()} · ${roleLabel(state.auth?.r)} · ${user?.dept || '未分组'}</p>
          </span>
          <button class="btn small" @click=${vSwitchCompany}>🔄 切换企业</button>
        </div>`,
      ),
      card(
        '数据与文件',
        html`<div class="rows flat">
          ${menuRow('📁', '我的文件', '', () => show('vMyFiles'))}
          ${menuRow('📂', '文件中心', '', () => show('vFileCenter'))}
          ${menuRow('💾', '聊天记录', '', () => show('vChatRecords'))}
          ${menuRow('☁️', '云端备份', '', () => show('vCloudBackup'))}
        </div>`,
      ),
      html`<div class="rows">
        ${menuRow('🔐', '账号与权限', state.auth?.u || '未绑定', () => show('vPermMatrix'))}
        ${menuRow('🔑', '修改密码', '', async () => (await import('../org/passwords')).changePwd())}
        ${state.role === 'admin' ? menuRow('👥', '账号管理', '', () => show('vAccount')) : nothing}
        ${menuRow('🛡', '安全中心', '', () => show('vSecurity'))}
        ${menuRow('📜', '操作日志', '', () => show('vAuditLog'))}
        ${menuRow('📞', '更换手机号', '', async () => (await import('../shell/phone-change')).vChangePhone())}
        ${menuRow('🖥', '登录设备', '可远程下线', () => show('vMyDevices'))}
        ${menuRow('📲', '安装到设备', '', () => show('vInstall'))}
        ${menuRow('🏭', '重新选择行业', html`<span id="indTag">${__indName(_LY_IND)}</span>`, rePickIndustry)}
        ${menuRow('🛂', '权限管理', '摄像头/麦克风/位置', () => show('vPermissions'))}
        ${menuRow('🎨', '切换主题', '浅色 / 深色 / 跟随系统', toggleTheme)}
        ${menuRow('🚪', '退出登录', '', doLogout, 'bad')}
      </div>`,
    ),
  )
}

/**
 * A row without an action is drawn disabled and loses its arrow, so it reads as plain information.
 * The hint may be a template as well as text, as the industry row shows. lit hands the click event
 * to the action, so a function passed bare, such as doLogout, receives it as its first argument.
 */
function menuRow(icon: string, text: string, hint: unknown, act?: () => unknown, kind = '') {
  return html`<button class="row ${kind}" ?disabled=${!act} @click=${act}>
    <span class="lead">${icon}</span><span class="main"><b>${text}</b></span>
    <span class="end">${hint}${act ? ' ›' : ''}</span>
  </button>`
}
