/** An inbound note, on the screen and on paper. */
import { sum, yuan } from '../../../api/money'
import type { InboundNote } from '../../../api/purchasing/hub/records'
import { together } from '../../../api/warehouse/units'
import { figuresText } from '../../kit/amounts'
import { html, actions, button, link, card, panel, facts, notes, toast, stack, spread } from '../../kit/page'
import { fmt, tag, toned } from '../../kit/records'
import { printPage, printTable } from '../../kit/print'
import { table } from '../../kit/table'
import { myCompany, may } from '../../shell/session/user'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, show, to } from '../../shell/routing/routing'
import { below, hint, named } from '../texts'
import { hubLock } from './forms-and-figures'

/**
 * Taken from the note's own type, so the helpers below follow any change to its lines.
 */
type Line = InboundNote['lines'][number]

/**
 * A missing price and a price of 0 both show as a dash.
 */
const priceOf = ({ price }: Line) => (price ? yuan(price) : '—')
/**
 * Uses the same test as `priceOf`, so price and value are dashed together. 4 pieces at 2.5 give
 * 10.
 */
const valueOf = ({ qty, price }: Line) => (price ? yuan(qty * price) : '—')

/**
 * Shows one note with its links to the order and the stock. The lock comes before the request, so
 * without the `prices` right nothing is fetched.
 */
export async function vInbDetail(no: string) {
  if (!may('prices')) return hubLock()
  // The number is encoded because a character such as & or # would otherwise cut the query short.
  const [note] = await ready([], apiGet(`/pur/inbound?no=${encodeURIComponent(no)}`))
  // A request can succeed and still bring no note; the user then gets a message and no page is
  // drawn.
  if (!note) return toast('入库单不存在', false)
  const { po, grn, sup, date, by, wh, whId, bin, lines } = note
  // Lines without a price add 0: 3 at 10 and 5 unpriced make 30. If the total is 0, its panel is
  // left out further down.
  const value = sum(lines, ({ qty, price = 0 }) => qty * price)
  // Shared by the way back and the link in the card, so both lead to the same order.
  const toOrder = () => show('vPoDetail', po)
  drawPage(
    { back: ['返回采购单', toOrder], title: `入库单 ${no}`, sub: `${date} · ${by} 经办` },
    panel(
      stack(
        spread(html`<b>📦 ${wh} / ${bin} 仓位</b>`, tag('已入库', 'green')),
        hint(`仓库编号 ${whId} ｜ 入库数量合计 ${figuresText(together(lines))}`),
      ),
    ),
    card(
      '单据关联',
      facts(
        ['采购单', link(`${po} ›`, toOrder)],
        ['验收单', grn],
        ['供应商', sup],
        ['收货时间', date],
        ['验收人', by],
        ['入库时间', date],
      ),
    ),
    card(
      `入库明细（${lines.length} 项）`,
      table(lines, [
        ['物料', ({ name }) => named(name)],
        ['入库数量', ({ qty, unit }) => `${fmt(qty)} ${unit}`, 'n'],
        ['单价', priceOf, 'n'],
        ['金额', valueOf, 'n'],
      ]),
    ),
    !!value && panel(spread('入库金额合计', toned(yuan(value), 'blue'))),
    actions(
      button('🖨 打印入库单', () => printNote(note)),
      button('📊 查看库存', to('vWhDetail', whId)),
    ),
    notes(
      '入库数量 = 验收合格数量，不良品不入库',
      '入库后库存自动增加，库位为所选仓位',
      '付款凭验收单 + 本入库单',
    ),
  )
}

/**
 * Prints from the record already on the screen, without another request. Prices go through the
 * same two helpers, so paper and screen show the same dashes.
 */
function printNote({ no, po, grn, sup, date, by, wh, bin, lines }: InboundNote) {
  // The short name heads the paper, or the full name if there is no short one. The full name is
  // added below only when it differs from the short one.
  const { name, shortName } = myCompany()
  // Each row alternates label and value. The table makes a heading of the cells at 0 and 2 and a
  // plain cell of those at 1 and 3, so a new row must keep this order.
  const heads = [
    ['供应商', sup || '—', '采购单号', po],
    ['收货仓库', wh, '入库仓位', bin],
    ['验收单号', grn, '经办人', by],
  ]
  // The line numbers on paper start at 1, hence `at + 1`.
  printPage(
    `入库单-${no}`,
    html`<article>
      <header>
        ${spread(html`<b>${shortName || name}</b>${shortName && shortName !== name && below(name)}`, html`入库单号：${no}<br />入库日期：${date}`)}
      </header>
      <h2>材 料 入 库 单</h2>
      <table>
        ${heads.map(
          (cells) =>
            html`<tr>
              ${cells.map((cell, at) => (at % 2 ? html`<td>${cell}</td>` : html`<th>${cell}</th>`))}
            </tr>`,
        )}
      </table>
      ${printTable([
        ['序号', '物料名称', '入库数量', '单位', '单价', '金额'],
        ...lines.map((line, at) => [
          at + 1,
          line.name,
          fmt(line.qty),
          line.unit,
          priceOf(line),
          valueOf(line),
        ]),
      ])}
      ${spread('仓库管理员：____________', `收货人：${by}`, '复核：____________')}
    </article>`,
  )
}
