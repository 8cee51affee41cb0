/** Goods from one warehouse to another: what is on its way, a new transfer, and its receipt. */
import { typedNumber } from '../../../api/money'
import { dayText } from '../../../api/times'
import { mayTravel } from '../../../api/warehouse/rules'
import { TRANSFER_STATES } from '../../../api/warehouse/states'
import type { StockRow } from '../../../api/warehouse/stock'
import type { StockTransfer } from '../../../api/warehouse/transfers'
import { together } from '../../../api/warehouse/units'
import { figuresText } from '../../kit/amounts'
import { html, button, step, card, empty, notes, toast, stack, note } from '../../kit/page'
import { ask, askText, myConfirm } from '../../kit/dialogs'
import { fmt, tag, row, rows, kpi, kpisInLine } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { begunBy, may } from '../../shell/session/user'
import { countOf, windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, redraw, to } from '../../shell/routing/routing'
import { amount, named } from './goods-and-papers'
import {
  goodsStores,
  outside,
  stockByKey,
  stockChoices,
  warehouseChoices,
  WAREHOUSES,
  whOf,
  rowsIn,
  underway,
  usableNote,
  WSTOCK,
} from './records'

/**
 * Shows the transfers between warehouses and those that are out for processing, and lets the user
 * send, receive or take back goods. The fetched transfers are split by their state, and the cards
 * and the table by warehouse are worked out from these parts. The form offers only goods and
 * targets between which a transfer is allowed, and its submission posts the transfer, redraws the
 * page and then tells what was sent. Receipt in full, receipt in part and taking back all post to
 * the same address with different fields.
 */
const transfersReach = reach()

export async function vWMove() {
  // `total` heads the ledger card, while `transfers` holds only the window fetched so far. The
  // button under the table reaches further back.
  const [total, { rows: transfers, more }] = await ready(
    [WSTOCK, WAREHOUSES],
    countOf('stockTransfers'),
    windowOf('stockTransfers', { newest: transfersReach.newest }),
  )
  const moving = underway(transfers)
  // These two serve twice: they pick the warehouses worth a line in the table and fill its columns
  // there.
  const transfersFrom = (id: string) => moving.filter(({ fromWh }) => fromWh === id)
  const transfersTo = (id: string) => moving.filter(({ toWh }) => toWh === id)
  const away = outside(transfers)
  const late = moving.filter(isLate).length
  const busy = WAREHOUSES.filter(({ id }) => transfersFrom(id).length || transfersTo(id).length)
  drawPage(
    {
      back: backTo('返回多仓库', 'vWarehouses'),
      title: '🔁 跨仓调拨',
      sub: '源仓 → 目标仓 · 转运途中实时统计',
    },
    card(
      '🚛 转运在途',
      stack(
        kpisInLine(
          kpi('在途数量', figuresText(together(moving))),
          kpi('在途单数', moving.length, '单'),
          kpi('超时未到', late, '单', '', late ? 'dn' : ''),
        ),
        note('在途 = 已发出但目标仓未确认收货的数量'),
      ),
      `${moving.length} 单在途`,
    ),
    busy.length > 0 &&
      card(
        '按仓库分布（出库在途 / 待收货）',
        table(busy, [
          ['仓库', ({ name, id }) => named(name, id), 'name'],
          ['现有库存', ({ id }) => figuresText(together(rowsIn(id))), 'n'],
          ['已发出在途', ({ id }) => summary('−', transfersFrom(id)), 'n'],
          ['待收货', ({ id }) => summary('+', transfersTo(id)), 'n'],
        ]),
      ),
    moving.length > 0 && card(`运输中（${moving.length}）`, rows(moving, movingRow)),
    away.length > 0 && card(`委外加工（${away.length}）`, rows(away, outsideRow)),
    card(
      '调拨规则',
      notes(
        html`<b>成品仓之间</b>可互调（${goodsStores()
            .map(({ name }) => name)
            .join(' / ')}）`,
        html`<b>原料仓之间</b>（含冷库）也可互调，批次和有效期随货走`,
        html`原料由供应商<b>直送线边仓</b>，生产直接在线边仓领料，不走成品调拨`,
        '半成品、外协仓单独管理',
      ),
    ),
    may('wms.edit') && card('新建调拨', transferForm()),
    card(`调拨台账（${total}）`, [
      table(
        transfers,
        [
          ['单号', ({ no }) => no],
          ['物料', ({ name }) => name, 'name'],
          ['数量', amount, 'sum'],
          ['路径', wayOf],
          ['状态', ({ st }) => tag(st, TRANSFER_STATES[st].moving ? 'pur' : 'green')],
          moving.length > 0 && [
            '操作',
            (transfer) => moving.includes(transfer) && step('确认收货', () => receive(transfer), true),
          ],
        ],
        { key: ({ no }) => no, none: empty('暂无调拨', begunBy('wms.edit')) },
      ),
      transfersReach.more('查看更早的调拨', more),
    ]),
  )
}

/**
 * Strictly before today, so a transfer that is due today isn't late yet.
 */
const isLate = ({ eta }: StockTransfer) => eta < dayText()
const summary = (sign: string, transfers: StockTransfer[]) =>
  transfers.length ? `${sign}${figuresText(together(transfers))}（${transfers.length}单）` : '—'

function movingRow(transfer: StockTransfer) {
  const { no, name, qty, fromLoc, toLoc, date, carrier, eta } = transfer
  const [from, to] = [whOf(transfer.fromWh).name, whOf(transfer.toWh).name]
  return row({
    key: no,
    title: no,
    end: amount(transfer),
    edge: isLate(transfer) ? 'red' : 'pur',
    text: [
      name,
      `${from} ${fromLoc} → ${to} ${toLoc}`,
      `${date} 发出 ｜ ${carrier} ｜ 预计 ${eta}${isLate(transfer) ? ' ⚠ 超时' : ''}`,
      html`${tag(`${from} 已出库 −${fmt(qty)}`, 'red')} ${tag(`${to} 待收 +${fmt(qty)}`, 'green')}`,
    ],
    buttons: [
      button(`📥 确认收货入库（${to}）`, () => receive(transfer), 'small main'),
      button('只到一部分', () => receivePart(transfer), 'small'),
      may('wms.edit') && button('撤回', () => takeBack(transfer), 'small'),
    ],
  })
}

/** What comes back is entered by an 入库单, which asks how much was lost there, or used. */
function outsideRow(transfer: StockTransfer) {
  const { no, sku, name, qty, unit, date } = transfer
  return row({
    key: no,
    title: no,
    end: amount(transfer),
    edge: 'pur',
    text: [name, `${wayOf(transfer)} ｜ ${date} 送出`],
    buttons:
      may('wms.edit') && button('📥 登记回库', to('vWNewDoc', '入库', { sku, qty, unit }), 'small main'),
  })
}

/**
 * Goods out for processing show only who has them. Otherwise the way runs from warehouse to
 * warehouse, with the carrier in place of the source if `sent` is set.
 */
const wayOf = ({ fromWh, toWh, carrier, sent, st }: StockTransfer) =>
  TRANSFER_STATES[st].outside ? `在 ${carrier}` : `${sent ? carrier : whOf(fromWh).name}→${whOf(toWh).name}`

/**
 * The choice of goods drives the rest of the form: it changes the text about what is held, the
 * list of target stores and the target that is preselected. `chosen` links them, since the choices
 * of the target field are read through it.
 */
function transferForm() {
  /** The stores to which the chosen goods can go. */
  const targets = (key?: string) => {
    // Without a key, or with one that no row has, `from` is undefined. Then each store is tested
    // against itself, which gives those that take part in transfers at all.
    const from = stockByKey(key)?.wh
    return WAREHOUSES.filter((to) => (from ? to.id !== from && mayTravel(whOf(from), to) : mayTravel(to, to)))
  }
  // The call without a key gives the stores that goods may leave from. Rows elsewhere, or with
  // nothing left, aren't offered.
  const sources = new Set(targets().map(({ id }) => id))
  const movable = WSTOCK.filter(({ qty, wh }) => qty > 0 && sources.has(wh))
  let chosen: string | undefined
  const entry = form(
    {
      stock: field.select('物料', stockChoices(movable), {
        required: '请选择物料',
        none: '— 选择物料 —',
        note: movable.length ? undefined : button('先入库', to('vWNewDoc', '入库'), 'small main'),
      }),
      held: field.custom('当前所在', '', (): unknown => showHeld(stockByKey(entry.draft.stock))),
      qty: field.number('调拨数量', {
        value: 1,
        required: '请输入有效数量',
        // `required` deals with an empty field; this turns away 0 and negative numbers.
        check: (qty) => qty <= 0 && '请输入有效数量',
      }),
      toWh: field.select('目标仓库', () => warehouseChoices(targets(chosen)), { required: '请选择目标仓库' }),
      toLoc: field.text('目标堆位 / 库位', { hint: '如 A-05 / C1' }),
      note: field.text('调拨事由', { value: '旺季备货调配' }),
    },
    ({ stock }) => {
      // A change of another field ends here. Without this, picking a target store would at once
      // put it back to the first one.
      if (stock === chosen) return
      // Must be set before the target, because the choices of that field are worked out from
      // `chosen`. If no store fits, the target becomes undefined and `required` stops the
      // submission.
      chosen = stock
      entry.set({ toWh: targets(stock)[0]?.id })
    },
  )
  return entry.view('提交调拨', ({ stock, qty, toWh, toLoc, note }) => {
    // The chosen key stands for a code in one warehouse, and the row gives back both parts. The
    // source store is thus never asked for separately.
    const { sku, wh } = stockByKey(stock)!
    return saved(apiPost('/wms/move/send', { sku, fromWh: wh, qty, toWh, toLoc, note }), {
      alert: true,
      // The page is redrawn first, so the message appears over a list that has been drawn again
      // after the sending.
      next: (sent) => redraw().then(() => tellSent(sent)),
    })
  })
}

function showHeld(held?: StockRow) {
  const text =
    held &&
    `${held.name}：${whOf(held.wh).name} · 库位 ${held.loc} · 现有 ${held.qty} ${held.unit}${usableNote(held)}`
  return html`<p class="note">${text ?? '选择物料后显示'}</p>`
}

function tellSent({ no, name, qty, unit, fromWh, toWh }: StockTransfer) {
  const lines = [
    `单号：${no}`,
    `${name} ${qty} ${unit}`,
    `${whOf(fromWh).name} → ${whOf(toWh).name}`,
    `状态：运输中（在途 ${qty} ${unit}）`,
    '目标仓确认收货后自动入库',
  ]
  return myConfirm('调拨已发出', lines.join('\n'))
}

/**
 * `qty` is what arrived and by default all that is on its way; the transfer's own quantity stays
 * in `sent`, so the two don't clash. If 60 of 100 came, the request carries 60 as `qty` and 100
 * under `seen`, the quantity this page showed.
 */
function receive({ no, name, unit, toWh, toLoc, ...sent }: StockTransfer, qty = sent.qty) {
  const done = `已收货入库：${name} ${qty} ${unit} → ${whOf(toWh).name}/${toLoc}`
  return saved(apiPost('/wms/move/receive', { no, qty, seen: { qty: sent.qty } }), { done })
}

async function receivePart(transfer: StockTransfer) {
  const { name, qty, unit } = transfer
  const answer = await askText(`${name} 实际到了多少${unit}？（在途 ${fmt(qty)}，其余仍在途）`)
  // Cancelling or leaving the answer blank ends it without a message.
  if (!answer?.trim()) return
  const came = typedNumber(answer)
  // The comparison is also false for NaN, so an answer that gives no number gets the same message
  // as 0.
  await (came > 0 ? receive(transfer, came) : toast('请输入有效数量', false))
}

async function takeBack({ no, name, qty, unit, fromWh }: StockTransfer) {
  if (!(await ask(`撤回 ${no}？\n${name} ${fmt(qty)} ${unit} 回到「${whOf(fromWh).name}」`))) return
  // Goes the way of a receipt, but with `back` and without a quantity of its own: the whole
  // transfer returns. `seen` again tells which quantity the user had before them.
  await saved(apiPost('/wms/move/receive', { no, back: true, seen: { qty } }), { done: '已撤回' })
}
