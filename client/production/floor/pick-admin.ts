/** The storekeeper's view of the material requests from the shop floor. */
import type { DataOf } from '../../../api/contract'
import type { PickRequest } from '../../../api/production/floor/picks'
import { shortTime } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { html, stack, actions, button, callout, card, heading, note, wrapping } from '../../kit/page'
import { askText, askWhich, sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis } from '../../kit/records'
import { field, form } from '../../kit/form'
import { manyCards } from '../../kit/long-list'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, redraw } from '../../shell/routing/routing'
import { WAREHOUSES, whOf, WSTOCK } from '../../warehouse/stock/records'
import { heldFor, storesFor, WEIGHTS } from '../goods'
import { PICK_COLUMNS, pickTag, quantity, stockCell } from './labels'

/**
 * The waiting requests are counted from the list itself, while the number of issued ones comes
 * from the counts reply. It therefore needn't match the rows in the table below it.
 */
export async function vPickAdmin() {
  const [{ waiting, issued }, counts] = await ready(
    [WSTOCK, WEIGHTS, WAREHOUSES],
    apiGet('/floor/picks/store'),
    apiGet('/floor/picks/counts'),
  )
  drawPage(
    {
      back: backTo('返回 WMS 仓储', 'vWms'),
      title: '📦 领料单（仓管）',
      sub: '员工扫码领料 → 仓管确认发料',
    },
    kpis(
      kpi('待发料', fmt(waiting.length), '单', '需处理', waiting.length ? 'wn' : ''),
      kpi('已发料', fmt(counts.issued), '单', '累计'),
      kpi('涉及物料', counts.materials, '种', '去重'),
      kpi('领料人', counts.workers, '人', '去重'),
    ),
    waiting.length
      ? [heading(`待发料（${waiting.length}）`), manyCards(waiting, waitingCard, { line: 200 })]
      : callout('✓ 没有待发料的领料单', 'green'),
    card(`已发料（${counts.issued}）`, table(issued, PICK_COLUMNS, { key: ({ no }) => no, none: '暂无' })),
  )
}

/**
 * The warehouse and stock columns both ask heldFor with the warehouse of the line, as issueSome
 * does for its proposal, so the card and the sheet start from the same figures.
 */
function waitingCard(request: PickRequest) {
  const { no, step, rt, by, at, items } = request
  return card(
    step,
    stack(
      html`<p class="note">${no} · ${rt} · ${by} · ${shortTime(at)}</p>`,
      table(items, [
        ['物料', ({ name }) => wrapping(name)],
        ['数量', quantity, 'n'],
        ['仓库', (line) => whOf(heldFor(line, line.wh).wh).name],
        ['库存', (line) => stockCell(heldFor(line, line.wh)), 'n'],
      ]),
      may('wms.edit') &&
        actions(
          button('退回', () => turnDown(no), 'danger'),
          button('分批发料', () => issueSome(request)),
          button('✓ 确认发料并扣库存', () => issue(request), 'main'),
        ),
    ),
    pickTag(request),
    no,
  )
}

/**
 * A cancelled dialog and a reason of blanks alike end here, and nothing is sent.
 */
async function turnDown(no: string) {
  const why = (await askText(`为什么退回 ${no}？领料人会收到`))?.trim()
  if (why) await saved(apiPost('/floor/pick/refuse', { no, why }), { done: '已退回' })
}

/** Whoever can't hand out all of it, or not at once, says how much goes out now. */
function issueSome(request: PickRequest) {
  // Fields are keyed by the position of the line, not by material, so two lines of the same name
  // keep separate quantities and the values go back in the order of the items.
  const entry = form(
    Object.fromEntries(
      request.items.map((line, at) => {
        const { qty, covers } = heldFor(line, line.wh)
        // Only an explicit false lowers the proposal. For a line of 10 where heldFor answers qty 4
        // and covers false, 4 is proposed; where covers is undefined, it stays 10.
        const value = covers === false ? qty : line.qty
        const label = `${line.name}（申领 ${quantity(line)}）`
        // The limit is what was requested, not what is in stock. Zero is allowed and leaves the
        // line out of this issue, but an empty field is not, as every position needs a number.
        return [at, field.number(label, { value, required: true, min: 0, max: line.qty })]
      }),
    ),
  )
  sheet(`分批发料 · ${request.no}`, (box) => [
    note('填这次发多少，没发完的转为新的领料单继续待发。'),
    entry.view('确认发料并扣库存', (values) =>
      issue(
        request,
        request.items.map((_, at) => values[at]!),
        box.close,
      ),
    ),
  ])
}

/**
 * Serves the full issue, without `given`, and the partial one. The changed quantities in `wanted`
 * only decide which warehouses matter; the request carries `given` itself.
 */
async function issue({ no, items }: PickRequest, given?: number[], close?: () => unknown) {
  const wanted = given ? items.map((line, at) => ({ ...line, qty: given[at]! })) : items
  // Lines with nothing to issue and those at LINE_STORE have no say in the warehouse. With 5 and 0
  // given, only the first line counts.
  const stores = storesFor(wanted.filter(({ wh, qty }) => qty && wh !== LINE_STORE))
  const [only, another] = stores
  const wh = another
    ? await askWhich(
        '从哪个仓库发料？',
        stores.map((id) => [id, whOf(id).name]),
      )
    : only
  // Stops only where a question was asked and not answered. Where no warehouse had to be found,
  // `wh` is undefined too, and the issue goes on.
  if (another && !wh) return
  const done = ({ vno, later }: DataOf<'POST /floor/pick/issue'>) =>
    [
      `已发料：${no}，${vno ? `已自动生成凭证 ${vno}（已记账）` : '领料已发出（未匹配到单价，未自动记账）'}`,
      later && `没发完的转 ${later}，待发料`,
    ]
      .filter(Boolean)
      .join('；')
  // Only this path closes the sheet. After a refusal, the page is redrawn without that call.
  const next = () => (close?.(), redraw())
  // After a refusal too: another storekeeper may have issued it, or the stock has moved.
  await saved(apiPost('/floor/pick/issue', { no, wh, given }), { done, next, refused: redraw })
}
