import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { View } from './page'

/** A row of chips of which one is chosen. */
export function chips<Key>(
  options: readonly (readonly [key: Key, text: View])[],
  chosen: Key,
  choose: (key: Key) => unknown,
): TemplateResult {
  return html`<div class="chips" role="group">
    ${options.map(
      ([key, text]) =>
        html`<button
          class="chip ${key === chosen ? 'on' : ''}"
          aria-pressed=${key === chosen}
          @click=${() => choose(key)}
        >
          ${text}
        </button>`,
    )}
  </div>`
}

/**
 * A search box that may redraw the screen at each change: focus, caret and an unfinished Chinese input stay, and
 * `search` hears only of finished text.
 */
export function search(query: string, hint: string, search: (query: string) => unknown): TemplateResult {
  let composing = false
  const tell = (event: Event) => search((event.target as HTMLInputElement).value)
  return html`<input
    class="search"
    type="search"
    placeholder="🔍 ${hint}"
    aria-label=${hint}
    .value=${live(query)}
    @compositionstart=${() => (composing = true)}
    @compositionend=${(event: Event) => {
      composing = false
      tell(event)
    }}
    @input=${(event: InputEvent) => composing || event.isComposing || tell(event)}
  />`
}
