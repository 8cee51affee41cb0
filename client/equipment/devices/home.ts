/** The home of the production equipment, and the board of its statuses. */
import { html, nothing } from 'lit-html'
import type { Device } from '../../../api/equipment/devices/records'
import {
  DEV_CATS,
  devOk,
  isDue,
  isStopped,
  isUnchecked,
  planStatus,
} from '../../../api/equipment/devices/rules'
import { DEVICE_STATES, DEVICE_STATUSES } from '../../../api/equipment/states'
import { sum } from '../../../api/money'
import { actions, button, link, links } from '../../kit/buttons'
import { chips } from '../../kit/choices'
import { barRow, fmt, kpi, kpis, tag, toned } from '../../kit/figures'
import { callout, card, empty, notes, page } from '../../kit/page'
import { row, rows, tiles } from '../../kit/rows'
import { table } from '../../kit/table'
import { ifMay, may } from '../../shell/may'
import { ready } from '../../shell/ready'
import { c, show } from '../../shell/routing'
import { simulated } from '../../shell/simulated'
import { state } from '../../shell/state'
import { isDemoCo, onReload } from '../../shell/storage/lists'
import { bars, toPark } from '../pieces'
import { vEquipExportCSV, vEquipPrint } from './exports'
import { meanUtilisation, powerOf, valueOf, wan } from './figures'
import { toHome } from './pieces'
import { devStTag, utilisation } from './tags'
import { brandAndModel, categories, catName, deviceName, DEVICES, MAINT, countOpenRepairs } from './records'

const ONLY_STOPPED = '*异常'
/** What the ledger's table shows: a category, the stopped devices, or all of them. */
let _devCatF = ''
onReload(() => (_devCatF = ''))

let openRepairs = 0

export async function vEquipHome() {
  state.v = 'equiphome'
  openRepairs = sum(await ready([DEVICES, MAINT], ...countOpenRepairs()))
  drawHome()
}

function vEquipCat(filter: string) {
  _devCatF = filter
  drawHome()
}

function drawHome() {
  const stopped = DEVICES.filter(isStopped)
  const unchecked = DEVICES.filter((device) => isUnchecked(device)).length
  const [due, open] = [MAINT.filter(isDue), openRepairs]
  const alerts = [
    ...stopped.map(({ id, name, st }) =>
      row({ title: `⚠ ${name} · ${st}`, edge: 'red', open: () => show('vEquipDetail', id) }),
    ),
    ...due.map((plan) =>
      row({
        title: `🗓 ${deviceName(plan)} 保养${planStatus(plan)}`,
        edge: 'amber',
        open: () => show('vMaintPlans'),
      }),
    ),
  ]
  c(
    page(
      {
        back: toPark(),
        title: '🏭 生产设备管理',
        sub: '台账 · 状态 · 点检 · 保养 · 报修 · 能耗 · OEE',
      },
      kpis(
        kpi('设备总数', DEVICES.length, '台', '在册设备'),
        kpi('运行/待机', DEVICES.filter(devOk).length, '台', '可用设备'),
        kpi('设备待检', unchecked, '台', '待点检', unchecked ? 'wn' : ''),
        kpi('故障/维修', stopped.length, '台', '停机设备', stopped.length ? 'dn' : ''),
      ),
      kpis(
        kpi('平均稼动率', simulated(`${meanUtilisation(DEVICES)}%`), '', '可用设备'),
        kpi('待办保养', due.length, '项', '逾期/临期', due.length ? 'wn' : ''),
        kpi('在修工单', open, '单', '未闭环', open ? 'wn' : ''),
        kpi('设备总值', fmt(wan(valueOf(DEVICES))), '万', '全厂资产'),
        kpi('装机功率', fmt(powerOf(DEVICES)), 'kW', '全厂合计'),
      ),
      DEVICES.length
        ? card('按设备分类', html`<div class="kpis">${categories().map(categoryCard)}</div>`)
        : nothing,
      card('异常提醒', alerts.length ? rows(alerts) : callout('✅ 设备状态正常，无异常', 'green')),
      rows([
        row({
          title: '📺 设备状态看板',
          text: '全厂设备状态 · 分类稼动 · 停机统计',
          open: () => show('vEquipBoard'),
        }),
      ]),
      card('功能中心', html`<div class="dev-tiles">${functions()}</div>`),
      card('设备台账', [filters(), ledger()]),
      actions(
        ifMay(
          'device.edit',
          button('＋ 新增设备', () => show('vEquipNew'), 'main'),
        ),
        button('🏷 设备二维码', () => show('vEquipQR')),
      ),
      actions(button('⬇ 导出台账', vEquipExportCSV), button('🖨 打印台账', vEquipPrint)),
      notes(
        '设备状态：运行 / 待机 / 待检 / 故障 / 维修中 / 停用',
        '点检异常或扫码报修后设备自动转「故障」，产线联动停机维护',
        '修复后自动登记为「运行」，可在设备详情手动切换',
      ),
    ),
  )
}

function categoryCard({ cat, devices }: { cat: string; devices: Device[] }) {
  const choose = () => {
    vEquipCat(cat)
    // The table that the tap has filtered stands far below.
    document.querySelector('#devFilters')?.scrollIntoView({ block: 'center' })
  }
  return html`<button class="kpi dev-category" @click=${choose}>
    <label>${catName({ cat })}</label><strong>${devices.length}<small> 台</small></strong>
    <p>可用 ${devices.filter(devOk).length} 台</p>
  </button>`
}

function functions() {
  const all = [
    ['🔍', '点检与报修', 'vDevices'],
    ['🗓', '保养计划', 'vMaintPlans'],
    ['📊', 'OEE 效率', 'vOEE'],
    ['⚡', '设备能耗', 'vEquipEnergy'],
    ['📦', '维修备件', 'vSpares'],
    ['🏷', '设备二维码', 'vEquipQR'],
    ['＋', '新增设备', 'vEquipNew'],
    ['📚', '故障知识库', 'vFaultKB'],
    ['🛠', '维修统计', 'vRepairStats'],
    ['💰', '保养成本', 'vMaintStats'],
    ['📊', '资产报表', 'vAssetRpt'],
  ] as const
  const offered = all.filter(([, , screen]) => screen !== 'vEquipNew' || may('device.edit'))
  return tiles(offered.map(([icon, label, screen]) => ({ icon, label, open: () => show(screen) })))
}

function filters() {
  const choices: [string, string][] = [
    ...DEV_CATS.map((cat): [string, string] => [cat, catName({ cat })]),
    [ONLY_STOPPED, '⚠ 仅异常'],
  ]
  return html`<div id="devFilters">
    ${chips(choices, _devCatF, (filter) => vEquipCat(filter === _devCatF ? '' : filter))}
  </div>`
}

function ledger() {
  const passes = (device: Device) =>
    _devCatF === ONLY_STOPPED ? isStopped(device) : !_devCatF || device.cat === _devCatF
  return table(
    DEVICES.filter(passes),
    [
      ['编号', ({ id }) => id],
      ['设备', ({ id, name }) => link(name, () => show('vEquipDetail', id)), 'name'],
      ['分类', catName],
      ['型号', brandAndModel],
      ['功率', ({ kw }) => `${kw}kW`, 'n'],
      ['价值', ({ val }) => (val ? `${wan(val)}万` : ''), 'n'],
      ['工序', ({ step }) => step],
      ['产线', ({ line }) => line],
      ['稼动', utilisation, 'n'],
      [
        '状态',
        ({ st, disposal }) => (disposal ? tag(disposal, disposal === '报废' ? 'red' : 'gray') : devStTag(st)),
      ],
      [
        '操作',
        ({ id }) =>
          links(
            link('报修', () => show('vDevFix', id)),
            ifMay(
              'device.edit',
              link('编辑', () => show('vEquipEdit', id)),
            ),
          ),
      ],
    ],
    { none: DEVICES.length ? '没有符合筛选的设备' : '还没有登记设备' },
  )
}

export async function vEquipBoard() {
  const open = sum(await ready([DEVICES], ...countOpenRepairs()))
  const stopped = DEVICES.filter(isStopped).length
  const counts = DEVICE_STATUSES.map((st) => ({
    st,
    count: DEVICES.filter((device) => device.st === st).length,
  }))
  const most = Math.max(1, ...counts.map(({ count }) => count))
  const groups = categories().map((group) => ({
    ...group,
    available: group.devices.filter(devOk).length,
    util: meanUtilisation(group.devices),
  }))
  c(
    page(
      { back: toHome(), title: '📺 设备状态看板', sub: '全厂设备实时状态' },
      kpis(
        kpi('设备总数', DEVICES.length, '台', '在册'),
        kpi('可用', DEVICES.filter(devOk).length, '台', '运行/待机'),
        kpi('故障+维修', stopped, '台', '停机', stopped ? 'dn' : ''),
        kpi('待处理工单', open, '单', '未闭环', open ? 'wn' : ''),
      ),
      card(
        '状态分布',
        bars(
          counts
            .filter(({ count }) => count)
            .map(({ st, count }) => barRow(st, count, most, DEVICE_STATES[st].tone, `${count}台`)),
        ),
      ),
      card(
        '按设备分类',
        table(groups, [
          ['分类', catName],
          ['台数', ({ devices }) => devices.length, 'n'],
          ['可用', ({ available }) => toned(available, available ? 'green' : 'red'), 'n'],
          ['平均稼动', ({ util }) => simulated(`${util}%`), 'n'],
          ['装机功率', ({ devices }) => `${powerOf(devices)} kW`, 'n'],
        ]),
      ),
      card(
        '稼动率对比',
        isDemoCo()
          ? bars(
              groups.map(({ cat, util }) =>
                barRow(
                  catName({ cat }),
                  util,
                  100,
                  util >= 80 ? 'green' : util >= 50 ? 'blue' : 'red',
                  `${util}%`,
                ),
              ),
            )
          : empty('系统不采集设备的运行时长和稼动率'),
      ),
      notes(
        '稼动率 = 有效运行时长 / 计划生产时长',
        '故障 / 维修中设备不计入稼动率',
        '稼动率偏低设备请结合 OEE 与能耗分析瓶颈',
      ),
    ),
  )
}
