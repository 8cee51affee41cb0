/*
 * Turns prices into two small drawings: a row of bars for a list entry, and an SVG line with grid,
 * dates and percentage for a commodity's history. Both scale between the lowest and highest price
 * given, so heights compare prices within one drawing, not between two. The line chart sorts its
 * points by date itself, so callers may pass them in any order.
 */
import { svg } from 'lit-html'
import { round, yuan } from '../../../api/money'
import { monthDay } from '../../../api/times'
import { toned } from '../../kit/records'
import { html, empty, spread } from '../../kit/page'
import { hint } from '../texts'
import { byDate, midOf, percentFrom } from './prices'
import type { Point } from './tables'

/** A few prices as tiny bars. */
export function miniChart(prices: readonly number[]) {
  // Bars are 4 to 18 pixels high: 4550, 4480, 4400, 4300 give 18, 14, 10 and 4. Equal prices make
  // the span 0, so 1 replaces it and each bar is 4 high.
  const least = Math.min(...prices)
  const span = Math.max(...prices) - least || 1
  const bar = (price: number) =>
    html`<i .style=${`height: ${4 + Math.round(((price - least) / span) * 14)}px`}></i>`
  return html`<span class="pur-mini" aria-hidden="true">${prices.map(bar)}</span>`
}

const [LEFT, TOP, WIDE, HIGH] = [12, 18, 294, 106]

/** The mid prices as a line. As on Chinese markets, red rises and green falls. */
export function trendChart(history: readonly Point[], unit: string, isCollected: boolean) {
  // Two points are the minimum: with one, `last` would be 0 and the x positions would divide by
  // it.
  if (history.length < 2)
    return empty('数据点不足，暂无法绘制趋势图', hint(isCollected && '（每日 08:00 采集后逐日积累）'), '📉')
  const values = byDate(history).map(midOf)
  let [least, most] = [Math.min(...values), Math.max(...values)]
  // A flat history has no span, so 2% is added on both sides and the line runs through the middle.
  if (least === most) [least, most] = [least * 0.98, most * 1.02]
  const margin = (most - least) * 0.18
  const last = values.length - 1
  // Points stand at equal distances whatever the days between them. From seven points on, every
  // second date is written, and the last.
  const points = byDate(history).map(({ d }, at) => ({
    x: LEFT + (WIDE * at) / last,
    y: TOP + HIGH * (1 - (values[at]! - least + margin) / (most - least + 2 * margin || 1)),
    date: last < 6 || at % 2 === 0 || at === last ? monthDay(d) : '',
    anchor: at === 0 ? 'start' : at === last ? 'end' : 'middle',
    price: at === 0 || at === last ? yuan(round(values[at]!, 0)) : '',
  }))
  const line = points.map(({ x, y }) => `${x},${y}`).join(' ')
  const isRising = values[last]! >= values[0]!
  const colour = isRising ? 'red' : 'green'
  const change = `${isRising ? '▲ +' : '▼ '}${percentFrom(values[0]!, values[last]!).toFixed(2)}%`
  const grid = [0, 1, 2, 3].map((third) => TOP + (HIGH * third) / 3)
  return html`${spread(`均价趋势 · 元/${unit}`, toned(change, colour))}
    <svg class="pur-chart ${colour}" viewBox="0 0 320 150" role="img" aria-label="均价趋势 ${change}">
      ${grid.map((y) => svg`<line x1=${LEFT} x2=${LEFT + WIDE} y1=${y} y2=${y} />`)}
      <polygon points="${LEFT},${TOP + HIGH} ${line} ${LEFT + WIDE},${TOP + HIGH}" />
      <polyline points=${line} />
      ${points.map(
        ({ x, y, date, anchor, price }, at) => svg`<circle cx=${x} cy=${y} r="3" />
          ${date && svg`<text x=${x} y="141" text-anchor=${anchor}>${date}</text>`}
          ${price && svg`<text class=${at ? 'last' : ''} x=${x} y=${y - 8} text-anchor=${anchor}>${price}</text>`}`,
      )}
    </svg>`
}
