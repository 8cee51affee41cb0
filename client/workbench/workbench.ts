/** The workbench of everyone who leads: what waits, the ways into every module, and what the records count up to. */
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { button } from '../kit/buttons'
import { today } from '../kit/dates'
import { fmt, kpi, kpis } from '../kit/figures'
import { card, page, type View } from '../kit/page'
import { tiles } from '../kit/rows'
import { companyName, isIsvOwner, meName, myIndustry } from '../shell/company'
import { isDemoCo } from '../shell/storage/lists'
import { may } from '../shell/may'
import { c, type PlainScreen, show } from '../shell/routing'
import { state } from '../shell/state'
import { fcApplyOrder, fcInitDrag, inOwnOrder } from './tile-order'
import { dashBanner, dashBnStart } from './banners'
import { reminders } from './briefing'
import { DASH, drawUpToDate } from './dashboard'
import { demoCharts, demoFigures } from './demo'
import { indCardsHTML } from './industry-cards'
import { placed, type Tile } from './layout'
import { shortcuts } from './shortcuts'
import './workbench.css'

const tile = (key: string, icon: string, label: string, screen: PlainScreen, module?: string): Tile => ({
  key,
  icon,
  label,
  screen,
  module,
})

const FUNCTIONS = [
  tile('crm', '👥', '客户管理', 'vCRM', 'crm'),
  tile('chain', '🔗', '业务全链路', 'vChain', 'chain'),
  tile('erp', '📋', 'ERP 业务', 'vErp', 'erp'),
  tile('oem', '🏭', 'OEM来料', 'vOEM', 'oem'),
  tile('store', '🏬', '门店版', 'vStore', 'store'),
  tile('shop', '🏪', '我的网店', 'vShop', 'shop'),
  tile('portal', '🌐', '客户门户', 'vPortal', 'crm'),
  tile('mes', '🏭', 'MES 生产', 'vMes', 'mes'),
  tile('wms', '📦', 'WMS 仓储', 'vWms', 'wms'),
  tile('park', '🌐', '智慧园区', 'vPark', 'park'),
  tile('meet', '🏛', '会议中心', 'vMeet'),
  tile('office', '🏢', '智能办公', 'vHome', 'office'),
  tile('hr', '👥', '智能人事', 'vHr'),
  tile('fin', '💰', '费控中心', 'vCost', 'fin'),
  tile('appr_doc', '✅', '审批中心', 'vNewDoc', 'appr'),
  tile('appr_todo', '📋', '待办中心', 'vTodo', 'appr'),
  tile('notice', '📢', '通知公告', 'vAnnList'),
  tile('chat', '💬', '员工社区', 'vCommunity', 'chat'),
  tile('worklog', '📝', '工作日志', 'vWorklog', 'dashboard'),
  tile('reports', '📤', '报表中心', 'vReports', 'report'),
  tile('oee', '📈', 'OEE 看板', 'vOEE', 'device'),
  tile('energy', '⚡', '能耗管理', 'vEnergy', 'device'),
  tile('aiqc', '🔍', 'AI 视觉质检', 'vAIQC', 'qc'),
]

/** Only for the administrators of a company that is a service provider. */
const PARTNER = tile('partner', '🤝', '服务商中心', 'vAgent')

/** Only for the administrators of the company that operates the platform. */
const OPERATOR = tile('isv', '🏦', '支付服务商', 'vISV')

const functions = () => [
  ...FUNCTIONS,
  ...(state.role === 'admin' && state.isAgent ? [PARTNER] : []),
  ...(isIsvOwner() ? [OPERATOR] : []),
]

const SELF_SERVICE = [
  tile('att', '⏰', '考勤打卡', 'vAtt'),
  tile('leave', '📝', '请假申请', 'vLeave'),
  tile('ot', '🌙', '加班申请', 'vOvertime'),
]

export function vDashboard(): Promise<void> {
  if (myIndustry() === 'shop') return show('vStoreDash')
  state.v = 'dashboard'
  return drawUpToDate(draw)
}

function draw() {
  const { layout, banners, figures } = DASH
  c(
    page(
      {
        title: `${greeting()}，${meName()}`,
        sub: `${today()} · ${companyName()}`,
        tools: may({ role: 'admin' }) ? button('编辑工作台', edit, 'small') : nothing,
      },
      dashBanner(banners),
      may({ role: 'admin' }) ? cockpit() : nothing,
      reminders(DASH.reminders),
      // Apart from each other: the user's own order belongs to the sections, not to the company's grid.
      keyed(!layout?.length, layout?.length ? companyGrid() : sections()),
      isDemoCo() ? demoFigures() : figures.length ? card('经营概览', kpis(figures.map(figure))) : nothing,
      isDemoCo() ? demoCharts() : nothing,
      shortcuts('快捷入口', [
        ['📋 订单中心', '查订单 / 报价', 'vErp', 'erp'],
        ['🏭 今日排产', '工单进度', 'vMes', 'mes'],
        ['📦 库存盘点', '库位状态', 'vWms', 'wms'],
        ['⚡ 能耗报表', '分项计量', 'vPark', 'park'],
        ['🏛 会议中心', '预约 · 设备控制', 'vMeet'],
      ]),
    ),
  )
  fcApplyOrder()
  fcInitDrag()
  dashBnStart(banners.length)
}

function sections() {
  return html`<div class="sections">
    ${indCardsHTML(DASH.industry)} ${card('功能中心', grid(functions(), true))}
    ${card('常用自助', grid(SELF_SERVICE))}
  </div>`
}

function companyGrid() {
  return card('', grid(placed(allTiles(), DASH.layout).filter(({ shown }) => shown)))
}

/** In the order in which the sections show them. */
function allTiles() {
  return [...inOwnOrder(functions()), ...SELF_SERVICE]
}

function grid(list: readonly Tile[], isMovable = false) {
  return tiles(
    list.map(({ key, screen, ...tile }) => ({
      ...tile,
      key: isMovable ? key : undefined,
      open: () => show(screen),
    })),
  )
}

async function edit() {
  const { dashEdit } = await import('./layout-editor')
  dashEdit(allTiles(), () => state.v === 'dashboard' && draw())
}

function cockpit() {
  return html`<button class="cockpit" data-perm="dashboard" @click=${() => show('vExecDash')}>
    <span><b>📊 管理层驾驶舱</b><small>领导视角 · 经营/生产/库存/数据安全 · 点击进入</small></span
    >›
  </button>`
}

function figure({ label, value, unit, note, warns }: (typeof DASH.figures)[number]): View {
  return kpi(label, fmt(value), unit, note, warns ? 'wn' : '')
}

function greeting(hour = new Date().getHours()) {
  if (hour < 5) return '夜深了'
  if (hour < 12) return '早上好'
  return hour < 18 ? '下午好' : '晚上好'
}
