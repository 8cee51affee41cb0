import { html, nothing, type TemplateResult } from 'lit-html'
import { fmt } from './figures'
import { isLong, STACKED_ROWS, stretches, TABLE_ROWS } from './long-list'
import type { View } from './page'
import { tapped } from './rows'

/**
 * A heading, the cell of a record, and what the cell is to it: `n` sets figures to the right. On a phone, a record of a
 * wide table stands as a row: its `name` first, `sum` and `state` beside it, and the links, `acts`, at its end. Without a
 * word, the first column is the name, and tags and links are found by themselves.
 */
type Column<Record> = readonly [heading: View, cell: (record: Record, at: number) => View, is?: Is]
type Is = 'n' | 'name' | 'sum' | 'state' | 'acts'

interface Options<Record> {
  /** What stands there when there are no records. */
  none?: View
  /** What a tap on a record does; buttons in its cells keep their own taps. */
  open?: (record: Record) => unknown
  /** A last line under the records, one cell a column. */
  total?: readonly View[]
  /** A real matrix, which is read across and down: it keeps its columns on a phone too. */
  flat?: boolean
}

/** So many columns fit beside each other on a phone. */
const NARROW = 4

/**
 * Records in columns; one that is `false` is left out. Numbers get their digits grouped; of a long table only the lines
 * near the screen are drawn. On a phone, a wide one turns its records into rows.
 */
export function table<Record>(
  records: readonly Record[],
  given: readonly (Column<Record> | false)[],
  { none = '暂无数据', open, total, flat = false }: Options<Record> = {},
): TemplateResult {
  const columns = given.filter((column) => column !== false)
  const stacks = !flat && columns.length > NARROW
  const named = columns.findIndex(([, , is]) => is === 'name')
  const name = Math.max(0, named)
  const cells = columns.map(([heading, cell, is = ''], column) => {
    const look = `${is === 'sum' ? 'n sum' : is} ${column === name ? 'name' : ''}`.trim()
    return { cell, look, head: stacks && typeof heading === 'string' ? heading : nothing }
  })
  const line = (record: Record, at: number) =>
    html`<tr role="row" class=${open ? 'taps' : ''} @click=${open && tapped(() => open(record))}>
      ${cells.map(({ cell, look, head }, column) => {
        const view = shown(cell(record, at))
        return html`<td role="cell" class=${look} data-head=${head}>
          ${open && column === name ? html`<button type="button" class="opens">${view}</button>` : view}
        </td>`
      })}
    </tr>`
  const noLine = html`<tr role="row">
    <td role="cell" class="none" colspan=${columns.length}>${none}</td>
  </tr>`
  const totalled = (cell: View, at: number) =>
    html`<td role="cell" class=${cells[at]?.look ?? ''} data-head=${cells[at]?.head ?? nothing}>
      ${typeof cell === 'number' ? fmt(cell) : cell}
    </td>`
  // A screen reader would take a table whose lines are laid out as rows for a heap of texts, so the roles are said.
  return html`<div class="scroll ${stacks ? 'stacks' : ''} ${flat ? 'matrix' : ''}" tabindex="0">
    <table role="table">
      <thead role="rowgroup">
        <tr role="row">
          ${columns.map(([heading], at) =>
            heading
              ? html`<th role="columnheader" class=${cells[at]!.look}>${heading}</th>`
              : html`<td role="cell"></td>`,
          )}
        </tr>
      </thead>
      ${
        isLong(records)
          ? stretches(stacks ? STACKED_ROWS : TABLE_ROWS, records, line)
          : html`<tbody role="rowgroup">
              ${records.length ? records.map(line) : noLine}
            </tbody>`
      }
      ${
        total && records.length
          ? html`<tfoot role="rowgroup">
              <tr role="row">
                ${total.map(totalled)}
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
