/** The park's home: the ways into its screens, each with its figures of the moment. */
import { html, nothing } from 'lit-html'
import type { DataOf, Reply } from '../../api/contract'
import { isStopped } from '../../api/equipment/devices/rules'
import { PATROL_STATES, type PatrolState } from '../../api/equipment/states'
import { percent } from '../../api/money'
import { statesWith } from '../../api/states'
import { DEVICES } from '../equipment/devices/records'
import type { Colour } from '../kit/colours'
import { barRow, kpi, rateText, toned, row, rows, tapped } from '../kit/records'
import { card, page, type View } from '../kit/page'
import { loadLists } from '../shell/requests/mirrors'
import { apiGet } from '../shell/requests/rest'
import { c, here, show } from '../shell/routing/routing'
import { state } from '../shell/session/user'
import { isDemoCompany } from '../shell/storage/lists'
import { demoMark } from './park-screens'

/** Each is missing until its own reply has come. */
interface Figures {
  cameras?: DataOf<'GET /park/cam/stats'>
  access?: DataOf<'GET /park/access/stats'>
  fire?: DataOf<'GET /park/fire/stats'>
  patrols?: DataOf<'GET /patrol/today'>
  stoppedDevices?: number
}

const WAITING = '加载中'

export async function vPark() {
  const figures: Figures = {}
  const draw = () => c(parkPage(figures))
  async function fill<Name extends keyof Figures>(name: Name, request: Promise<Reply<Figures[Name]>>) {
    figures[name] = (await here(request)).data
    draw()
  }
  draw()
  await Promise.all([
    fill('cameras', apiGet('/park/cam/stats')),
    fill('access', apiGet('/park/access/stats')),
    fill('fire', apiGet('/park/fire/stats')),
    fill('patrols', apiGet('/patrol/today')),
    fill('stoppedDevices', countStoppedDevices()),
  ])
}

function parkPage({ cameras, access, fire, patrols, stoppedDevices }: Figures) {
  const [toAccess, toFire] = [() => show('vAccess'), () => show('vParkFire')]
  const passes = figure(access?.today, '人次')
  const demo = access ? demoMark(access) : nothing
  const fireOnline = way(
    '消防设备在线',
    toFire,
    figure(fire && rateText(percent(fire.online, fire.total), fire.total)),
    line(
      fire &&
        `共 ${fire.total} 台 · ${fire.pending} 条待处置${fire.critical ? ` · ${fire.critical} 条紧急` : ''}`,
    ),
  )
  const passages = way(
    html`门禁通行（今日）${demo}`,
    toAccess,
    passes,
    line(`${access ? `员工通行 ${access.today} 次 · 访客 ${access.inFactory} 人在厂` : WAITING} →`),
  )
  const fireLink = way(
    '消防联动',
    toFire,
    fire ? fireState(fire) : figure(undefined),
    line(fire && `设备 ${fire.total} 台 · 告警 ${fire.alarming} 台 · 待处置 ${fire.pending} 条`),
  )
  return page(
    { title: '智慧园区', sub: '安防 · 能耗 · 车辆 · 门禁 · 设备' },
    side(
      patrolWay(patrols),
      equipmentWay(stoppedDevices),
      way(
        '📹 视频监控',
        () => show('vParkCam'),
        figure(cameras?.online, '路在线'),
        line(
          cameras &&
            `共 ${cameras.total} 台 · ${cameras.ai} 台 AI${cameras.alarms ? ` · ${cameras.alarms} 条告警` : ''}`,
        ),
      ),
      way('🔥 消防管理', toFire, line('设备台账 · 实时监测 · 预警 · 控制')),
      way(
        html`🚪 门禁通行 ${demo}`,
        toAccess,
        passes,
        line(access && `${access.inFactory} 人在厂访客 · ${access.doors} 个门禁点`),
      ),
    ),
    isDemoCompany()
      ? [demonstration(fireOnline), side(passages, fireLink)]
      : side(fireOnline, passages, fireLink),
  )
}

function patrolWay(patrols: Figures['patrols']) {
  const count = (states: PatrolState[]) => patrols?.tasks.filter(({ st }) => states.includes(st)).length
  const abnormal = count(['异常'])
  return way(
    '🧭 日常巡检',
    () => show('vInspect'),
    waiting(count(statesWith(PATROL_STATES, 'open')), ' 项待巡检', 'amber'),
    html`<p>${toned(abnormal ?? '—', abnormal ? 'red' : undefined)} 项异常</p>`,
  )
}

/** A park from which no device reports is not known to be in order. */
function fireState({ total, online, alarming, pending }: NonNullable<Figures['fire']>) {
  if (alarming + pending > 0) return figure('有告警')
  if (!online)
    return html`<strong class="toned ${total ? 'amber' : 'gray'}">${total ? '无设备在线' : '未接入'}</strong>`
  return html`<strong class="toned green">正常</strong>`
}

function equipmentWay(stopped: Figures['stoppedDevices']) {
  if (state.role === 'staff') return nothing
  return way(
    '🏭 生产设备管理',
    () => show('vEquipHome'),
    waiting(stopped, ' 台异常', 'red'),
    line('台账/点检/保养/报修'),
  )
}

async function countStoppedDevices(): Promise<Reply<number>> {
  const reply = await loadLists(DEVICES)
  return reply.ok ? { ok: true, data: DEVICES.filter(isStopped).length } : reply
}

/** Energy, vehicles and safety alerts are invented, so only the demonstration company shows them. */
function demonstration(fireOnline: View) {
  const uses = [
    ['印刷', 38],
    ['烘干', 16],
    ['空调', 22],
    ['照明', 6],
  ] as const
  return [
    side(
      kpi('本月能耗', 86.4, '万kWh', '环比 -11%'),
      kpi('在场车辆', 17, '台', '装卸区 3 台排队'),
      fireOnline,
    ),
    card(
      '能耗分项（本月 万kWh）',
      uses.map(([label, value]) => barRow(label, value, 60)),
    ),
    side(
      kpi('节能收益', '-11%', '', '本月省约 10.5 万元电费'),
      kpi('车辆预约', 'V-037 装货中', '', '今日 12 台装卸'),
    ),
    card(
      '安全监控',
      rows([
        row({
          title: '📹 纸张仓库 · 温升预警（已处理）',
          text: '14:02 3# 堆垛温度 +4℃ · 已通知当班',
        }),
        row({ title: '🚗 东门 · 车辆滞留', text: '13:47 排队超 15 分钟 · 已调度至 B 区' }),
      ]),
    ),
  ]
}

function side(...cards: View[]) {
  return html`<div class="park-ways">${cards}</div>`
}

function way(label: View, open: () => unknown, ...content: View[]) {
  return html`<button class="kpi park-card" @click=${tapped(open)}>
    <span class="label">${label}</span>${content}
  </button>`
}

function figure(value: View, unit = '') {
  return html`<strong class=${value ? '' : 'toned gray'}>${value ?? '—'}<small>${unit}</small></strong>`
}

/** What waits for somebody stands out; nothing waiting doesn't. */
const waiting = (count: number | undefined, about: string, colour: Colour) =>
  figure(count ? toned(count, colour) : count, about)

function line(text = WAITING) {
  return html`<p>${text}</p>`
}
