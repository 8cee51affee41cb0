/** The detail table: rows of texts with an amount in the last column, and their running total. */
import type { Field } from '../../../../../api/approval/model'
import { round, sum, numberWithUnit, plainNumber, typedNumber } from '../../../../../api/money'
import { numberIn } from '../../../../../api/measures'
import { html, link, note, spread } from '../../../../kit/page'
import { typed } from '../../../../kit/drawing'
import type { Control, Entry } from './entry'
import './detail-table.css'

/** These cells hold a few digits; the others hold words, and get more room. */
const SHORT = /日期|数量|单价|金额|单位/

/** `amounts` are the fields that take over each new total, which `totalled` hears. */
export function detailTable(
  { cols }: Field,
  totalled: (total: string) => void,
  amounts: readonly string[] = [],
): Control {
  const columns = cols?.length ? cols : ['日期', '费用项目', '金额']
  const blank = () => columns.map(() => '')
  const factors = ['数量', '单价'].map((title) => columns.indexOf(title))
  /** A new quantity or price gives the row its amount, which can still be typed over. */
  function entered(cells: string[], column: number, text: string) {
    const next = cells.with(column, text)
    if (!factors.includes(column) || factors.some((each) => !next[each]?.trim())) return next
    const [qty = NaN, price = NaN] = factors.map((each) => numberWithUnit(next[each]!))
    return next.with(columns.length - 1, Number.isFinite(qty * price) ? String(round(qty * price)) : '')
  }
  return ({ rows = [blank(), blank()] }, hold, id) => {
    const change = (next: string[][]) => {
      hold({ text: '', rows: next })
      totalled(totalOf(next))
    }
    const cell = (cells: string[], at: number, column: number) => {
      const isAmount = column === columns.length - 1
      const type = ({ target }: Event) =>
        change(rows.with(at, entered(cells, column, (target as HTMLInputElement).value)))
      return html`<div class="detail-cell">
        <span>${columns[column]}</span>
        <input
          aria-label="第 ${at + 1} 行${columns[column]}"
          placeholder=${isAmount ? '金额' : columns[column]}
          inputmode=${isAmount || factors.includes(column) ? 'decimal' : 'text'}
          maxlength="100"
          .value=${typed(cells[column] ?? '')}
          @input=${type}
        />
      </div>`
    }
    const line = (cells: string[], at: number) =>
      html`<div class="detail-row">
        ${columns.map((_, column) => cell(cells, at, column))}
        <button type="button" aria-label="删除第 ${at + 1} 行" @click=${() => change(rows.toSpliced(at, 1))}>
          ×
        </button>
      </div>`
    return html`<div
        class="detail-table ${columns.length > 3 ? 'many' : ''}"
        id=${id}
        .style=${`--columns: ${columns.map((title) => (SHORT.test(title) ? '2fr' : '3fr')).join(' ')}`}
      >
        ${columns.map((title) => html`<span>${title}</span>`)}<span></span> ${rows.map(line)}
      </div>
      ${spread(
        link('+ 添加一行', () => change([...rows, blank()])),
        html`合计 <b class="num">¥${totalOf(rows)}</b>`,
      )}
      ${amounts.length > 0 && note(`合计自动回填到「${amounts.join('」「')}」，也可手动改`)}`
  }
}

/** "20元" is as much as 20. A text, which some tables end with, counts nothing. */
const amountIn = (text = '') => numberIn(text, '元')

const totalOf = (rows: string[][]) => round(sum(rows, (cells) => amountIn(cells.at(-1)) || 0)).toFixed(2)

/** An amount such as "0,5" or "20张" would be missing from the total, and so would one whose price is no number. */
export function amountFault({ cols = [] }: Field, { rows = [] }: Entry, id: string) {
  const title = cols.at(-1) ?? '金额'
  const price = cols.indexOf('单价')
  const isAmount = /[额价费计]$/.test(title)
  const isMissing = (text = '', priced = '') =>
    text.trim()
      ? (isAmount || /^[\d.,]+$/.test(plainNumber(text))) && Number.isNaN(amountIn(text))
      : isAmount && priced.trim() !== ''
  const at = rows.findIndex((cells) => isMissing(cells.at(-1), cells[price]))
  return at < 0 ? undefined : { text: `第 ${at + 1} 行的金额请填数字`, id }
}

/** "11-26 打车 ¥35 ｜ 合计 ¥35.00"; empty while no row is filled in. */
export function tableText(rows: string[][]) {
  const lines = rows
    .map((cells) => cells.map((cell) => cell.trim()))
    .filter((cells) => cells.some(Boolean))
    .map((cells) => [...cells.slice(0, -1), `¥${bareFigure(cells.at(-1)!)}`].join(' '))
  return lines.length ? `${lines.join(' ; ')} ｜ 合计 ¥${totalOf(rows)}` : ''
}

/** Without its unit; "35.50" and a text stay as they were typed. */
export function bareFigure(typed: string, unit = '元') {
  const figure = Number.isNaN(typedNumber(typed)) ? numberIn(typed, unit) : NaN
  return Number.isNaN(figure) ? plainNumber(typed) : String(figure)
}
