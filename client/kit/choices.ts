/** Choosing what a screen shows: tabs, filters, a month, a search. */
import { type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import { thisMonth } from '../../api/times'
import { html, busy, link, type View } from './page'
import { typed } from './drawing'

type Options<Key> = readonly (readonly [key: Key, text: View])[]

/** Options whose texts are their own keys. */
export function asOptions<Key extends string | number>(keys: readonly Key[]) {
  return keys.map((key) => [key, key] as const)
}

/** A row of chips of which one is chosen: filters, scopes, periods. */
export function chips<Key>(
  options: Options<Key>,
  chosen: Key,
  choose: (key: Key) => unknown,
): TemplateResult {
  return oneOf('chips', 'chip', options, chosen, choose)
}

/** The main parts of a screen, of which one is shown. Keep the open one in the module: it survives leaving. */
export function tabs<Key>(options: Options<Key>, chosen: Key, choose: (key: Key) => unknown): TemplateResult {
  return oneOf('strip', 'tab', options, chosen, choose)
}

function oneOf<Key>(
  group: string,
  each: string,
  options: Options<Key>,
  chosen: Key,
  choose: (key: Key) => unknown,
) {
  return html`<div class=${group} role="group">
    ${options.map(
      ([key, text]) =>
        html`<button
          type="button"
          class="${each} ${key === chosen ? 'on' : ''}"
          aria-pressed=${key === chosen}
          @click=${() => choose(key)}
          ${ref(key === chosen ? bringIntoSight : undefined)}
        >
          ${text}
        </button>`,
    )}
  </div>`
}

/** Turns a state round, which a `tag` beside it may name. It moves once the back end has taken the change. */
export function toggle(name: string, isOn: boolean, turn: () => unknown): TemplateResult {
  const flip = (event: Event) => {
    event.preventDefault()
    void busy(event.currentTarget as HTMLElement, turn)
  }
  return html`<input
    type="checkbox"
    role="switch"
    class="switch"
    aria-label=${name}
    .checked=${live(isOn)}
    @click=${flip}
  />`
}

/** Moves a row that is wider than the screen, so that its chosen option stands in the middle. */
function bringIntoSight(option?: Element) {
  if (!option) return
  requestAnimationFrame(() => {
    const row = option.parentElement!
    const middle = ({ left, right }: DOMRect) => (left + right) / 2
    row.scrollLeft += middle(option.getBoundingClientRect()) - middle(row.getBoundingClientRect())
  })
}

/**
 * A search box that may redraw the screen at each change: focus, caret and an unfinished Chinese input stay, and
 * `search` hears only of finished text.
 */
export function search(query: string, hint: string, search: (query: string) => unknown): TemplateResult {
  const tell = (event: Event) => search((event.target as HTMLInputElement).value)
  return html`<input
    class="search"
    type="search"
    placeholder="🔍 ${hint}"
    aria-label=${hint}
    .value=${typed(query)}
    @compositionend=${tell}
    @input=${(event: InputEvent) => event.isComposing || tell(event)}
  />`
}

/** Chooses the month that a screen shows, as 2026-12. In a form, a month is `field.month`. */
export function monthChoice(label: string, month: string, pick: (month: string) => unknown): TemplateResult {
  function tell(event: Event) {
    const { value } = event.target as HTMLInputElement
    // While a year is being typed, the field passes through years such as 0002.
    if (/^(19|2\d)\d\d-(0[1-9]|1[0-2])$/.test(value)) pick(value)
  }
  return html`<input class="search" type="month" aria-label=${label} .value=${month} @change=${tell} />`
}

/** Narrows a list to one month, or shows all of it while there is none. */
export const monthFilter = (label: string, month: string, pick: (month: string) => unknown) =>
  month
    ? html`<div>${monthChoice(label, month, pick)} ${link('全部月份', () => pick(''))}</div>`
    : html`<div>${link('按月查看', () => pick(thisMonth()))}</div>`
