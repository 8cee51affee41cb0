/** Which work order occupies each line during the next seven days. */
import { barOf, firstWord, progressOf } from '../../../../api/production/orders/rules'
import type { WorkOrder } from '../../../../api/production/orders/work-orders'
import type { LineState } from '../../../../api/production/states'
import type { Line } from '../../../../api/production/structure/lines'
import { dayText, monthDay } from '../../../../api/times'
import { percentBar } from '../../../kit/records'
import { html, card, panel, empty, notes } from '../../../kit/page'
import { table } from '../../../kit/table'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { noLines } from '../../structure/layout'
import { LINES } from '../../structure/records'
import { firstStep, statusTag } from '../fields-and-marks'
import './gantt.css'

/**
 * Style class of a bar by the state of its line. The colours are explained in the notes under the
 * chart, so change both together. The Record type makes a newly added state fail to compile until
 * it has a colour here.
 */
const BAR: Record<LineState, string> = { 运行: 'blue', 待机: 'gray', 停机维护: 'red' }

/**
 * Length of the axis, and also where drawBar cuts off a bar that runs on longer.
 */
const DAYS = 7
/** Pixels for a day; `orders.css` draws the grid to match. */
const DAY_WIDTH = 44

/**
 * `start` is a column, with 0 for today, and `days` includes both the first and the last day. A
 * bar with start 2 and days 3 covers columns 2, 3 and 4, so its deadline is start + days − 1 = 4.
 */
interface Bar {
  line: Line
  workOrder: WorkOrder
  start: number
  days: number
}

export async function vGantt() {
  const [occupied] = await ready([LINES], apiGet('/prod/gantt'))
  const axis = Array.from({ length: DAYS }, (_, days) => monthDay(dayText(days)))
  const dayAt = (column: number) => monthDay(dayText(column))
  // A line gets at most one bar, from the first entry that carries its id. Lines without a work
  // order are left out here and in the details table, but still get an empty lane in the chart.
  const bars = LINES.flatMap((line): Bar[] => {
    const workOrder = occupied.find(({ lineId }) => lineId === line.id)?.workOrder
    return workOrder ? [{ line, workOrder, ...barOf(workOrder, dayText()) }] : []
  })
  const lane = (line: Line) => {
    // Compares the objects themselves, which works because the bars hold the very entries of
    // LINES.
    const bar = bars.find((each) => each.line === line)
    return html`<div class="wo-lane">
      <div>${named(line.name, `${line.id} · ${line.st}`)}</div>
      <div class="wo-track">${bar && drawBar(bar)}</div>
    </div>`
  }
  drawPage(
    { back: backTo('返回产线', 'vLines'), title: '📅 生产排程甘特图', sub: '产线 × 时间轴 · 工单占用' },
    panel(
      LINES.length
        ? html`<div class="scroll" tabindex="0">
            <div class="wo-lane">
              <div></div>
              <div class="wo-axis">${axis.map((day) => html`<span>${day}</span>`)}</div>
            </div>
            ${LINES.map(lane)}
          </div>`
        : noLines(),
    ),
    card(
      '排程明细',
      table(
        bars,
        [
          ['产线', ({ line }) => line.name],
          ['工单', ({ workOrder }) => workOrder.no],
          ['产品', ({ workOrder }) => firstWord(workOrder.prod), 'name'],
          ['开工', ({ start }) => dayAt(start)],
          ['交期', ({ start, days }) => dayAt(start + days - 1)],
          ['天数', ({ days }) => `${days} 天`, 'n'],
          ['进度', ({ workOrder }) => percentBar(progressOf(workOrder)), 'n'],
          ['状态', ({ workOrder }) => statusTag(workOrder)],
        ],
        { none: empty('产线上没有未完工的工单', firstStep()) },
      ),
    ),
    notes('蓝色=运行中产线　灰色=待机　红色=停机维护', '条块长度对应工单开工至交期的占用天数'),
  )
}

function drawBar({ line, workOrder, start, days }: Bar) {
  const done = progressOf(workOrder)
  const text = `${workOrder.no} ${done}%`
  // Cuts the bar at the right edge but keeps it at least one day wide. With start 5 and days 4,
  // two days are shown: left 220px, width 84px. Progress refers to the full length, so it is
  // rescaled: 25% of four days is one day, which is 50% of the two shown.
  const shown = Math.max(1, Math.min(days, DAYS - start))
  return html`<button
    class="one-line ${BAR[line.st]}"
    title=${text}
    .style=${`left: ${start * DAY_WIDTH}px; width: ${shown * DAY_WIDTH - 4}px; --done: ${(done * days) / shown}%`}
    @click=${() => show('vWorkOrders')}
  >
    ${text}
  </button>`
}
