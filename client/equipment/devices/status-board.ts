/** The board of the devices' statuses. */
import { isStopped, isUsable } from '../../../api/equipment/devices/rules'
import { DEVICE_STATES, DEVICE_STATUSES } from '../../../api/equipment/states'
import { barRow, kpi, kpis, toned } from '../../kit/records'
import { card, empty, notes } from '../../kit/page'
import { table } from '../../kit/table'
import { ready } from '../../shell/requests/service'
import { drawPage } from '../../shell/routing/routing'
import { simulated } from '../../shell/session/simulated'
import { isDemoCompany } from '../../shell/storage/lists'
import { bars } from '../actions-and-people'
import { meanUtilisation, powerOf } from './figures'
import { noDevices, toHome } from './device-notes'
import { categories, categoryName, DEVICES, loadOpenRepairs } from './records'

export async function vEquipBoard() {
  // The devices are read from their shared list, while the open repairs come as the answer,
  // already stripped of finished ones by `loadOpenRepairs`.
  const [open] = await ready([DEVICES], loadOpenRepairs())
  const stopped = DEVICES.filter(isStopped).length
  // Keeps the fixed order of the statuses and includes those with no device; these are dropped
  // when the bars are drawn.
  const counts = DEVICE_STATUSES.map((st) => ({
    st,
    count: DEVICES.filter((device) => device.st === st).length,
  }))
  // The most frequent status fills the whole bar: with counts of 8, 3 and 1 the scale is 8. The 1
  // in front keeps the scale above 0 for an empty ledger.
  const most = Math.max(1, ...counts.map(({ count }) => count))
  // Worked out once per category because the table and the comparison below both need the mean
  // utilisation.
  const groups = categories().map((group) => ({
    ...group,
    available: group.devices.filter(isUsable).length,
    util: meanUtilisation(group.devices),
  }))
  // The table passes utilisation through `simulated`, while the comparison has real bars for the
  // demo company alone and a sentence for others. Its colours change at 80 and 50: 80 is green, 79
  // blue and 49 red. A category with no usable device shows a red 0. The figure for stopped
  // devices is marked only when it isn't 0, and so is the one for open repairs.
  drawPage(
    { back: toHome(), title: '📺 设备状态看板', sub: '全厂设备实时状态' },
    kpis(
      kpi('设备总数', DEVICES.length, '台', '在册'),
      kpi('可用', DEVICES.filter(isUsable).length, '台', '运行/待机'),
      kpi('故障+维修', stopped, '台', '停机', stopped ? 'dn' : ''),
      kpi('待处理工单', open.length, '单', '未闭环', open.length ? 'wn' : ''),
    ),
    card(
      '状态分布',
      DEVICES.length
        ? bars(
            counts
              .filter(({ count }) => count)
              .map(({ st, count }) => barRow(st, count, most, DEVICE_STATES[st].tone, `${count}台`)),
          )
        : noDevices(),
    ),
    card(
      '按设备分类',
      table(groups, [
        ['分类', categoryName],
        ['台数', ({ devices }) => devices.length, 'n'],
        ['可用', ({ available }) => toned(available, available ? 'green' : 'red'), 'n'],
        ['平均稼动', ({ util }) => simulated(`${util}%`), 'n'],
        ['装机功率', ({ devices }) => `${powerOf(devices)} kW`, 'n'],
      ]),
    ),
    card(
      '稼动率对比',
      isDemoCompany()
        ? bars(
            groups.map(({ cat, util }) =>
              barRow(
                categoryName({ cat }),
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
  )
}
