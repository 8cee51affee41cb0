/** 智能办公设备: the devices with their scenes, and the tabs for assets, the board and work orders. */
import './office.css'
import type { OfficeDevice, Scene } from '../../../api/park/office'
import { html, adding, button, link, card, panel, empty, heading, loading, toast, ways } from '../../kit/page'
import { asOptions, chips, tabs } from '../../kit/choices'
import { kpi, kpisInLine, row, rows, tiles } from '../../kit/records'
import { begunBy, may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { assetsView, boardView } from './assets'
import { deviceCard } from './cards'
import { deviceGrid } from './controls'
import { editDevice } from './device-form'
import { openSettings } from './integrations'
import { showLog } from './log'
import { ticketsView } from './tickets'
import { skipped } from '../park-screens'

type Tab = 'dev' | 'asset' | 'board' | 'ticket'
type Scope = 'all' | 'mine'

const ALL_ROOMS = '全部'
const TABS = [
  ['dev', '📱 设备'],
  ['asset', '📋 台账'],
  ['board', '📊 看板'],
  ['ticket', '🔧 工单'],
] as const
/**
 * Shown in place of a tab whose data isn't there yet. The devices tab has none, because its data
 * is loaded along with any tab.
 */
const WAITING = { dev: '', asset: '加载设备台账…', board: '加载看板…', ticket: '加载工单…' }

/**
 * These three live outside the screen, so they outlast a redraw and a visit elsewhere. Both the
 * requests and the drawing read them.
 */
let openTab: Tab = 'dev'
let chosenScope: Scope = 'all'
let chosenRoom = ALL_ROOMS

export const vOfficeAssets = () => vHome('asset')

/** It opens on the devices of a scope or on another tab, or as it was left. */
export function vHome(at?: Scope | 'ticket' | 'asset') {
  // A tab given by name leaves scope and room as they were. A scope opens the devices tab and also
  // resets the room, so that the list isn't narrowed by an earlier choice.
  if (at === 'ticket' || at === 'asset') openTab = at
  else if (at) [openTab, chosenScope, chosenRoom] = ['dev', at, ALL_ROOMS]
  // Without `office.view` only the devices and the work orders are open.
  const isOpen = (tab: Tab) => may('office.view') || tab === 'dev' || tab === 'ticket'
  // The tab may have been asked for by `vOfficeAssets` or remembered from before, so it is checked
  // here too and not just left out of the tab bar. This has to precede `load`, which would
  // otherwise request the data of a closed tab.
  if (!isOpen(openTab)) openTab = 'dev'
  return service({
    head: { title: '🏢 智能办公设备', sub: '照明 · 面板 · 窗帘 · 空调 · 插座 · 台账 · 工单' },
    waiting: '正在读取设备…',
    // Devices are needed on every tab for the figures at the top; ledger, board and tickets are
    // requested only for their own tab. The order must match the destructuring in `content`, so a
    // skipped request still holds its position.
    load: () =>
      together(
        apiGet(`/home/devices?scope=${chosenScope}`),
        apiGet('/home/scenes'),
        openTab === 'asset' ? apiGet('/home/assets') : skipped,
        openTab === 'board' ? apiGet('/home/board') : skipped,
        openTab === 'ticket' ? apiGet('/home/tickets?status=all') : skipped,
        openTab === 'ticket' ? apiGet('/home/ticket/stats') : skipped,
      ),
    // The inner function can draw again from the same answers, and reads the chosen tab and room
    // anew each time.
    content:
      ([devices, scenes, ledger, board, tickets, counts]) =>
      () => {
        // The tab has to be set before the redraw, because `load` picks its requests by `openTab`.
        // The board receives this function as well, so it can lead to other tabs.
        const choose = (tab: Tab) => ((openTab = tab), redraw())
        // A view whose data was skipped comes out as undefined, and the `??` below then shows the
        // waiting text. They are functions so that only the open tab's view is built.
        const views = {
          dev: () => devicesView(devices, scenes),
          asset: () => ledger && assetsView(ledger),
          board: () => board && boardView(board, choose),
          ticket: () => tickets && counts && ticketsView(tickets, counts, devices),
        }
        return [
          kpisInLine(
            kpi('设备总数', devices.length, '', '全部在册'),
            kpi('开启中', devices.filter(({ state }) => state.on).length, '', '正在运行', 'ok'),
            kpi('我的设备', countBound(devices), '', '个人专属'),
          ),
          tabs(
            TABS.filter(([key]) => isOpen(key)),
            openTab,
            choose,
          ),
          views[openTab]() ?? loading(WAITING[openTab]),
        ]
      },
  })
}

/**
 * An `owner_id` above 0 marks a device bound to a person: owners 0, 7 and 9 count as 2.
 */
const countBound = (devices: OfficeDevice[]) => devices.filter(({ owner_id }) => owner_id > 0).length

function devicesView(devices: OfficeDevice[], scenes: Scene[]) {
  // The set drops repeated rooms and keeps the order of first appearance, with the entry for all
  // rooms in front. Devices in A, B and A give `全部`, A, B.
  const rooms = [...new Set([ALL_ROOMS, ...devices.map(({ room }) => room)])]
  const listed = devices.filter(({ room }) => chosenRoom === ALL_ROOMS || room === chosenRoom)
  const scopes = [
    ['all', '全部设备'],
    ['mine', `我的设备（${countBound(devices)}）`],
  ] as const
  // A device added while the personal scope is chosen becomes a personal one. Changing the scope
  // needs a redraw, since the scope is part of the request; changing the room only filters devices
  // already loaded.
  return html`${may('office.edit') && adding('＋ 添加设备', () => editDevice(undefined, chosenScope === 'mine'))}
  ${chips(scopes, chosenScope, (scope) => ((chosenScope = scope), redraw()))}
  ${ways(
    may({ role: 'admin', module: 'office', edit: true }) && button('⚙ 接入设置', openSettings),
    button('📋 日志', showLog),
  )}
  ${!!(scenes.length && may('office.view')) && card('场景', tiles(scenes.map(({ id, name, icon }) => ({ icon: icon || '🏢', label: name, open: () => runScene(id) }))))}
  ${
    devices.length
      ? html`${chips(asOptions(rooms), chosenRoom, (room) => (chosenRoom = room))}
        ${heading(`${chosenRoom}（${listed.length}）`)} ${deviceGrid(listed, deviceCard)}`
      : panel(noDevices())
  }
  ${rows([
    row({
      icon: '📖',
      title: '配置向导与知识库',
      text: '不知道怎么接？选设备看步骤，常见问题一次说清',
      open: () => void open('/factory/home-guide.html', '_blank', 'noopener'),
    }),
  ])}`
}

/**
 * An empty personal list says nothing about the company's devices, so it gets its own text and no
 * offer of demo devices.
 */
function noDevices() {
  if (chosenScope === 'mine')
    return empty(
      html`<b>你还没有个人设备</b>
        ${begunBy('office.edit', html`<p>点「＋ 添加设备」绑定自己的台灯、插座等</p>`)}`,
      undefined,
      '💡',
    )
  const homeDemo = () => saved(apiPost('/home/demo'), { done: '已生成演示设备' })
  // The settings are mentioned under the same condition as their button is shown, so nobody is
  // sent to a button they don't have.
  const settings = may({ role: 'admin', module: 'office', edit: true }) ? '或「⚙ 接入设置」' : ''
  return empty(
    html`<b>还没有智能办公设备</b>
      ${begunBy('office.edit', html`<p>点「＋ 添加设备」${settings}对接涂鸦云 / Home Assistant / MQTT</p>`)}`,
    may('office.edit') && link('🧪 生成演示设备', homeDemo),
    '💡',
  )
}

function runScene(id: number) {
  return saved(apiPost('/home/scene/run', { id }), {
    // A warning is appended to the message and turns the toast into one that isn't a success. The
    // redraw follows because the scene may have changed the state of several devices; as the last
    // part of the comma expression it is also what is returned.
    next: ({ count, warn }) => (
      toast(`场景已执行（${count} 个设备）${warn ? `，${warn}` : ''}`, !warn),
      redraw()
    ),
  })
}
