/** Fire safety: the figures, four tabs, and the refresh of the two that show the devices' state. */
import type { FireDevice, FireList } from '../../../api/park/fire'
import { tabs } from '../../kit/choices'
import { kpi, kpis } from '../../kit/records'
import { type View, loading } from '../../kit/page'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { leaving, newest, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { demoNotice, toPark, skipped } from '../park-screens'
import { alarmsTab } from './alarms'
import { controlTab } from './control'
import { devicesTab } from './devices'
import { rulesTab } from './rules'

/**
 * Loads the fire devices and shows them under four tabs, fetching alarms or rules only when their
 * tab is open. A timer asks for the device list again while the device or control tab is open, and
 * its result replaces the loaded list until the next full load. The open tab is kept at module
 * level, so it outlives a single visit to the screen.
 */
const TABS = [
  ['dev', '设备总览'],
  ['alm', '告警处置'],
  ['ctrl', '控制中心'],
  ['rule', '预警规则'],
] as const
type Tab = (typeof TABS)[number][0]

const REFRESH = 8000

let openTab: Tab = 'dev'

export function vParkFire(tab = openTab) {
  openTab = tab
  /** What the last refresh brought. The figures at the head stay those of the last full load. */
  let refreshed: FireDevice[] | undefined
  // Numbers the full loads. If a refresh starts during load 1 and load 2 begins before its reply,
  // 1 no longer equals 2 and the older devices are dropped.
  let loads = 0
  const timer = setInterval(async () => {
    if (openTab !== 'dev' && openTab !== 'ctrl') return
    const mine = loads
    // The request is given up after the same 8000 ms as the interval, so slow ones don't pile up.
    const reply = await newest('fire refresh', apiGet('/park/fire/list', AbortSignal.timeout(REFRESH)))
    // A failed refresh keeps the devices of the one before it.
    if (mine === loads) refreshed = reply.data?.list ?? refreshed
  }, REFRESH)
  // Without this the timer would go on asking after the screen is left.
  leaving(() => clearInterval(timer))

  return service({
    head: { back: toPark(), title: '🔥 消防管理', sub: '设备台账 · 实时监测 · 预警联动 · 远程控制' },
    load() {
      loads++
      refreshed = undefined
      return together(
        apiGet('/park/fire/list'),
        openTab === 'alm' ? apiGet('/park/fire/alarms') : skipped,
        openTab === 'rule' ? apiGet('/park/fire/rules') : skipped,
      )
    },
    content:
      ([loaded, alarms, rules]) =>
      () => {
        const devices = refreshed ?? loaded.list
        // The views are functions so that only the open tab is built. Alarms or rules that were
        // skipped give no view, and loading() stands in for it.
        const views: Record<Tab, () => View> = {
          dev: () => devicesTab(devices),
          alm: () => alarms && alarmsTab(alarms),
          ctrl: () => controlTab(devices),
          rule: () => rules && rulesTab(rules.list),
        }
        return [
          figures(loaded),
          demoNotice(
            devices.some(({ demo }) => demo),
            '标有「演示」的设备是模拟的，它们的告警不会通知任何人。',
            () => saved(apiPost('/park/fire/demo/clear'), { done: '已清除' }),
          ),
          tabs(TABS, openTab, (tab) => ((openTab = tab), redraw())),
          views[openTab]() ?? loading(),
        ]
      },
  })
}

function figures({ list, pending }: FireList) {
  const alarming = list.filter(({ status }) => status === 2).length
  return kpis(
    kpi('消防设备', list.length, '台', '已接入'),
    kpi('在线', list.filter(({ online }) => online).length, '台', '实时上报'),
    kpi('告警中', alarming, '台', '需处置', alarming ? 'wn' : ''),
    kpi('待处置', pending, '条', '预警工单', pending ? 'wn' : ''),
  )
}
