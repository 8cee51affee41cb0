/** The workbench of everyone who leads: what waits, the ways into every module, and what the records count up to. */
import { RUNS_COMPANY } from '../../api/rights'
import { keyed } from 'lit-html/directives/keyed.js'
import { html, button, card, panel, type View, note, stack } from '../kit/page'
import { today } from '../kit/dates'
import { entrances, fmt, kpi, kpis, row, rows, tiles } from '../kit/records'
import { companyName, myName, myIndustry, may, state } from '../shell/session/user'
import { isDemoCompany, onReload } from '../shell/storage/lists'
import { drawPage, show, to } from '../shell/routing/routing'
import { applyOwnOrder, inOwnOrder } from './layout/tile-order'
import { bannersView, startBanners } from './layout/banners'
import { reminders } from './briefing'
import { DASHBOARD, drawUpToDate } from './dashboard'
import { demoCharts, demoFigures } from './demo'
import { industryCards } from './layout/industry-cards'
import { placed, type Tile } from './layout/layout'
import { functions, tile } from './functions'
import { apiGet, settled } from '../shell/requests/rest'
import './workbench.css'

const SELF_SERVICE = [
  tile('att', '⏰', '考勤打卡', 'vAtt'),
  tile('leave', '📝', '请假申请', 'vLeave'),
  tile('ot', '🌙', '加班申请', 'vOvertime'),
]

export function vDashboard(): Promise<void> {
  if (state.role === 'staff') return show('vMytask')
  if (myIndustry() === 'shop') return show('vStoreDash')
  return drawUpToDate(draw, loadFirstStep)
}

function draw() {
  const { layout, banners, figures } = DASHBOARD
  drawPage(
    {
      title: `${greeting()}，${myName()}`,
      sub: `${today()} · ${companyName()}`,
      tools: may(RUNS_COMPANY) && button('编辑工作台', edit, 'small'),
    },
    bannersView(banners),
    firstStep(),
    may({ role: 'admin', module: 'dashboard' }) && cockpit(),
    reminders(DASHBOARD.reminders),
    // Apart from each other: the user's own order belongs to the sections, not to the company's grid.
    keyed(!layout?.length, layout?.length ? companyGrid() : sections()),
    isDemoCompany() ? demoFigures() : figures.length > 0 && card('经营概览', kpis(figures.map(figure))),
    isDemoCompany() && demoCharts(),
    card(
      '快捷入口',
      entrances(
        ['📋', '订单中心', '查订单 / 报价', to('vErp')],
        ['🏭', '今日排产', '工单进度', to('vMes')],
        ['📦', '库存盘点', '库位状态', to('vWms')],
        ['⚡', '能耗报表', '分项计量', to('vPark')],
        ['🏛', '会议中心', '预约 · 设备控制', to('vMeet')],
      ),
    ),
  )
  applyOwnOrder()
  // Nobody moves a tile before seeing it.
  void import('./layout/tile-moves').then(({ letTilesMove }) => letTilesMove())
  startBanners(banners.length)
}

function sections() {
  return html`<div class="sections">
    ${industryCards(DASHBOARD.industry)} ${card('功能中心', grid(functions(), true))}
    ${card('常用自助', grid(SELF_SERVICE))}
  </div>`
}

function companyGrid() {
  return panel(grid(placed(allTiles(), DASHBOARD.layout).filter(({ shown }) => shown)))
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
  const { editLayout: dashEdit } = await import('./layout/layout-editor')
  dashEdit(allTiles())
}

function cockpit() {
  const text = '领导视角 · 经营/生产/库存/数据安全 · 点击进入'
  return rows([row({ title: '📊 管理层驾驶舱', text, open: to('vExecDash') })])
}

function figure({ label, value, unit, note, warns }: (typeof DASHBOARD.figures)[number]): View {
  return kpi(label, fmt(value), unit, note, warns ? 'wn' : '')
}

function greeting(hour = new Date().getHours()) {
  if (hour < 5) return '夜深了'
  if (hour < 12) return '早上好'
  return hour < 18 ? '下午好' : '晚上好'
}

/** Where the owner of a company begins that has no work yet: with the set-up, if they put it off, then with an order. */
let isSetUp: boolean | undefined
onReload(() => (isSetUp = undefined))

/** The figures begin with the company's people; further ones come with its first orders, goods and devices. */
const hasWork = () => DASHBOARD.figures.length > 1

async function loadFirstStep() {
  if (isSetUp || hasWork() || !may(RUNS_COMPANY)) return
  const reply = await settled(apiGet('/cost/config'))
  if (reply.ok) isSetUp = reply.data.config.wizard_done
}

function firstStep(): View {
  if (isSetUp === undefined || !DASHBOARD.figures.length || hasWork()) return undefined
  const [text, next] = isSetUp
    ? ['录入第一张订单，就能安排生产和发货。', button('＋ 新建销售订单', to('vChain', 'so'), 'main')]
    : [
        '先设好成本核算：选行业，核对主生产线和它的工序，约需两分钟。',
        button('开始设置', to('vInitWiz', true), 'main'),
      ]
  return card('从这里开始', stack(note(text), next))
}
