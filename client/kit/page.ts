import { html, nothing, type TemplateResult } from 'lit-html'
import { NO_RIGHT, SIGNED_OUT } from '../../api/refusals'
import { type Colour, hue, hueStyle } from './colours'
import { recordKey, type RecordKey } from './record-key'

/** Anything a template can hold: text, a template, a list of them, or nothing. */
export type View = unknown

interface Head {
  /** Where "‹" leads: its text and what a tap does. */
  back?: readonly [text: string, open: () => unknown]
  title?: View
  /** One line under the title. */
  sub?: View
  /** Buttons at the right of the title. */
  tools?: View
}

/** Where `page` leads back to, in place of the screen that it names. */
let wayBack = (named: Head['back']) => named
export const useWayBack = (given: typeof wayBack) => void (wayBack = given)

/** The "‹" at a screen's head. */
export function backLink(named: Head['back']) {
  const back = wayBack(named)
  return back ? html`<button class="back" @click=${back[1]}>‹ ${back[0]}</button>` : nothing
}

/** A whole screen: its head, and its parts one below the other. */
export function page({ back, title, sub, tools }: Head, ...parts: View[]): TemplateResult {
  return html`<main class="page">
    <header class="head">
      ${backLink(back)}
      <div class="head-line">
        <h1>${title}</h1>
        ${tools ?? nothing}
      </div>
      ${sub ? html`<p>${sub}</p>` : nothing}
    </header>
    ${parts}
  </main>`
}

/** A part of a screen on its own ground; `more` stands at the right of its title, and `key` is that of its record. */
export function card(title: View, body: View, more?: View, key?: RecordKey): TemplateResult {
  return html`<section class="card" data-record=${recordKey(key)}>
    ${title || more ? html`<h2>${title}${more ? html`<span class="more">${more}</span>` : nothing}</h2>` : nothing}
    ${body}
  </section>`
}

/** A card that folds. `toggled` hears of it, for a screen that remembers. */
export function fold(
  title: View,
  body: View,
  open = false,
  toggled?: (open: boolean) => unknown,
): TemplateResult {
  const tell = (event: Event) => toggled?.((event.target as HTMLDetailsElement).open)
  return html`<details class="card" ?open=${open} @toggle=${tell}>
    <summary>${title}</summary>
    ${body}
  </details>`
}

/** Labels and their values, one pair a line; a missing value shows as "—", on a phone beside the next missing one. */
export function facts(...pairs: (readonly [label: View, value: View])[]): TemplateResult {
  return html`<dl class="facts">
    ${pairs.map(([label, value]) => {
      const isBlank = value === undefined || value === null || value === '' || value === '—'
      return html`<div class=${isBlank ? 'blank' : ''}>
        <dt>${label}</dt>
        <dd>${isBlank ? '—' : value}</dd>
      </div>`
    })}
  </dl>`
}

/** Something to know before going on, or how something went, on a coloured ground. */
export function callout(text: View, colour: Colour = 'blue'): TemplateResult {
  return html`<div class="callout lines ${hue(colour)}" .style=${hueStyle(colour)}>${text}</div>`
}

/** A small grey line. */
export function note(text: View): TemplateResult {
  return html`<p class="note">${text}</p>`
}

/** Parts one below the other, inside a card or a sheet. */
export function stack(...parts: View[]): TemplateResult {
  return html`<div class="stacked">${parts}</div>`
}

/** The title of records that stand on the page's own ground. */
export const heading = (text: View) => html`<h2 class="heading">${text}</h2>`

/** Short fields beside each other: two to a line on a phone, more where there is room. */
export const sideBySide = (...fields: View[]) => html`<div class="side-by-side">${fields}</div>`

/** Texts spread over one line, from edge to edge. */
export function spread(...texts: View[]): TemplateResult {
  return html`<span class="spread">${texts.map((text) => html`<span>${text}</span>`)}</span>`
}

/** A text with a smaller one beneath it, for a table's cell. */
export const twoLines = (text: View, small: View) => html`${text}<small class="under">${small}</small>`

/** What stands small at the foot of a page, each line after a "·". */
export function notes(...lines: View[]): TemplateResult {
  return html`<div class="notes">${lines.map((line) => html`<p>· ${line}</p>`)}</div>`
}

export function loading(text = '加载中…'): TemplateResult {
  return html`<div class="empty" role="status"><i class="spinner"></i>${text}</div>`
}

/** Whether a refusal of the back end is for a missing right. */
export const lacksRight = (reason = '') => reason.startsWith(NO_RIGHT)

/** A load that failed; with `retry`, the user can ask again, which doesn't help against a missing right. */
export function failed(text: string, retry?: () => unknown): TemplateResult {
  // A missing right is no fault, so it gets a lock and no red.
  const isBarred = lacksRight(text)
  // Without a session, asking again can't help; the page begins with the sign-in card then.
  const isSignedOut = text.startsWith(SIGNED_OUT)
  const [again, act] = isSignedOut ? ['重新登录', () => location.reload()] : ['重试', retry]
  return html`<div class="empty ${isBarred ? '' : 'bad'}" role="alert">
    <span>${isBarred ? '🔒' : '⚠️'}</span>${text}
    ${act && !isBarred ? html`<button class="btn small" @click=${act}>${again}</button>` : nothing}
  </div>`
}

/** Nothing to show yet, and what the user can do about it. */
export function empty(text: View, next?: View, icon = '📭'): TemplateResult {
  return html`<div class="empty"><span>${icon}</span>${text}${next ?? nothing}</div>`
}

/** Stands where the user has no right to look. */
export function locked(text: View, ...lines: View[]): TemplateResult {
  return html`<section class="card empty">
    <span>🔒</span><b>${text}</b>${lines.map((line) => html`<p>${line}</p>`)}
  </section>`
}
