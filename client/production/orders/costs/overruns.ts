/** The operations that took longer than their standard hours. */
import { fmt, kpi, kpis, tag, toned } from '../../../kit/records'
import { card, notes } from '../../../kit/page'
import { table } from '../../../kit/table'
import { worded } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { reach } from '../../../shell/requests/reach'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { toList, wholeYuan } from '../fields-and-marks'

/**
 * Lists the operations whose actual hours went beyond the standard, under tiles that sum up the
 * whole set. Hours over, percentage and level come ready from the server; the screen formats and
 * colours them. The reach held here sets how many rows are asked for.
 */
const overrunsReach = reach()

export async function vHourWarn() {
  // count covers the whole set, rows just the part that was fetched. Their difference tells
  // whether there is more: 50 rows of a count of 120 leave some to show.
  const [{ rows, count, high, over, extra }] = await ready(
    [],
    apiGet(`/prod/wo/overruns?most=${overrunsReach.newest}`),
  )
  // The tile and the table cells both go through this, so neither shows an amount without the
  // price right. A missing extra counts as 0.
  const money = (extra = 0) => (may('prices') ? wholeYuan(extra) : '🔒')
  drawPage(
    { back: toList(), title: '⏱ 工时异常预警', sub: '实际工时超出标准工时的工序' },
    kpis(
      kpi('异常工序', fmt(count), '道', '实际 > 标准', 'wn'),
      kpi('高偏差', fmt(high), '', '超 30%', 'dn'),
      kpi('超额工时', fmt(over), 'h', '累计超出'),
      kpi('额外成本', money(extra), '', '工时超支折算'),
    ),
    card(
      '异常明细',
      table(
        rows,
        [
          ['工单', ({ no }) => no],
          ['工序', ({ name }) => name, 'name'],
          ['负责人', ({ owner }) => owner],
          ['标准', ({ stdH }) => `${stdH} h`, 'n'],
          ['实际', ({ actH }) => toned(`${actH} h`, 'red'), 'n'],
          ['超出', ({ over }) => `+${over} h`, 'n'],
          ['偏差', ({ percent }) => `+${percent}%`, 'n'],
          ['额外成本', ({ extra }) => money(extra), 'sum'],
          [
            '级别',
            ({ level }) => tag(level, level === '高' ? 'red' : level === '中' ? 'amber' : 'blue'),
            'state',
          ],
        ],
        { none: '✅ 所有工序工时均在标准范围内' },
      ),
    ),
    overrunsReach.more('查看其余工序', rows.length < count),
    notes('偏差 ≥30% 高 / ≥15% 中 / 其余低', worded('高偏差建议核查机台状态与人员技能匹配')),
  )
}
