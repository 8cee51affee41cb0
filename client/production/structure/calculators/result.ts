import type { ResultRow } from '../../../../api/production/structure/calculator'
import { html, facts } from '../../../kit/page'
import { toned } from '../../../kit/records'
import { subheading } from '../layout'

/** A calculator's figures, one on each line; nothing while there are none. */
export function resultPanel(rows: readonly ResultRow[], title?: string) {
  if (!rows.length) return false
  const figures = rows.map(
    ([label, value, isMain]) => [label, isMain ? toned(value, 'blue') : value] as const,
  )
  return html`<div role="status">${title && subheading(title)} ${facts(...figures)}</div>`
}
