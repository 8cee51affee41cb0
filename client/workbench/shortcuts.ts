import { html } from 'lit-html'
import { card } from '../kit/page'
import { type PlainScreen, show } from '../shell/routing/routing'
import './workbench.css'

type Shortcut = [title: string, text: string, screen: PlainScreen, module?: string]

/** Cards that lead into other modules. One whose module the user lacks is hidden. */
export function shortcuts(heading: string, list: Shortcut[]) {
  const cards = list.map(
    ([title, text, screen, module = '']) =>
      html`<button data-perm=${module} @click=${() => show(screen)}>
        <b>${title}</b><small>${text}</small>
      </button>`,
  )
  return card(heading, html`<div class="shortcuts">${cards}</div>`)
}
