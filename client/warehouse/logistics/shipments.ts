/** The shipments, the delivery note of one with its tracking, and the step to its next state. */
import { yuan } from '../../../api/money'
import { shortTime } from '../../../api/times'
import type { LogisticsOrder, Unnoted } from '../../../api/warehouse/logistics'
import { TRANSPORTING } from '../../../api/warehouse/duties'
import { LOGISTICS_STATES, type LogisticsState, nextStep } from '../../../api/warehouse/logistics/rules'
import {
  html,
  actionBar,
  adding,
  busy,
  button,
  card,
  panel,
  empty,
  note,
  type View,
  dotted,
  spread,
} from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { ask, askText } from '../../kit/dialogs'
import { fmt, tag, row, rows, timeline } from '../../kit/records'
import { printPage } from '../../kit/print'
import { table } from '../../kit/table'
import { myCompany, begunBy, may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, redraw, show } from '../../shell/routing/routing'
import { priceLine, whole } from './carrier-lines'
import { loadFigures, loadShipment, loadShipments, loadUnnoted } from './records'

const toList = () => show('vLogiOrders')

/**
 * Made once for the module and not per drawing, so what it holds outlasts a redraw of the list.
 * vLogiOrders reads `newest` from it for the request, then hands it `more` from the reply for the
 * button under the rows.
 */
const ordersReach = reach()

export async function vLogiOrders() {
  // The count comes from loadFigures, because the rows may be only the newest shipments and their
  // number would then be too small. loadUnnoted gives an empty list to users without the duty, so
  // its card is simply left out.
  const [{ count }, { rows: newest, more }, unnoted] = await ready(
    [],
    loadFigures(),
    loadShipments(ordersReach.newest),
    loadUnnoted(),
  )
  drawPage(
    {
      back: backTo('返回物流管理', 'vLogiHome'),
      title: '📦 发货单',
      sub: `共 ${count} 单 · 点卡片看单据`,
    },
    may(TRANSPORTING) && adding('＋ 新建发货单', () => show('vLogiOrderNew')),
    unnoted.length > 0 && card('已出库，还没有发货单', rows(unnoted, unnotedRow), `${unnoted.length} 批`),
    rows(newest, shipmentRow, empty('暂无发货单', begunBy(TRANSPORTING, note('点上方新建')))),
    ordersReach.more('查看更早的发货单', more),
  )
}

/**
 * The screen for a new shipment takes the number `no` as its second argument, so `undefined` has
 * to hold the first place.
 */
const unnotedRow = ({ no, rel, goods, at }: Unnoted) =>
  row({
    title: goods,
    text: dotted(rel, shortTime(at)),
    buttons: button('开发货单', () => show('vLogiOrderNew', undefined, no), 'small main'),
  })

/**
 * The Record type makes a state without a colour a type error.
 */
const COLOURS: Record<LogisticsState, Colour> = {
  待接单: 'amber',
  已接单: 'blue',
  运输中: 'blue',
  已签收: 'green',
}

/**
 * The state's tag becomes a button only where mayAdvance allows the step; otherwise it is plain.
 * The button's label names the state and the action, since its visible text is the state alone.
 * `currentTarget` is read inside the handler itself, as the browser clears it once the event is
 * done.
 */
function shipmentRow(order: LogisticsOrder) {
  const { st, wh } = order
  const mark = tag(st, COLOURS[st])
  return row({
    title: order.no,
    mark: mayAdvance(order)
      ? html`<button
          type="button"
          class="link"
          aria-label="${st}，推进状态"
          @click=${(event: Event) => busy(event.currentTarget as HTMLElement, () => advance(order))}
        >
          ${mark}
        </button>`
      : mark,
    text: [
      whole(dotted(order.cargo, [order.from, order.to].filter(Boolean).join(' → '))),
      whole(dotted(wh && `📤 ${wh.name}`, order.vname, order.date)),
      priceLine(yuan(order.fee), '查看单据 →'),
    ],
    open: () => show('vLogiOrderDetail', order.id),
  })
}

/**
 * loadShipment can answer from the device's copy when there is no network. A shipment that is not
 * found there comes back as undefined, and the user lands on the list.
 */
export async function vLogiOrderDetail(id: number) {
  const [order] = await ready([], loadShipment(id))
  if (!order) return toList()
  // toReversed makes a new array and leaves `order.track` as it was. The last entry comes first
  // and, at index 0, is the one in blue: of three entries, the third is on top.
  const track = order.track.toReversed().map(({ node, att, location, operator, remark }, at) => ({
    title: node,
    text: html`${dotted(att, location, operator)}${remark && html`<br />${remark}`}`,
    colour: at ? undefined : ('blue' as const),
  }))
  // The driver gets the paper first.
  const isNew = order.st === LOGISTICS_STATES[0]
  // Just one of the two buttons is the main one: printing in the first state, the next step in
  // later ones. In the last state mayAdvance is false and printing stands alone.
  return drawPage(
    { back: backTo('返回发货单', 'vLogiOrders'), title: '发货单详情', sub: '可打印 · 可签收' },
    panel(deliveryNote(order)),
    card('🚚 物流轨迹', timeline(track)),
    may(TRANSPORTING) && button('删除', () => removeOrder(id), 'danger'),
    actionBar(
      button('🖨 打印发货单', () => printPage(`发货单 ${order.no}`, deliveryNote(order)), isNew ? 'main' : ''),
      mayAdvance(order) && button(`推进状态（${order.st}）`, () => advance(order), isNew ? '' : 'main'),
    ),
  )
}

/**
 * Builds the paper for the panel on the screen and for printPage alike, so a change here shows in
 * both.
 */
function deliveryNote(order: LogisticsOrder) {
  const { wh, from, via, to } = order
  const company = myCompany().name
  // Parts that are empty drop out with their arrow: A, B and C give `A→（途经 B）→C`, and without
  // `via` it is `A→C`.
  const route = [from, via && `（途经 ${via}）`, to].filter(Boolean).join('→')
  const pair = (label: string, value: View, span = 1) =>
    html`<th scope="row">${label}</th>
      <td colspan=${span}>${value || '—'}</td>`
  // Each row fills four columns: two pairs of a heading and a cell, or one pair whose cell spans
  // three.
  const parties = [
    [pair('发货仓库', wh && `${wh.name}${wh.loc && `（${wh.loc}）`}`), pair('状态', order.st)],
    [pair('发货单位', company), pair('联系电话', order.fromTel)],
    pair('发货地址', order.fromAddr || from, 3),
    [pair('收货单位', order.toCo), pair('收货电话', order.toTel)],
    pair('收货地址', order.toAddr || to, 3),
    pair('运输线路', route, 3),
    [pair('承运商', order.vname), pair('车型', order.car)],
    [pair('运单号', order.trackingNo), pair('关联销售单', order.soNo)],
  ]
  // The total row has one entry per column and shows the order's own volume, weight and pieces;
  // nothing is added up from the items.
  return html`<article class="stacked logi-note" data-record=${order.no}>
    <header>
      <p>${company}</p>
      <h2>发 货 单</h2>
    </header>
    ${spread(`单号：${order.no}`, `发货日期：${order.date}`)}
    <table class="parties">
      <tbody>
        ${parties.map(
          (cells) =>
            html`<tr>
              ${cells}
            </tr>`,
        )}
      </tbody>
    </table>
    <h3>商品明细</h3>
    ${table(
      order.items,
      [
        ['序号', (_, at) => at + 1],
        ['品名', ({ name }) => name, 'name'],
        ['规格', ({ spec }) => spec || '—'],
        ['体积(m³)', ({ vol }) => vol || '—', 'n'],
        ['重量(kg)', ({ wt }) => wt || '—', 'n'],
        ['数量', ({ qty }) => qty || '—', 'n'],
      ],
      { total: ['合计', '', '', order.vol, order.weight, order.pieces] },
    )}
    ${spread(html`<b>运费合计：${yuan(order.fee)}</b>`, `件数：${fmt(order.pieces)} 件`, `体积：${fmt(order.vol)} m³`)}
    <p class="signs">
      ${['制单人', '承运人', '签收人', '签收日期'].map((who) => html`<span>${who}：__________</span>`)}
    </p>
  </article>`
}

/**
 * Both the duty and a following state are needed. advance relies on this check.
 */
const mayAdvance = ({ st }: LogisticsOrder) => may(TRANSPORTING) && nextStep(st) !== undefined

async function advance({ id, st, trackingNo: known }: LogisticsOrder) {
  // The `!` holds because both buttons that call advance are drawn only if mayAdvance is true.
  const status = nextStep(st)!
  const trackingNo = status === '运输中' ? await askText('请输入运单号（可留空）', known) : known
  // Only null ends the step here. An empty text goes on, since the tracking number may be left
  // out.
  if (trackingNo === null) return
  if (status === '已签收' && !(await ask('确认客户已签收？签收后不可撤销。'))) return
  await saved(apiPost('/logi/order/status', { id, status, trackingNo }), {
    done: `已更新为「${status}」`,
    next: toList,
    // A colleague may have taken the step already.
    refused: redraw,
  })
}

/**
 * Goes to the list afterwards, as the page of a deleted shipment has nothing left to show.
 */
async function removeOrder(id: number) {
  if (!(await ask('确定删除该物流单？'))) return
  await saved(apiPost('/logi/order/del', { id }), { done: '已删除', next: toList })
}
