/** The workbench: where each role lands, and the ways from there into every module. */
import { html } from 'lit-html'
import { today } from '../kit/dates'
import { card, page } from '../kit/page'
import { companyName } from '../shell/frame'
import { c, type ScreenName, show } from '../shell/routing'
import { state } from '../shell/state'

type Tile = [key: string, icon: string, label: string, screen: ScreenName, module?: string]

const FUNCTIONS: Tile[] = [
  ['crm', '🤝', '客户管理', 'vCRM', 'crm'],
  ['chain', '🔗', '业务全链路', 'vChain', 'chain'],
  ['erp', '📦', 'ERP 业务', 'vErp', 'erp'],
  ['oem', '🧵', 'OEM来料', 'vOem', 'oem'],
  ['store', '🏪', '门店版', 'vStore', 'store'],
  ['shop', '🛍️', '我的网店', 'vShop', 'shop'],
  ['mes', '🏭', 'MES 生产', 'vMes', 'mes'],
  ['wms', '🏬', 'WMS 仓储', 'vWms', 'wms'],
  ['park', '🏢', '智慧园区', 'vPark', 'park'],
  ['office', '💡', '智能办公', 'vHome', 'office'],
  ['fin', '🧮', '费控中心', 'vCost', 'fin'],
  ['appr', '🧾', '审批中心', 'vApprovalCenter', 'appr'],
  ['todo', '📋', '待办中心', 'vTodo', 'appr'],
  ['meet', '📅', '会议中心', 'vMeet'],
  ['hr', '👥', '智能人事', 'vHr'],
  ['notice', '📢', '通知公告', 'vNotices'],
  ['community', '💬', '员工社区', 'vCommunity', 'chat'],
  ['log', '📝', '工作日志', 'vWorkLog', 'dashboard'],
  ['report', '📊', '报表中心', 'vRepCenter', 'report'],
  ['att', '⏱️', '考勤打卡', 'vAtt'],
  ['leave', '🏖️', '请假申请', 'vLeave'],
  ['ot', '🌙', '加班申请', 'vOvertime'],
]

const STAFF_FUNCTIONS: Tile[] = [
  ['report', '🏭', '生产报工', 'vReport'],
  ['scan', '📷', '扫一扫', 'vScan'],
  ['att', '⏱️', '考勤打卡', 'vAtt'],
  ['leave', '🏖️', '请假申请', 'vLeave'],
  ['ot', '🌙', '加班申请', 'vOvertime'],
  ['salary', '💴', '工资条', 'vSalary'],
  ['inspect', '🔍', '日常巡检', 'vInspect'],
  ['notice', '📢', '通知公告', 'vNotices'],
]

export function vDashboard() {
  state.v = 'dashboard'
  draw('功能中心', FUNCTIONS)
}

export function vMytask() {
  state.v = 'mytask'
  draw('我的工作', STAFF_FUNCTIONS)
}

function draw(title: string, tiles: Tile[]) {
  c(
    page(
      { title: `${greeting()}，${state.user}`, sub: `${today()} · ${companyName()}` },
      card(title, tileGrid(tiles)),
    ),
  )
}

function tileGrid(tiles: Tile[]) {
  return html`<div class="tiles">
    ${tiles.map(
      ([key, icon, label, screen, module]) =>
        html`<button class="tile" data-key=${key} data-perm=${module ?? ''} @click=${() => show(screen)}>
          <span>${icon}</span>${label}
        </button>`,
    )}
  </div>`
}

function greeting(hour = new Date().getHours()) {
  if (hour < 5) return '夜深了'
  if (hour < 12) return '早上好'
  return hour < 18 ? '下午好' : '晚上好'
}
