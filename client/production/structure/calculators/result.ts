import { html, nothing } from 'lit-html'
import type { ResultRow } from '../../../../api/production/structure/calculator'

/** A calculator's figures, one on each line; nothing while there are none. */
export function resultPanel(rows: readonly ResultRow[], title?: string) {
  if (!rows.length) return nothing
  return html`<div class="plant-result" role="status">
    ${title ? html`<b>${title}</b>` : nothing}
    ${rows.map(
      ([label, value, emphasised]) =>
        html`<div class="plant-pair ${emphasised ? 'strong' : ''}">
          <span>${label}</span><b>${value}</b>
        </div>`,
    )}
  </div>`
}
