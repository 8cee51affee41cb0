import { html, nothing, type TemplateResult } from 'lit-html'
import { figureText } from '../../api/numbers'
import { type Colour, hue, hueStyle } from './colours'
import type { View } from './page'
import './styles/records.css'

/** A number as `figureText` has it; a text comes back unchanged. */
export const fmt = (value: number | string) => (typeof value === 'number' ? figureText(value) : value)

/** A count as a small mark has room for it. */
export function upTo99(count: number) {
  return count > 99 ? '99+' : String(count)
}

/** A small coloured chip. */
export function tag(text: View, colour: Colour = 'gray'): TemplateResult {
  return html`<span class="tag ${hue(colour)}" .style=${hueStyle(colour)}>${text}</span>`
}

/** A figure in a colour; without one it looks like the text around it, as does a zero that warns of nothing. */
export function toned(text: View, colour?: Colour | false): View {
  const isCalm = isZero(text) && colour !== 'red' && colour !== 'amber'
  return colour && !isCalm
    ? html`<b class="toned ${hue(colour)}" .style=${hueStyle(colour)}>${text}</b>`
    : text
}

/** The same for words, which stay as light as the text around them. */
export function tinted(text: View, colour: Colour): TemplateResult {
  return html`<span class="toned ${hue(colour)}" .style=${hueStyle(colour)}>${text}</span>`
}

/** Nothing to warn of: "0" and "¥0", but not a rate. */
const isZero = (value: View) => value === 0 || (typeof value === 'string' && /^[¥￥]?0(\.0+)?$/.test(value))

/** A figure card; the mark `ok` means that all is well, `wn` warns, `dn` means danger. A zero steps back. */
export function kpi(
  label: View,
  value: View,
  unit?: View,
  sub?: View,
  mark?: 'ok' | 'wn' | 'dn' | '',
): TemplateResult {
  const length = typeof value === 'string' ? value.length + (unit ? 2 : 0) : 0
  const look = unit !== '%' && isZero(value) ? 'zero' : (mark ?? '')
  return html`<div class="kpi ${look} ${length > 11 ? 'long' : length > 7 ? 'longish' : ''}">
    <span class="label">${label}</span
    ><strong>${value}${unit ? html`<small>${unit}</small>` : nothing}</strong>
    ${sub ? html`<p>${sub}</p>` : nothing}
  </div>`
}

/** A percentage of `whole`; nothing was measured where there is no whole. */
export const rateText = (rate: View, whole: unknown): View => (whole ? [rate, '%'] : '—')

/** Figure cards side by side. */
export function kpis(...cards: View[]): TemplateResult {
  return html`<div class="kpis">${cards}</div>`
}

/** Three short figures that stay in one line on a phone too. */
export function kpisInLine(...cards: View[]): TemplateResult {
  return html`<div class="kpis-line">${cards}</div>`
}

/** The whole percentage that `value` has of `max`. However little there is, `least` of a bar is in sight, but not of nothing. */
function share(value: number, max: number, least = 0) {
  if (!(value > 0)) return 0
  return Math.min(100, Math.max(least, Math.round((value / max) * 100) || 0))
}

/** A labelled bar, filled to the share that `value` has of `max`. */
export function barRow(
  label: View,
  value: number,
  max: number,
  colour: Colour = 'blue',
  text: View = fmt(value),
): TemplateResult {
  return html`<div class="bar ${hue(colour)}" .style=${hueStyle(colour)}>
    ${label}<i .style=${`--share: ${share(value, max, 4)}%`}></i><b>${text}</b>
  </div>`
}

/** A bar alone: how far something has come. */
export function progress(value: number, max = 100, colour: Colour = 'blue'): TemplateResult {
  const percent = share(value, max)
  return html`<div
    class="bar alone ${hue(colour)}"
    role="progressbar"
    aria-label="进度"
    aria-valuenow=${percent}
    .style=${hueStyle(colour)}
  >
    <i .style=${`--share: ${percent}%`}></i>
  </div>`
}

/** A percentage behind a short bar, in a line of text or a table's cell. */
export function percentBar(percent: number): TemplateResult {
  return html`<span class="percent"><i .style=${`--share: ${share(percent, 100)}%`}></i>${percent}%</span>`
}

/** One bar of several parts, each with its percentage of the whole. */
export function shares(...parts: (readonly [percent: number, colour: Colour])[]): TemplateResult {
  return html`<span class="shares">
    ${parts.map(
      ([percent, colour]) =>
        html`<i class=${hue(colour)} .style=${`--share: ${percent}%; ${hueStyle(colour)}`}></i>`,
    )}
  </span>`
}

type Column = readonly [label: View, value: number, colour?: Colour]

/** Upright bars side by side, such as a week's days, scaled to the largest. */
export function columns(list: readonly Column[], text: (value: number) => View = fmt): TemplateResult {
  const max = Math.max(...list.map(([, value]) => value))
  return html`<div class="columns">
    ${list.map(
      ([label, value, colour = 'blue']) =>
        html`<div class=${hue(colour)} .style=${hueStyle(colour)}>
          <b>${text(value)}</b><i .style=${`--share: ${share(value, max, 3)}%`}></i>${label}
        </div>`,
    )}
  </div>`
}
