/** The home of the production equipment, with its ledger. */
import type { Device, Repair } from '../../../api/equipment/devices/records'
import {
  DEVICE_CATEGORIES,
  isDue,
  isStopped,
  isUnchecked,
  isUsable,
  planStatus,
} from '../../../api/equipment/devices/rules'
import { inLargeUnit, roughYuan } from '../../../api/money'
import { html, adding, button, link, links, step, ways, callout, card, notes } from '../../kit/page'
import { chips } from '../../kit/choices'
import { fmt, kpi, kpis, tag, row, rows, tiles, kpiWay } from '../../kit/records'
import { table } from '../../kit/table'
import { LINES } from '../../production/structure/records'
import { begunBy, may } from '../../shell/session/user'
import { ready } from '../../shell/requests/service'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { simulated } from '../../shell/session/simulated'
import { onReload } from '../../shell/storage/lists'
import { exportLedger, printLedger } from './reports/exports'
import { meanUtilisation, powerOf, valueOf } from './figures'
import { wayToRepair } from './device-notes'
import { deviceTag, utilisation } from './tags'
import {
  brandAndModel,
  categories,
  categoryName,
  deviceName,
  DEVICES,
  lineName,
  loadOpenRepairs,
  MAINTENANCE_PLANS,
} from './records'

/**
 * Shares `shownCategory` with the real categories, so it must differ from each of them and from
 * the empty string, which stands for no filter.
 */
const ONLY_STOPPED = '*异常'
/** What the ledger's table shows: a category, the stopped devices, or all of them. */
let shownCategory = ''
// The filter is kept in the module and so outlives a redraw of the page. It has to be cleared by
// hand when the lists are loaded afresh.
onReload(() => (shownCategory = ''))

/**
 * Fetched by vEquipHome and kept here, so that a change of filter can redraw the page without
 * another request. The orders are as old as the last visit to this screen.
 */
let openRepairs: Repair[] = []

/**
 * The lists have to be there before drawHome runs, because it reads them without waiting. The open
 * repairs are the first result that `ready` gives back for the requests after the lists.
 */
export async function vEquipHome() {
  ;[openRepairs] = await ready([DEVICES, MAINTENANCE_PLANS, LINES], loadOpenRepairs())
  drawHome()
}

/**
 * Takes a category, ONLY_STOPPED or the empty string for all devices, and draws the whole page
 * again, since the chips, the table and the figures are built together.
 */
function chooseCategory(filter: string) {
  shownCategory = filter
  drawHome()
}

/**
 * Works from the loaded lists and `openRepairs` alone and fetches nothing, so vEquipHome has to
 * have run before. The stopped and unchecked devices and the due plans are picked out once and
 * feed both the alerts and the counts, which therefore agree with each other.
 */
function drawHome() {
  const stopped = DEVICES.filter(isStopped)
  const unchecked = DEVICES.filter(isUnchecked)
  // `due` is a list of plans, because each gets its own alert, while `open` is just a count.
  const [due, open] = [MAINTENANCE_PLANS.filter(isDue), openRepairs.length]
  const alerts = [
    ...stopped.map(({ id, name, st }) =>
      row({ title: `⚠ ${name} · ${st}`, edge: 'red', open: () => show('vEquipDetail', id) }),
    ),
    ...unchecked.map(({ id, name }) =>
      row({ title: `🔍 ${name} 待点检`, edge: 'amber', open: () => show('vDevCheck', id) }),
    ),
    ...due.map((plan) =>
      row({
        title: `🗓 ${deviceName(plan)} 保养${planStatus(plan)}`,
        edge: 'amber',
        open: () => show('vMaintPlans'),
      }),
    ),
  ]
  drawPage(
    {
      back: backTo('返回园区', 'vPark'),
      title: '🏭 生产设备管理',
      sub: '台账 · 状态 · 点检 · 保养 · 报修 · 能耗 · OEE',
    },
    kpis(
      kpi('设备总数', DEVICES.length, '台', '在册设备'),
      kpi('运行/待机', DEVICES.filter(isUsable).length, '台', '可用设备'),
      kpi('设备待检', unchecked.length, '台', '待点检', unchecked.length ? 'wn' : ''),
      kpi('故障/维修', stopped.length, '台', '停机设备', stopped.length ? 'dn' : ''),
    ),
    card('异常提醒', alerts.length ? rows(alerts) : callout('✅ 设备状态正常，无异常', 'green')),
    card('设备台账', [filters(), ledger()]),
    may('device.edit') && adding('＋ 新增设备', to('vEquipNew')),
    ways(
      button('🏷 设备二维码', () => show('vEquipQR')),
      button('⬇ 导出台账', exportLedger),
      button('🖨 打印台账', printLedger),
    ),
    kpis(
      kpi('平均稼动率', simulated(`${meanUtilisation(DEVICES)}%`), '', '可用设备'),
      kpi('待办保养', due.length, '项', '逾期/临期', due.length ? 'wn' : ''),
      kpi('在修工单', open, '单', '未闭环', open ? 'wn' : ''),
      kpi('设备总值', ...inLargeUnit(valueOf(DEVICES)), '全厂资产'),
      kpi('装机功率', fmt(powerOf(DEVICES)), 'kW', '全厂合计'),
    ),
    DEVICES.length > 0 && card('按设备分类', kpis(categories().map(categoryCard))),
    rows([
      row({
        title: '📺 设备状态看板',
        text: '全厂设备状态 · 分类稼动 · 停机统计',
        open: () => show('vEquipBoard'),
      }),
    ]),
    card('功能中心', functions()),
    notes(
      '设备状态：运行 / 待机 / 待检 / 故障 / 维修中 / 停用',
      '点检异常或扫码报修后设备自动转「故障」，产线联动停机维护',
      '修复后自动登记为「运行」，可在设备详情手动切换',
    ),
  )
}

function categoryCard({ cat, devices }: { cat: string; devices: Device[] }) {
  // Sets the filter without toggling it: a second tap on the card keeps the category, whereas a
  // second tap on its chip clears it.
  const choose = () => {
    // Redraws before the filters are looked up. An element found earlier could belong to the page
    // that is being replaced.
    chooseCategory(cat)
    // The table that the tap has filtered stands far above.
    document.querySelector('#devFilters')?.scrollIntoView({ block: 'center' })
  }
  return kpiWay(
    choose,
    categoryName({ cat }),
    devices.length,
    '台',
    `可用 ${devices.filter(isUsable).length} 台`,
  )
}

/**
 * `to` returns a handler for the tap, while `show` goes to the screen at once. That is why `to`
 * stands here bare, and `show` is wrapped in a function elsewhere.
 */
function functions() {
  return tiles([
    { icon: '🔍', label: '点检与报修', open: to('vDevices') },
    { icon: '🗓', label: '保养计划', open: to('vMaintPlans') },
    { icon: '📊', label: 'OEE 效率', open: to('vOEE') },
    { icon: '⚡', label: '设备能耗', open: to('vEquipEnergy') },
    { icon: '📦', label: '维修备件', open: to('vSpares') },
    { icon: '🏷', label: '设备二维码', open: to('vEquipQR') },
    { icon: '＋', label: '新增设备', open: to('vEquipNew') },
    { icon: '📚', label: '故障知识库', open: to('vFaultKB') },
    { icon: '🛠', label: '维修统计', open: to('vRepairStats') },
    { icon: '💰', label: '保养成本', open: to('vMaintStats') },
    { icon: '📊', label: '资产报表', open: to('vAssetRpt') },
  ])
}

function filters() {
  const choices: [string, string][] = [
    ...DEVICE_CATEGORIES.map((cat): [string, string] => [cat, categoryName({ cat })]),
    [ONLY_STOPPED, '⚠ 仅异常'],
  ]
  // The id is what categoryCard scrolls to, so the two have to change together. Tapping the chosen
  // chip again passes the empty string, which brings back all devices.
  return html`<div id="devFilters">
    ${chips(choices, shownCategory, (filter) => chooseCategory(filter === shownCategory ? '' : filter))}
  </div>`
}

function ledger() {
  // ONLY_STOPPED is tested first, as it would otherwise be compared with the devices' categories
  // and match none. An empty filter lets every device pass, whatever its category or status.
  const passes = (device: Device) =>
    shownCategory === ONLY_STOPPED ? isStopped(device) : !shownCategory || device.cat === shownCategory
  // An empty table has two meanings: with devices in the ledger the filter has left none, and
  // without any the user is pointed to entering the first one.
  return table(
    DEVICES.filter(passes),
    [
      ['编号', ({ id }) => id],
      ['设备', ({ id, name }) => link(name, () => show('vEquipDetail', id)), 'name'],
      ['分类', categoryName],
      ['型号', brandAndModel],
      ['功率', ({ kw }) => `${kw}kW`, 'n'],
      ['价值', ({ val }) => (val ? roughYuan(val) : ''), 'n'],
      ['工序', ({ step }) => step],
      ['产线', lineName],
      ['稼动', utilisation, 'n'],
      [
        '状态',
        ({ st, disposal }) =>
          disposal ? tag(disposal, disposal === '报废' ? 'red' : 'gray') : deviceTag(st),
      ],
      [
        '操作',
        (device) => {
          const { id } = device
          // Found only for a stopped device with an open repair, and then it leads to that repair.
          // A stopped device without one has the step for reporting a fault stressed instead, so
          // the two don't compete.
          const toRepair = wayToRepair(device, openRepairs)
          return links(
            isUnchecked(device) && step('点检', () => show('vDevCheck', id), true),
            toRepair,
            step('报修', () => show('vDevFix', id), isStopped(device) && !toRepair),
            may('device.edit') && link('编辑', () => show('vEquipEdit', id)),
          )
        },
      ],
    ],
    { none: DEVICES.length ? '没有符合筛选的设备' : ['还没有登记设备', begunBy('device.edit')] },
  )
}
