import { nothing, type TemplateResult } from 'lit-html'
import { fmt, tapped } from './records'
import { isLong, STACKED_ROWS, stretches, TABLE_ROWS } from './long-list'
import { html, type View } from './page'
import { recordKey, type RecordKey } from './record-key'

/**
 * A heading, the cell of a record, and what the cell is to it: `n` sets figures to the right. On a phone, a record of a
 * wide table stands as a row: its `name` first, `sum` and `state` beside it, and at its end what is filled in, `entry`, or
 * tapped, `acts`. Without a word, the first column is the name, and all others stand below it with their headings.
 */
export type Column<Record> = readonly [heading: View, cell: (record: Record, at: number) => View, is?: Is]
type Is = 'n' | 'name' | 'sum' | 'state' | 'entry' | 'acts'

/** These headings say it themselves. */
const BY_HEADING = new Map<View, Is>([
  ['状态', 'state'],
  ['操作', 'acts'],
])

interface Options<Record> {
  /** The record's key: by it, a notice or a to-do finds its line. */
  key?: (record: Record) => RecordKey
  /** What stands there when there are no records. */
  none?: View
  /** What a tap on a record does; buttons in its cells keep their own taps. */
  open?: (record: Record) => unknown
  /** Whether a tap does it on this record, where not all can be opened. */
  opens?: (record: Record) => boolean
  /** A last line under the records, one cell a column. */
  total?: readonly View[]
}

/** So many columns fit beside each other on a phone, unless their cells are long: then one says what it is. */
const NARROW = 4

/**
 * Records in columns; one that is `false` is left out. Numbers get their digits grouped; of a long table only the lines
 * near the screen are drawn. On a phone, a wide one turns its records into rows.
 */
export function table<Record>(
  records: readonly Record[],
  given: readonly (Column<Record> | false)[],
  { key, none = '暂无数据', open, opens = () => open !== undefined, total }: Options<Record> = {},
): TemplateResult {
  const columns = given.filter((column) => column !== false)
  const stacks = columns.length > NARROW || columns.some(([, , is]) => is && is !== 'n')
  const name = Math.max(
    0,
    columns.findIndex(([, , is]) => is === 'name'),
  )
  const looks = columns.map(([heading, , is = BY_HEADING.get(heading) ?? '']) =>
    is === 'sum' ? 'n sum' : is === 'name' ? '' : is,
  )
  const heads = columns.map(([heading]) => stacks && typeof heading === 'string' && heading)
  const cell = (view: View, column: number, isName: boolean, isWay = false) =>
    html`<td
      role="cell"
      class="${looks[column]} ${isName ? 'name' : ''} ${view === BLANK || view === '' || view === false ? 'blank' : ''}"
      data-head=${heads[column]}
    >
      ${isWay ? html`<button type="button" class="opens">${view}</button>` : view}
    </td>`
  const line = (record: Record, at: number) => {
    const isWay = opens(record)
    return html`<tr
      role="row"
      class=${isWay ? 'taps' : ''}
      data-record=${recordKey(key?.(record))}
      @click=${isWay ? tapped(() => open?.(record)) : nothing}
    >
      ${columns.map(([, view], column) => {
        const isName = column === name
        return cell(shown(view(record, at)), column, isName, isName && isWay)
      })}
    </tr>`
  }
  const noLine = html`<tr role="row">
    <td role="cell" class="none" colspan=${columns.length}>${none}</td>
  </tr>`
  // What a total is called stands in its first cell, whichever column names the records.
  const called = total?.findIndex((view) => view !== '')
  // A screen reader would take a table whose lines are laid out as rows for a heap of texts, so the roles are said.
  return html`<div class="scroll ${stacks ? 'stacks' : ''}" tabindex="0">
    <table role="table">
      <thead role="rowgroup">
        <tr role="row">
          ${columns.map(([heading], at) =>
            heading
              ? html`<th role="columnheader" class=${looks[at]}>${heading}</th>`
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
        total &&
        records.length > 0 &&
        html`<tfoot role="rowgroup">
          <tr role="row">
            ${total.map((view, at) => cell(typeof view === 'number' ? fmt(view) : view, at, at === called))}
          </tr>
        </tfoot>`
      }
    </table>
  </div>`
}

/** Stands where a record has nothing to say. */
const BLANK = '—'

function shown(view: View) {
  if (typeof view === 'number') return fmt(view)
  return view === undefined || view === null || view === '' ? BLANK : view
}
