import { html, nothing, type TemplateResult } from 'lit-html'
import { fmt } from './figures'
import { isLong, stretches, TABLE_ROWS } from './long-list'
import type { View } from './page'
import { tapped } from './rows'

/** A heading and the cell of a record; `n` sets figures to the right. */
type Column<Record> = readonly [heading: View, cell: (record: Record, at: number) => View, align?: 'n']

interface Options<Record> {
  /** What stands there when there are no records. */
  none?: View
  /** What a tap on a record does; buttons in its cells keep their own taps. */
  open?: (record: Record) => unknown
  /** A last line under the records, one cell a column. */
  total?: readonly View[]
}

/**
 * Records in columns; one that is `false` is left out. Numbers get their digits grouped; a table wider than its card
 * scrolls inside it, and of a long one only the lines near the screen are drawn.
 */
export function table<Record>(
  records: readonly Record[],
  given: readonly (Column<Record> | false)[],
  { none = '暂无数据', open, total }: Options<Record> = {},
): TemplateResult {
  const columns = given.filter((column) => column !== false)
  const cells = columns.map(([, cell, align = '']) => [cell, align] as const)
  const line = (record: Record, at: number) =>
    html`<tr class=${open ? 'taps' : ''} @click=${open && tapped(() => open(record))}>
      ${cells.map(([cell, align], column) => {
        const view = shown(cell(record, at))
        return html`<td class=${align}>
          ${open && !column ? html`<button type="button" class="opens">${view}</button>` : view}
        </td>`
      })}
    </tr>`
  const noLine = html`<tr>
    <td class="none" colspan=${columns.length}>${none}</td>
  </tr>`
  return html`<div class="scroll" tabindex="0">
    <table>
      <thead>
        <tr>
          ${columns.map(([heading, , align = '']) => (heading ? html`<th class=${align}>${heading}</th>` : html`<td></td>`))}
        </tr>
      </thead>
      ${
        isLong(records)
          ? stretches(TABLE_ROWS, records, line)
          : html`<tbody>
              ${records.length ? records.map(line) : noLine}
            </tbody>`
      }
      ${
        total && records.length
          ? html`<tfoot>
              <tr>
                ${total.map((cell, at) => html`<td class=${cells[at]?.[1] ?? ''}>${typeof cell === 'number' ? fmt(cell) : cell}</td>`)}
              </tr>
            </tfoot>`
          : nothing
      }
    </table>
  </div>`
}

function shown(cell: View) {
  if (typeof cell === 'number') return fmt(cell)
  return cell === undefined || cell === null || cell === '' ? '—' : cell
}
