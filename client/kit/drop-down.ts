import { live } from 'lit-html/directives/live.js'
import { html, type View } from './page'
import { searchable } from './searchable'

interface DropDown<Key> {
  id: string
  choices: readonly (readonly [key: Key, text: View])[]
  chosen: Key | undefined
  choose(key: Key | undefined): void
  /** The text of a first entry that stands for no choice. */
  none: string | false
}

/** A list that folds out. A long one gets a search box, and offers the first choices that fit it. */
export function dropDown<Key>({ id, choices, chosen, choose, none }: DropDown<Key>) {
  return searchable(
    choices,
    (key) => key === chosen,
    (shown, rest) =>
      html`<select
        id=${id}
        @change=${({ target }: Event) => choose(shown[Number((target as HTMLSelectElement).value)]?.[0])}
      >
        ${none !== false && html`<option value="-1" .selected=${live(chosen === undefined)}>${none}</option>`}
        ${shown.map(([key, text], at) => html`<option value=${at} .selected=${live(key === chosen)}>${text}</option>`)}
        ${rest && html`<option disabled>${rest}</option>`}
      </select>`,
  )
}
