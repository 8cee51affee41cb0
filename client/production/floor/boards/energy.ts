/** The energy of the closed shifts: by step, by worker, and one by one. */
import { yuan, round, sum } from '../../../../api/money'
import type { Shift } from '../../../../api/production/floor/shifts'
import { shortTime } from '../../../../api/times'
import { fmt, kpi, kpis } from '../../../kit/records'
import { html, stack, card, panel, empty, heading } from '../../../kit/page'
import { table } from '../../../kit/table'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { backTo, drawPage } from '../../../shell/routing/routing'
import { clockOf, quantity, yuanWithCents } from '../labels'
import { older } from '../../../shell/requests/reach'

/**
 * Fetches the totals and the first shifts together, and draws once both are there.
 */
export async function vEnergyBoard() {
  const [{ bySteps, byWorkers }, shifts] = await ready(
    [],
    apiGet('/floor/energy'),
    apiGet('/floor/shifts?energy=1'),
  )
  // Adds up the rows of the step table, so the figures at the top agree with it. The sum is
  // rounded once at the end, so small fractions in single steps don't pile up as rounding errors.
  const total = (figure: 'cost' | 'kwh' | 'air' | 'hours') => fmt(round(sum(bySteps, (step) => step[figure])))
  // Passed as a function, so shifts.list is read at the time of drawing. The link for older shifts
  // repeats the energy=1 filter; without it, shifts that have no energy would reach shiftCard,
  // which depends on it.
  drawPage(() => [
    {
      back: backTo('返回作业台账', 'vShiftLedger'),
      title: '⚡ 能耗看板',
      sub: '按在岗时长自动核算 · 电 / 风 / 热',
    },
    kpis(
      kpi('能耗成本', yuan(round(sum(bySteps, ({ cost }) => cost))), '', '合计'),
      kpi('用电量', total('kwh'), 'kWh', '自动'),
      kpi('风机风量', total('air'), 'm³', '自动'),
      kpi('在岗总时长', total('hours'), '小时', '累计'),
    ),
    card(
      '按工序',
      table(bySteps, [
        ['工序', ({ name }) => name],
        ['人次', ({ shifts }) => shifts, 'n'],
        ['时长', ({ hours }) => `${hours.toFixed(2)}h`, 'n'],
        ['电', ({ kwh }) => `${fmt(kwh)} kWh`, 'n'],
        ['风', ({ air }) => `${fmt(air)} m³`, 'n'],
        ['成本', ({ cost }) => yuanWithCents(cost), 'sum'],
      ]),
    ),
    card(
      '按人',
      table(byWorkers, [
        ['人员', ({ name }) => name],
        ['人次', ({ shifts }) => shifts, 'n'],
        ['在岗时长', ({ hours }) => `${hours.toFixed(2)}h`, 'n'],
        ['能耗成本', ({ cost }) => yuanWithCents(cost), 'n'],
      ]),
    ),
    heading('能耗明细'),
    shifts.list.length ? shifts.list.map(shiftCard) : panel(empty('还没有能耗数据，下工上报后自动生成')),
    older(shifts, (before) => apiGet(`/floor/shifts?energy=1&before=${before}`)),
  ])
}

/**
 * Expects a closed shift with its energy worked out: the marks on out and energy rely on the
 * energy=1 filter of the request. The start is passed to clockOf along with the end, so the end
 * can be written in relation to it. A row without a cost shows a dash, while the total of the
 * shift is shown with cents.
 */
function shiftCard({ step, by, in: from, out, energy }: Shift) {
  return card(
    html`${step} · ${by}`,
    stack(
      html`<p class="note">${shortTime(from)} → ${clockOf(out!, from)} · 在岗 ${energy!.hours} h</p>`,
      table(energy!.rows, [
        ['项目', ({ item }) => item],
        ['设备', ({ spec }) => spec],
        ['用量', quantity, 'n'],
        ['金额', ({ cost }) => (cost ? yuan(cost) : '—'), 'sum'],
      ]),
    ),
    yuanWithCents(energy!.cost),
  )
}
