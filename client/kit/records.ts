/** Records as rows and tiles, and figures: cards, marks, bars. */
import { figureText } from '../../api/money'
import { nothing, type TemplateResult } from 'lit-html'
import { html, type Act, busy, card, empty, note, type View } from './page'
import { type Colour, hue, hueStyle } from './colours'
import { isLong, ROWS, stretches } from './long-list'
import { recordKey, type RecordKey } from './record-key'
import './styles/records.css'

interface Row {
  /** The record's key: by it, a notice or a to-do finds its row. */
  key?: RecordKey
  /** A sign or a first character in a square before the row. */
  icon?: View
  title: View
  /** Chips beside the title. */
  mark?: View
  /** Grey lines under the title, of which those are drawn that say something. */
  text?: View | View[]
  /** What stands small at the right end. */
  end?: View
  /** What a tap on the row does. */
  open?: () => unknown
  /** Buttons under the row; a tap on them doesn't open it. */
  buttons?: View
  /** A coloured left edge. */
  edge?: Colour
  /** For a choice of several: whether the row is chosen. */
  ticked?: boolean
}

/** One record of a list. */
export function row({ key, icon, title, mark, text, end, open, buttons, edge, ticked }: Row): TemplateResult {
  return html`<div
    class="row ${open ? 'taps' : ''} ${edge ? `edge ${hue(edge)}` : ''} ${ticked ? 'on' : ''}"
    data-record=${recordKey(key)}
    .style=${edge ? hueStyle(edge) : ''}
    @click=${open && tapped(open)}
  >
    ${!!icon && html`<span class="lead">${icon}</span>`}
    <div class="main">
      <b>
        ${open ? html`<button type="button" class="opens" aria-pressed=${ticked ?? nothing}>${unbroken(title)}</button>` : unbroken(title)}
        ${mark}
      </b>
      ${!!text && (Array.isArray(text) ? text : [text]).map((line) => !!line && html`<p>${unbroken(line)}</p>`)}
      ${!!buttons && html`<div class="buttons">${[buttons].flat().filter((each) => each !== false)}</div>`}
    </div>
    ${ticked !== undefined && html`<span class="tick">${ticked ? '✓' : ''}</span>`}
    ${(end || (open && ticked === undefined)) && html`<span class="end">${end}${open && ' ›'}</span>`}
  </div>`
}

/** Days, and numbers of records such as "SO-3112-001". */
const HYPHENED = /\b([A-Z]+\d*(?:-[A-Z\d]+)+|\d{4}-\d\d-\d\d|\d\d-\d\d)\b/

/** A line may break beside them, but not at their hyphens. */
const unbroken = (line: View) =>
  typeof line === 'string' && HYPHENED.test(line)
    ? html`<span
        >${line.split(HYPHENED).map((part, at) => (at % 2 ? html`<span class="whole">${part}</span>` : part))}</span
      >`
    : line

/** The `icon` of a row or a tile, on a ground of its own colour. */
export function tintedIcon(sign: View, colour: Colour): TemplateResult {
  return html`<i class="tint ${hue(colour)}" .style=${hueStyle(colour)}>${sign}</i>`
}

/**
 * Records one below the other, or what is said when there are none. Of a long list, `draw` is asked only for the
 * records near the screen.
 */
export function rows<Record>(
  records: readonly Record[],
  draw: (record: Record, at: number) => View,
  none?: View,
): TemplateResult
export function rows(list: readonly View[], none?: View): TemplateResult
export function rows(list: readonly View[], second?: View, third?: View): TemplateResult {
  const hasDraw = typeof second === 'function'
  const draw = hasDraw ? (second as (record: View, at: number) => View) : (view: View) => view
  const none = (hasDraw ? third : second) ?? '暂无数据'
  const lines = isLong(list) ? stretches(ROWS, list, draw) : list.map(draw)
  return html`<div class="rows">${list.length ? lines : isText(none) ? empty(none) : none}</div>`
}

const isText = (view: View) => typeof view === 'string'

/**
 * Opens what was tapped, unless the tap was meant for a control within. Like a button, it rests until what it started
 * has finished.
 */
export function tapped(open: () => unknown) {
  return ({ target, currentTarget }: Event) => {
    const control = (target as Element).closest('button, a, input, select, textarea, label')
    if (!control || control === currentTarget || control.classList.contains('opens'))
      return busy(currentTarget as HTMLElement, open)
  }
}

interface Tile {
  icon: View
  label: View
  open: Act
  /** The module whose right the tile needs. */
  module?: string
  /** Lets the user move the tile; names it in the stored order. */
  key?: string
  /** What waits behind it. */
  count?: number
}

/** Ways into other screens, four to a line on a phone, or five where there are many. */
export function tiles(list: readonly Tile[]): TemplateResult {
  return html`<div class="tiles">
    ${list.map(
      ({ icon, label, open, module = '', key, count }) =>
        open &&
        html`<button class="tile" data-key=${key ?? nothing} data-perm=${module} @click=${tapped(open)}>
          <span>${icon}${!!count && html`<i class="count">${upTo99(count)}</i>`}</span>${label}
        </button>`,
    )}
  </div>`
}

export type Entrance = readonly [icon: View, title: View, text: View, open: Act]

/** Ways into other screens with a line about each: two beside each other on a phone, so that the records stay in sight. */
export function entrances(...all: (Entrance | false)[]): TemplateResult {
  return html`<div class="entrances">
    ${all
      .filter((each) => each !== false)
      .map(
        ([icon, title, text, open]) =>
          open &&
          html`<button type="button" @click=${tapped(open)}>
            <span>${icon}</span><b>${title}</b><small>${text}</small>
          </button>`,
      )}
  </div>`
}

interface Step {
  title: View
  text?: View
  /** Grey while it lies ahead. */
  colour?: Colour
}

/** What happened, and what is still to come, along a line. */
export function timeline(steps: readonly Step[]): TemplateResult {
  return html`<ol class="steps">
    ${steps.map(
      ({ title, text, colour }) =>
        html`<li class=${colour ? hue(colour) : ''} .style=${colour ? hueStyle(colour) : ''}>
          <b>${title}</b>${!!text && note(text)}
        </li>`,
    )}
  </ol>`
}

/** A card of rows with their number in its title. Without records it says `none`, or is left out. */
export function countedRows<Record>(
  title: string,
  records: readonly Record[],
  draw: (record: Record) => View,
  none?: string,
  more?: View,
  key?: RecordKey,
): View {
  if (!records.length && !none) return false
  return card(`${title}（${records.length}）`, records.length ? rows(records, draw) : note(none), more, key)
}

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

/** Chips, and small things beside them, in lines that wrap. */
export const tags = (...list: View[]) => html`<span class="tags">${list}</span>`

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
    <span class="label">${label}</span><strong>${value}${!!unit && html`<small>${unit}</small>`}</strong>
    ${!!sub && html`<p>${sub}</p>`}
  </div>`
}

/** A figure card that leads somewhere. */
export function kpiWay(open: () => unknown, ...figure: Parameters<typeof kpi>): TemplateResult {
  return html`<button type="button" class="kpi-way" @click=${tapped(open)}>${kpi(...figure)}</button>`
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

export type Column = readonly [label: View, value: number, colour?: Colour]

/** Upright bars side by side, such as a week's days, scaled to the largest. `open` does what a tap on one does. */
export function columns(
  list: readonly Column[],
  text: (value: number, at: number) => View = fmt,
  open?: (at: number) => unknown,
): TemplateResult {
  const max = Math.max(...list.map(([, value]) => value))
  return html`<div class="columns">
    ${list.map(([label, value, colour = 'blue'], at) => {
      const column = html`<b>${text(value, at)}</b
        ><i .style=${`--share: ${share(value, max, 3)}%`}></i>${label}`
      const look = [hue(colour), hueStyle(colour)] as const
      return open
        ? html`<button type="button" class=${look[0]} .style=${look[1]} @click=${() => open(at)}>
            ${column}
          </button>`
        : html`<div class=${look[0]} .style=${look[1]}>${column}</div>`
    })}
  </div>`
}
