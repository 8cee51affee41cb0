import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { search } from './choices'
import { fmt } from './figures'
import type { View } from './page'
import { worded } from './words'

/** Nobody scrolls through more choices than this, and a browser takes seconds to lay out thousands. */
const MOST = 200

interface DropDown<Key> {
  id: string
  choices: readonly (readonly [key: Key, text: View])[]
  chosen: Key | undefined
  choose(key: Key | undefined): void
  /** The text of a first entry that stands for no choice. */
  none: string | false
  /** What was typed into the search box of a long list. */
  query: string
  find(query: string): void
}

/** A list that folds out. A long one gets a search box, and offers the first choices that fit it. */
export function dropDown<Key>({ id, choices, chosen, choose, none, query, find }: DropDown<Key>) {
  const isLong = choices.length > MOST
  const wanted = query.trim().toLowerCase()
  const fitting = isLong ? choices.filter(([, text]) => String(text).toLowerCase().includes(wanted)) : choices
  const shown = fitting.slice(0, MOST)
  if (!shown.some(([key]) => key === chosen)) shown.unshift(...choices.filter(([key]) => key === chosen))
  return html`${isLong ? html`<div class="select-search">${search(query, `在 ${fmt(choices.length)} 项中搜索`, find)}</div>` : nothing}
    <select
      id=${id}
      @change=${({ target }: Event) => choose(shown[Number((target as HTMLSelectElement).value)]?.[0])}
    >
      ${none === false ? nothing : html`<option value="-1" .selected=${live(chosen === undefined)}>${none}</option>`}
      ${shown.map(([key, text], at) => html`<option value=${at} .selected=${live(key === chosen)}>${worded(text)}</option>`)}
      ${fitting.length > MOST ? html`<option disabled>还有 ${fmt(fitting.length - MOST)} 项，请输入关键字搜索</option>` : nothing}
    </select>`
}
