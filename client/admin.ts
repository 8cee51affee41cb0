/**
 * The administrators' page beside the application: a list of what they look after, and the chosen part of the
 * application embedded beside it. The audit page shows one part alone.
 */
import { render } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import type { Company } from '../api/shell/session'
import { failed, html } from './kit/page'
import { apiGet, sessionToken, settled } from './shell/requests/rest'
import type { ScreenName } from './shell/routing/routing'
import { roleOfMember } from './shell/session/user'
import { initTheme } from './shell/frame/theme'
import './kit/look.css'
import './kit/kit.css'
import './kit/styles/records.css'
import './admin.css'

type Part = readonly [screen: ScreenName, icon: string, title: string, text: string]

const PARTS: readonly Part[] = [
  ['vOrgMgr', '🏢', '组织架构', '部门、岗位与主管'],
  ['vAccount', '👥', '人员账户', '开通、停用与重置密码'],
  ['vPerm', '🔐', '角色权限', '谁能看、谁能改'],
  ['vInvitePage', '✉️', '邀请成员', '邀请码与直接邀请'],
  ['vPendingPage', '📝', '加入审批', '待审核的申请'],
  ['vFlowConfig', '📋', '审批设置', '表单设计与审批流程'],
  ['vTplManage', '📚', '审批模板', '字段、节点、导入导出'],
  ['vCondMgr', '⚡', '条件审批', '各流程的条件说明'],
  ['vApprPerm', '🔑', '审批权限', '谁能设计、谁能看全部'],
  ['vDashboard', '🏠', '工作台布局', '图标、横幅与行业卡片'],
  ['vCompanySet', '🏭', '企业设置', '企业信息、Logo 与钉钉同步'],
  ['vCompanyVerify', '🛡', '企业认证', '企业资料与营业执照'],
  ['vReleases', '💬', '消息放行', '含敏感词的消息'],
  ['vAuditLog', '🛡️', '操作日志', '谁在何时做了什么'],
]

/** Only the company that operates the platform has this part. */
const DECISIONS: Part = ['vDecisions', '✅', '平台审核', '实名、企业与服务商申请']

/** The page that shows one part alone names it. */
const { only } = document.body.dataset
const APPLICATION = '/factory/local.html'

initTheme()
void enter()

async function enter() {
  if (!sessionToken()) return location.replace(APPLICATION)
  const reply = await settled(apiGet('/me'))
  if (!reply.ok && reply.offline) return render(failed('网络错误', enter), document.body)
  // Everyone else works in the application, or signs in there.
  if (!reply.ok || roleOfMember(reply.data.user.role) !== 'admin') return location.replace(APPLICATION)
  const draw = () => render(view(reply.data.company), document.body)
  addEventListener('hashchange', draw)
  draw()
}

/** Signed out, or in another company, in a part or in another window. */
addEventListener('storage', ({ key }) => {
  if (key === 'ly_token' || key === null) location.replace(APPLICATION)
})

/** The address names the part, so that going back leads from it to the list on a phone. */
function view({ name, isPlatform }: Company) {
  const parts = isPlatform ? [...PARTS, DECISIONS] : PARTS
  const chosen = parts.find(([screen]) => screen === (only ?? location.hash.slice(1)))
  const isWide = matchMedia('(min-width: 820px)').matches
  const [screen, , title] = chosen ?? (isWide ? PARTS[0]! : [])
  return html`<div class="admin ${chosen ? 'chosen' : ''} ${only ? 'alone' : ''}">
    <header>
      <a href=${APPLICATION}>‹ 返回</a>
      ${!only && html`<a class="to-list" href="#">‹ 管理后台</a>`}
      <b>${only ? document.title : chosen && !isWide ? title : '管理后台'}</b>
      <small class="one-line">${name}</small>
    </header>
    ${
      !only &&
      html`<nav class="rows">
        ${parts.map(
          ([each, icon, title, text]) =>
            html`<a class="row ${each === screen ? 'on' : ''}" href="#${each}">
              <span class="lead">${icon}</span>
              <span class="main"
                ><b>${title}</b>
                <p>${text}</p></span
              >
              <span class="end">›</span>
            </a>`,
        )}
      </nav>`
    }
    ${
      screen &&
      keyed(screen, html`<iframe src="${APPLICATION}?fn=${screen}&embed=1" title=${title!}></iframe>`)
    }
  </div>`
}
