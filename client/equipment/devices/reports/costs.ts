/** What repairs and maintenance have cost, and what the devices are worth. */
import type { RepairStats } from '../../../../api/equipment/devices/costs'
import { isUsable } from '../../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../../api/equipment/states'
import { inLargeUnit, percent, roughYuan, round, roundedYuan } from '../../../../api/money'
import { shortDay } from '../../../../api/times'
import { button, card, panel, empty, notes, wrapping } from '../../../kit/page'
import { barRow, fmt, kpi, kpis } from '../../../kit/records'
import { table } from '../../../kit/table'
import { calledToday } from '../../../org/people/employees'
import { windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, to } from '../../../shell/routing/routing'
import { bars } from '../../actions-and-people'
import { exportAssets, exportMaintenance, exportRepairs } from './exports'
import { powerOf, valueOf } from '../figures'
import { noDevices, toHome } from '../device-notes'
import { categories, categoryName, deviceName, DEVICES } from '../records'

/**
 * A missing value and 0 both leave the cell empty, while 2.5 reads `2.5 h`.
 */
const hours = (value?: number) => (value ? `${value} h` : '')
/** Nobody enters what a repair has cost, so 0 is no figure. */
const spent = (cost?: number) => (cost ? roundedYuan(cost) : '—')
const shareText = (part: number, whole: number) => `${percent(part, whole)}%`

/**
 * A repair that was assigned counts for its assignee, otherwise for whoever `by` names. The id
 * goes along with the recorded name so that `calledToday` can look the person up. An empty answer
 * becomes 未指派 in the table.
 */
const repairerNow = ({ assignee, assigneeId, by, byId }: RepairStats['people'][number]['newest']) =>
  assignee ? calledToday(assigneeId, assignee) : calledToday(byId, by)

/**
 * Kept outside the screen's function, so how far back the user has gone outlives a redraw. The
 * function reads `newest` again on each call.
 */
const repairsReach = reach()

/**
 * The totals and both rankings come ready-made from the stats request, while the last table is
 * built from a window of the newest repairs. Its rows therefore needn't add up to the totals above
 * it.
 */
export async function vRepairStats() {
  // `ready` answers for the requests after the list, in their order. `DEVICES` has no place in the
  // answer: it is filled in place and read by `deviceName`.
  const [{ count, repaired, ...all }, { rows: newest, more }] = await ready(
    [DEVICES],
    apiGet('/device/repair/stats'),
    windowOf('repairs', { newest: repairsReach.newest }),
  )
  // The device bars take the first device's cost as full length, so the ranking has to arrive with
  // the dearest first. With costs of 800 and 200 the second bar is a quarter of the first. `|| 1`
  // keeps a scale when the first cost is 0, and the `!` holds because the callback runs only if
  // there is a device. The last table picks the mended repairs after loading, so it can show fewer
  // rows than the window holds.
  drawPage(
    { back: toHome(), title: '🛠 维修工时统计', sub: '维修效率 · 成本 · 人员绩效' },
    button('⬇ 导出维修明细', exportRepairs),
    kpis(
      kpi('维修单总数', count, '单', '累计'),
      kpi('修复率', shareText(repaired, count), '', '已修复/总数'),
      kpi('平均修复', all.hours || '—', all.hours ? 'h' : '', 'MTTR'),
      kpi('维修总成本', spent(all.cost), '', '累计支出'),
    ),
    card(
      '维修人员排行',
      table(
        all.people,
        [
          ['维修人', (person) => repairerNow(person.newest) || '未指派'],
          ['维修单', (person) => `${person.count} 单`, 'n'],
          ['平均耗时', (person) => hours(person.hours), 'n'],
          ['成本', ({ cost }) => spent(cost), 'n'],
        ],
        { none: empty('暂无数据', button('设备点检与故障', to('vDevices'), 'small main')) },
      ),
    ),
    card(
      '设备维修成本排行',
      bars(
        all.devices.map((each) =>
          barRow(deviceName(each), each.cost, all.devices[0]!.cost || 1, 'red', spent(each.cost)),
        ),
      ),
    ),
    card('修复时长明细', [
      table(
        newest.filter(({ st }) => REPAIR_STATES[st].mended),
        [
          ['维修单', ({ id }) => id],
          ['设备', deviceName, 'name'],
          ['故障', ({ fault }) => wrapping(fault)],
          ['修复日期', ({ mendedAt }) => mendedAt && shortDay(mendedAt)],
          ['耗时', ({ durH }) => hours(durH), 'n'],
          ['成本', ({ cost }) => spent(cost), 'sum'],
        ],
        { none: '暂无修复记录' },
      ),
      repairsReach.more('显示更早的维修单', more),
    ]),
  )
}

/**
 * Separate from the repairs' reach, so asking for older entries on one screen leaves the other as
 * it was.
 */
const maintenanceReach = reach()

export async function vMaintStats() {
  // The overall cost is renamed `total` because the rows below have a `cost` of their own, and the
  // share column needs both at once.
  const [{ count, cost: total, ...all }, { rows: newest, more }] = await ready(
    [DEVICES],
    apiGet('/device/maintenance/stats'),
    windowOf('maintenanceLog', { newest: maintenanceReach.newest }),
  )
  // With no maintenance yet, `count || 1` makes the average 0 / 1 = 0 instead of NaN; a total of
  // 900 over 4 entries gives 225. The share stays blank when the total is 0, since there is
  // nothing to divide by. `toReversed` turns the rows round in a copy and leaves the loaded window
  // in its order. An entry without a cost counts as 0.
  drawPage(
    { back: toHome(), title: '💰 保养成本统计', sub: '备件 + 工时 · 设备排行' },
    button('⬇ 导出保养成本明细', exportMaintenance),
    kpis(
      kpi('保养次数', count, '次', '历史记录'),
      kpi('保养总成本', fmt(total), '元', '备件 + 工时'),
      kpi('保养工时', all.hours, 'h', '累计工时'),
      kpi('单次平均', fmt(round(total / (count || 1), 0)), '元', '平均每次'),
    ),
    card(
      '按设备成本排行',
      table(
        all.devices,
        [
          ['设备', deviceName],
          ['保养次数', (each) => each.count, 'n'],
          ['总成本', ({ cost }) => roundedYuan(cost), 'n'],
          ['占比', ({ cost }) => (total ? shareText(cost, total) : ''), 'n'],
        ],
        { none: empty('暂无保养记录', button('设备点检与故障', to('vDevices'), 'small main')) },
      ),
    ),
    card('保养成本明细', [
      maintenanceReach.more('显示更早的保养记录', more),
      table(newest.toReversed(), [
        ['单号', ({ id }) => id],
        ['设备', deviceName, 'name'],
        ['类型', ({ type }) => type],
        ['备件', ({ parts }) => parts],
        ['工时(h)', ({ durH }) => durH, 'n'],
        ['成本', ({ cost = 0 }) => roundedYuan(cost), 'sum'],
      ]),
    ]),
  )
}

/**
 * Needs no stats request: every figure is worked out here from the ledger, so the page shows
 * whatever `DEVICES` holds at the time of drawing.
 */
export async function vAssetRpt() {
  await ready([DEVICES])
  const available = DEVICES.filter(isUsable).length
  // `inLargeUnit` is spread because it supplies both the number and its unit, two arguments of
  // `kpi`. The mean per device can't divide by 0, as `categories()` leaves out categories without
  // devices: three devices worth 600000 together pass 200000 to `roughYuan`. A device whose
  // category isn't in the fixed list counts in the figures at the top but appears in no row.
  drawPage(
    { back: toHome(), title: '📊 设备资产报表', sub: '按分类 · 数量 · 资产 · 功率 · 稼动' },
    kpis(
      kpi('设备总数', DEVICES.length, '台', '在册'),
      kpi('资产总值', ...inLargeUnit(valueOf(DEVICES)), '全厂'),
      kpi('装机总功率', fmt(powerOf(DEVICES)), 'kW', '合计'),
      kpi('可用设备', available, '台', `${available}/${DEVICES.length} 可用`),
    ),
    button('⬇ 导出资产报表', exportAssets),
    panel(
      table(
        categories(),
        [
          ['设备分类', categoryName],
          ['数量', ({ devices }) => devices.length, 'n'],
          ['资产总值', ({ devices }) => roughYuan(valueOf(devices)), 'sum'],
          ['总功率', ({ devices }) => `${powerOf(devices)} kW`, 'n'],
          ['可用', ({ devices }) => `${devices.filter(isUsable).length} 台`, 'n'],
          ['单台均值', ({ devices }) => roughYuan(valueOf(devices) / devices.length), 'n'],
        ],
        { none: noDevices() },
      ),
    ),
    notes('资产按设备「设备价值」计', '单台均值=分类资产÷数量，便于横向对比设备层次', '可用=运行+待机+待检'),
  )
}
