/** A page and what it is made of: its head, cards, notes, buttons, and what is told in passing. */
import { narrow } from '../../api/narrow'
import { html as template, nothing, type TemplateResult } from 'lit-html'
import { madeOnce } from '../../api/made-once'
import { NO_RIGHT, SIGNED_OUT } from '../../api/refusals'
import { type Colour, hue, hueStyle } from './colours'
import { drawAgain } from './following'
import { recordKey, type RecordKey } from './record-key'

/** Anything a template can hold: text, a template, a list of them, or nothing, such as `may('wms.edit') && button(…)`. */
export type View = unknown

/** As lit's, which would draw the word "false". */
export const html: typeof template = (strings, ...values) => {
  const places = contentsOf(strings)
  return template(strings, ...values.map((value, at) => (places[at] ? drawn(value) : value)))
}

const drawn = (view: View): View => (view === false ? nothing : Array.isArray(view) ? view.map(drawn) : view)

/** Which values of a template stand in the page, and not in a tag. */
const contentsOf = madeOnce((strings: TemplateStringsArray) => {
  let text = ''
  return strings.map((part) => ((text += part), text.lastIndexOf('<') <= text.lastIndexOf('>')))
})

export interface Head {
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
  return back && html`<button class="back" @click=${back[1]}>‹ ${back[0]}</button>`
}

/** A whole screen: its head, and its parts one below the other. */
export function page({ back, title, sub, tools }: Head, ...parts: View[]): TemplateResult {
  return html`<main class="page">
    <header class="head">
      ${backLink(back)}
      <div class="head-line">
        <h1>${title}</h1>
        ${tools}
      </div>
      ${!!sub && note(sub)}
    </header>
    ${parts}
  </main>`
}

/** A part of a screen on its own ground; `more` stands at the right of its title, and `key` is that of its record. */
export function card(title: View, body: View, more?: View, key?: RecordKey): TemplateResult {
  return html`<section class="card" data-record=${recordKey(key)}>
    ${!!(title || more) && html`<h2>${title}${!!more && html`<span class="more">${more}</span>`}</h2>`}
    ${body}
  </section>`
}

/** A card without a title. */
export const panel = (body: View, more?: View, key?: RecordKey) => card('', body, more, key)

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
export function facts(...pairs: (readonly [label: View, value: View] | false)[]): TemplateResult {
  return html`<dl class="facts">
    ${pairs
      .filter((pair) => pair !== false)
      .map(([label, value]) => {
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

/** A sentence in a table's cell, which wraps there. */
export const wrapping = (text: View) => html`<span class="wraps">${text}</span>`

/** A text with a smaller one beneath it, for a table's cell. */
export const twoLines = (text: View, small: View) => html`${text}<small class="under">${small}</small>`

/** What stands small at the foot of a page, each line after a "·". */
export function notes(...lines: View[]): TemplateResult {
  return html`<div class="notes">${lines.map((line) => line && html`<p>· ${line}</p>`)}</div>`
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
    ${act && !isBarred && html`<button class="btn small" @click=${act}>${again}</button>`}
  </div>`
}

/** Nothing to show yet, and what the user can do about it. */
export function empty(text: View, next?: View, icon = '📭'): TemplateResult {
  return html`<div class="empty"><span>${icon}</span>${text}${next}</div>`
}

/** Stands where the user has no right to look. */
export function locked(text: View, ...lines: View[]): TemplateResult {
  return html`<section class="card empty">
    <span>🔒</span><b>${text}</b>${lines.map((line) => html`<p>${line}</p>`)}
  </section>`
}

/** Shows a message for a moment; `ok` false marks a failure, which stays as long as it takes to read. */
export function toast(msg: string, ok?: boolean) {
  // An earlier failure may still stand at the same place.
  document.querySelector('.toast.bad')?.remove()
  const box = document.createElement('div')
  box.className = ok === false ? 'toast bad' : 'toast'
  box.setAttribute('role', ok === false ? 'alert' : 'status')
  box.textContent = msg
  document.body.append(box)
  // In the browser's top layer a message stands above dialogs too.
  if ('popover' in box) {
    box.popover = 'manual'
    box.showPopover()
  }
  const stays = ok === false ? Math.min(2000 + 150 * msg.length, 12_000) : 1300
  setTimeout(() => box.classList.add('going'), stays)
  setTimeout(() => box.remove(), stays + 350)
}

type Look = '' | 'main' | 'danger' | 'good' | 'small' | 'small main' | 'small danger' | 'small current'

/** What a tap does. A way that is closed to the user (`to` of the shell) does nothing, and isn't drawn. */
export type Act = (() => unknown) | undefined

/** A button that rests until what it started has finished: a double tap does nothing twice. */
export const button = (text: View, act: Act, look: Look = '', meanwhile?: string) =>
  resting(`btn ${look}`, text, act, meanwhile)

/** As `button`, with the look of a link within a text or at the right of a card's title. */
export const link = (text: View, act: Act) => resting('link', text, act)

function resting(look: string, text: View, act: Act, meanwhile?: string): TemplateResult {
  if (!act) return html``
  return html`<button
    type="button"
    class=${look}
    @click=${(event: MouseEvent) => busy(event.currentTarget as HTMLElement, act, meanwhile)}
  >
    ${text}
  </button>`
}

/** What can be done with a table's record: a link, or a button where it is what comes next. */
export const step = (text: View, act: Act, isNext: boolean): TemplateResult =>
  isNext ? button(text, act, 'small main') : link(text, act)

/** Several links beside each other, in a table's cell or at the right of a card's title. */
export function links(...each: View[]): TemplateResult {
  return html`<span class="links">${each.filter((view) => view !== false)}</span>`
}

/** Runs the work while the element is marked busy, showing `meanwhile` in its place; ignored if it is busy. */
export async function busy(element: HTMLElement | null, act: () => unknown, meanwhile = '') {
  if (element?.ariaBusy === 'true') return
  const work = act()
  if (!(work instanceof Promise)) return
  if (element) {
    element.ariaBusy = element.ariaDisabled = 'true'
    element.dataset.busy = meanwhile
  }
  try {
    await work
  } catch (error) {
    toast('操作没有完成，请重试', false)
    throw error
  } finally {
    if (element) {
      element.ariaBusy = element.ariaDisabled = null
      delete element.dataset.busy
    }
    drawAgain()
  }
}

type Answer = readonly [text: View, act: () => unknown]

/**
 * The two answers to a request, in the same places on every screen: no at the left, yes at the right. So nobody rejects
 * by habit what they mean to approve.
 */
export function decision(no: Answer, yes: Answer, look: '' | 'small' | 'link' = ''): TemplateResult[] {
  if (look === 'link') return [link(...no), step(...yes, true)]
  return look
    ? [button(...no, 'small danger'), button(...yes, 'small main')]
    : [button(...no, 'danger'), button(...yes, 'main')]
}

/** Buttons of any number, which wrap. On a phone, the large ones of a page stand in two even columns. */
export function buttons(...each: View[]): TemplateResult {
  return html`<div class="buttons">${each}</div>`
}

/** Buttons side by side, sharing the width. */
export function actions(...buttons: View[]): TemplateResult {
  return html`<div class="actions">${buttons}</div>`
}

/** A list's buttons and ways to other screens above it: small, in one line, so that its first records are in sight. */
export function ways(...buttons: View[]): TemplateResult {
  return html`<div class="chips ways">${buttons}</div>`
}

/**
 * A page's way to something new. It stands in the line of the title, whichever part of the page draws it. A page has one,
 * or an `actionBar`.
 */
export function adding(text: View, act: Act, meanwhile?: string): TemplateResult {
  if (!act) return html``
  return html`<div class="adding">${button(text, act, 'small main', meanwhile)}</div>`
}

/** The last part of a page: its buttons stay in sight at the bottom while the page scrolls. */
export function actionBar(...buttons: View[]): TemplateResult {
  return html`<div class="actions bar-below">${buttons}</div>`
}

/** "↑" and "↓" of an entry in a list that the user arranges. `name` tells those of one entry from the others'. */
export function moveButtons<T>(list: T[], at: number, name: string, moved: () => unknown): TemplateResult {
  const move = (by: 1 | -1) => {
    list.splice(at + by, 0, ...list.splice(at, 1))
    moved()
  }
  return html`<button class="icon" aria-label="上移${name}" ?disabled=${!at} @click=${() => move(-1)}>
      ↑
    </button>
    <button class="icon" aria-label="下移${name}" ?disabled=${at === list.length - 1} @click=${() => move(1)}>
      ↓
    </button>`
}

/** Joins what is there with " · ". */
export const dotted = (...parts: unknown[]) => parts.filter(Boolean).join(' · ')

/** 2025-03-05 08:05, from a record's time. */
export const minuteOf = (at: string) => at.slice(0, 16)

/** How a search compares texts: "m8x30" finds "M8×30", and "m8 x 30" too. */
export const soughtText = (text: string) =>
  narrow(text).toLowerCase().replace(/[×*]/g, 'x').replace(/\s/g, '')
