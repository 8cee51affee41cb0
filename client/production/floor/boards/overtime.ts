/** Shifts that have been open for so long that their report was probably forgotten. */
import { hoursBetween } from '../../../../api/production/floor/crews'
import type { Shift } from '../../../../api/production/floor/shifts'
import { kpi, kpis, tag, toned, row, rows } from '../../../kit/records'
import { html, callout, card, notes } from '../../../kit/page'
import { may } from '../../../shell/session/user'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { clockOf } from '../labels'

/**
 * Turns the open shifts into lengths in hours, longest first, and draws the counts, the longest
 * stay and the rows from that one sorted array. `shiftRow` judges a row by the same two limits, so
 * a row's colour agrees with the count it falls under. Both limits are in hours and inclusive:
 * exactly 8 is already amber, exactly 12 already red.
 */
const [LONG, TOO_LONG] = [8, 12]

export async function vStepOvertime() {
  const [{ list, now }] = await ready([], apiGet('/floor/shifts/open'))
  // A shift that has an `out` is measured up to it, so its hours stop growing; the others run up
  // to the answer's `now`. The order matters below, where `open[0]` is taken as the longest.
  const open = list
    .map((shift) => ({ ...shift, hours: hoursBetween(shift.in, shift.out ?? now) }))
    .sort((a, b) => b.hours - a.hours)
  // The counts overlap: with 13, 9 and 3 hours, `from(LONG)` is 2 and `from(TOO_LONG)` is 1.
  const from = (least: number) => open.filter(({ hours }) => hours >= least).length
  drawPage(
    { back: backTo('返回作业台账', 'vShiftLedger'), title: '⏰ 在岗超时提醒', sub: '长时间未下工的人' },
    kpis(
      kpi('在岗中', open.length, '人次', '未下工'),
      kpi('超 8 小时', from(LONG), '人次', '提醒', from(LONG) ? 'wn' : ''),
      kpi('超 12 小时', from(TOO_LONG), '人次', '严重', from(TOO_LONG) ? 'dn' : ''),
      kpi('最长在岗', String(open[0]?.hours ?? 0), '小时'),
    ),
    open.length ? rows(open, shiftRow) : callout('✓ 当前无人在岗，无超时', 'green'),
    card(
      '说明',
      notes(
        '超过 8 小时标黄提醒，超过 12 小时标红',
        '忘记下工会导致能耗虚高，需及时补下工上报',
        '兼管岗同样计时，加料巡检完记得下工',
      ),
    ),
  )
}

function shiftRow({ step, by, mode, code, worker, in: since, out, hours }: Shift & { hours: number }) {
  const [level, colour] =
    hours >= TOO_LONG
      ? (['严重超时', 'red'] as const)
      : hours >= LONG
        ? (['已超8h', 'amber'] as const)
        : (['正常', 'green'] as const)
  // An `out` decides the warning before the hours do, so a shift of 9 hours with an `out` asks for
  // the report and not whether its end was forgotten.
  return row({
    title: `${step} · ${by}${mode === '兼管' ? ' [兼管]' : ''}`,
    text: [
      `${code} · 上工 ${clockOf(since)}${out ? ` → 下工 ${clockOf(out)}` : ''}`,
      ...(out ? ['⚠ 已下班，还没有下工上报'] : hours >= LONG ? ['⚠ 是否忘记下工？请核实后补下工上报'] : []),
    ],
    end: html`${toned(`${hours}h`, colour)} ${tag(level, colour)}`,
    edge: colour,
    open: may('mes.edit') ? () => show('vStepEndReport', code, worker) : undefined,
  })
}
