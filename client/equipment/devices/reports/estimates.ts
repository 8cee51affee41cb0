/** Two estimates from the ledger alone: a day's electricity, and the effectiveness of each device. */
import { mean } from '../../../../api/equipment/devices/costs'
import { roundedYuan, sum } from '../../../../api/money'
import { button, callout, card, panel, empty, notes } from '../../../kit/page'
import { barRow, fmt, kpi, kpis, tag, toned } from '../../../kit/records'
import { table } from '../../../kit/table'
import { leading } from '../../../shell/words/hints'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, to } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { bars } from '../../actions-and-people'
import { dayOfEnergy, gradeOf, KWH_PRICE, SHIFT_MINUTES, shiftOf } from '../figures'
import { noDevices, toHome, toLedger } from '../device-notes'
import { loadSpareUses, spareUseTable } from '../upkeep/spare-uses'
import { DEVICES } from '../records'

/**
 * Both limits belong to the higher level: 1500 is red, 800 is amber and 799 gives `false`. The
 * bars replace that `false` with blue, while the table hands it to `toned` as it is.
 */
const alarming = (kwh: number) => (kwh >= 1500 ? 'red' : kwh >= 800 && 'amber')

export async function vEquipEnergy() {
  await ready([DEVICES])
  // Each device is copied and gets the fields of its estimated day, so the ledger's own objects
  // stay untouched. The estimate is spread last and would win over a device's field of the same
  // name.
  const uses = DEVICES.map((device) => ({ ...device, ...dayOfEnergy(device) }))
  // Formatted once and used twice, at the top and in the table's total row, so the two can't
  // differ.
  const [allKwh, allCost] = [fmt(sum(uses, ({ kwh }) => kwh)), roundedYuan(sum(uses, ({ cost }) => cost))]
  // The leading 0 matters for an empty ledger, where `Math.max()` without arguments would give
  // -Infinity.
  const most = Math.max(0, ...uses.map(({ kwh }) => kwh))
  // The biggest consumer is found by comparing with `most`: of several equal devices the first is
  // named, and an empty ledger shows a dash. If every estimate is 0, the bars use 1 as full length
  // and have no length themselves, instead of dividing by 0.
  drawPage(
    { back: toHome(), title: '⚡ 设备能耗核算', sub: '装机功率 × 运行时长（当日估算）' },
    !isDemoCompany() &&
      callout(leading('系统不采集设备稼动率，这里的估算为 0；实际用电见「能耗管理」', 'vEnergy'), 'amber'),
    kpis(
      kpi('核算设备', uses.length, '台', '含功率参数'),
      kpi('当日电量', allKwh, 'kWh', '估算合计'),
      kpi('当日成本', allCost, '', `@电价 ${KWH_PRICE}`),
      kpi('最大耗能', uses.find(({ kwh }) => kwh === most)?.name ?? '—', '', '单台设备'),
    ),
    card(
      '按设备用电',
      uses.length
        ? bars(
            uses.map(({ name, kwh }) =>
              barRow(name, kwh, most || 1, alarming(kwh) || 'blue', `${fmt(kwh)} kWh`),
            ),
          )
        : noDevices(),
    ),
    card(
      '设备用电明细',
      table(
        uses,
        [
          ['设备', ({ name }) => name],
          ['工序', ({ step }) => step],
          ['功率', ({ kw }) => `${kw} kW`, 'n'],
          ['预估运行', ({ hours }) => `${hours} h`, 'n'],
          ['稼动率', ({ util }) => `${util}%`, 'n'],
          ['当日电量', ({ kwh }) => toned(`${fmt(kwh)} kWh`, alarming(kwh)), 'n'],
          ['当日成本', ({ cost }) => roundedYuan(cost), 'sum'],
        ],
        { total: ['合计', '', '', '', '', `${allKwh} kWh`, allCost] },
      ),
    ),
    notes(
      '日电量 ≈ 装机功率 × 预估运行小时 × 负载率 0.6',
      `电价 ${KWH_PRICE} 元/kWh · 数据为估算，接入电表后自动采集`,
      '高耗能设备建议错峰运行',
    ),
  )
}

/**
 * The made-up shifts appear for the demo company alone; others get a way to the board that works
 * from reported production. The spare parts' uses are shown to both.
 */
export async function vOEELegacy() {
  // The answers follow the order of the two requests. `spares` comes from the upkeep figures and
  // is handed to the table of uses along with the uses themselves.
  const [uses, { spares }] = await ready([DEVICES], loadSpareUses(), apiGet('/device/upkeep/figures'))
  drawPage(
    { back: toLedger(), title: '📊 OEE 设备综合效率', sub: '可用率 × 性能 × 合格品率' },
    isDemoCompany()
      ? madeUpShifts()
      : panel(
          empty(
            '设备台账没有停机与产量记录，OEE 按报工数据计算',
            button('打开 OEE 看板', to('vOEE'), 'small main'),
          ),
        ),
    card('备件消耗记录', spareUseTable(uses, '暂无消耗', spares)),
    notes(
      'OEE = 可用率 × 性能开动率 × 合格品率',
      '≥85% 优秀 / ≥70% 良好 / ≥60% 一般 / <60% 待改善',
      '世界级制造 OEE 基准约 85%',
    ),
  )
}

/**
 * Returns the parts of a page, not a page, so that `vOEELegacy` can place them between its title
 * and the spare parts.
 */
function madeUpShifts() {
  // Each row joins the device's name, the shift's figures and the grade with its colour. The bars,
  // the OEE cell and the tag take the colour from here, so one device looks the same in all three.
  const shifts = DEVICES.map((device) => {
    const shift = shiftOf(device)
    return { name: device.name, ...shift, ...gradeOf(shift.oee, '优秀') }
  })
  const average = mean(
    shifts.map(({ oee }) => oee),
    1,
  )
  // An OEE of exactly 85 counts as 优秀 and exactly 60 no longer as 待改善, so a device at 84.9 or at
  // 60 is in neither count. The average is marked below 85. A stop turns red from 101 minutes, not
  // at 100.
  return [
    kpis(
      kpi('平均 OEE', average, '%', '全厂设备', average < 85 ? 'wn' : ''),
      kpi('优秀设备', shifts.filter(({ oee }) => oee >= 85).length, '台', 'OEE ≥ 85%'),
      kpi('待改善', shifts.filter(({ oee }) => oee < 60).length, '台', 'OEE < 60%', 'dn'),
      kpi(
        '停机时长',
        sum(shifts, ({ down }) => down),
        '分钟',
        '今日合计',
        'wn',
      ),
    ),
    card('OEE 对比', bars(shifts.map(({ name, oee, colour }) => barRow(name, oee, 100, colour, `${oee}%`)))),
    card(
      '明细',
      table(shifts, [
        ['设备', ({ name }) => name],
        ['计划时间', () => `${SHIFT_MINUTES} min`, 'n'],
        ['停机', ({ down }) => toned(`${down} min`, down > 100 && 'red'), 'n'],
        ['可用率', ({ avail }) => `${avail}%`, 'n'],
        ['性能', ({ perf }) => `${perf}%`, 'n'],
        ['合格率', ({ qual }) => `${qual}%`, 'n'],
        ['OEE', ({ oee, colour }) => toned(`${oee}%`, colour), 'sum'],
        ['评价', ({ grade, colour }) => tag(grade, colour), 'state'],
      ]),
    ),
  ]
}
