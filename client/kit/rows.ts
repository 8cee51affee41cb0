import { html, nothing, type TemplateResult } from 'lit-html'
import { type Act, busy } from './buttons'
import { type Colour, hue, hueStyle } from './colours'
import { upTo99 } from './figures'
import { isLong, ROWS, stretches } from './long-list'
import { card, empty, note, type View } from './page'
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
  /** Grey lines under the title. */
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
    ${icon ? html`<span class="lead">${icon}</span>` : nothing}
    <div class="main">
      <b>
        ${open ? html`<button type="button" class="opens" aria-pressed=${ticked ?? nothing}>${title}</button>` : title}
        ${mark}
      </b>
      ${text ? (Array.isArray(text) ? text : [text]).map((line) => html`<p>${line}</p>`) : nothing}
      ${buttons ? html`<div class="buttons">${[buttons].flat().filter((each) => each !== false)}</div>` : nothing}
    </div>
    ${ticked === undefined ? nothing : html`<span class="tick">${ticked ? '✓' : ''}</span>`}
    ${end || (open && ticked === undefined) ? html`<span class="end">${end}${open ? ' ›' : nothing}</span>` : nothing}
  </div>`
}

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
          <span>${icon}${count ? html`<i class="count">${upTo99(count)}</i>` : nothing}</span>${label}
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
          <b>${title}</b>${text ? html`<p>${text}</p>` : nothing}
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
  if (!records.length && !none) return nothing
  return card(`${title}（${records.length}）`, records.length ? rows(records, draw) : note(none), more, key)
}
