/** The hub's home: totals over all orders, the goods in transit, and the newest records of one kind. */
import type { Reply } from '../../../api/contract'
import { sum, yuan } from '../../../api/money'
import { BUYING, PAYING } from '../../../api/purchasing/duties'
import type { HubTotals, PrepaidSum } from '../../../api/purchasing/hub/hub'
import type { Prepayment } from '../../../api/purchasing/hub/records'
import { amountsText, figuresText } from '../../kit/amounts'
import { html, adding, button, card, panel, empty, type View, toast, stack, spread } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { fmt, kpi, kpis, tinted, toned, rows, kpisInLine } from '../../kit/records'
import { may } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, together } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, newest, show } from '../../shell/routing/routing'
import { hint } from '../texts'
import { noteCard, orderCard, paymentCard, prepaymentCard, receiptCard } from './cards'
import { orderForm } from './new-order'
import { hubHead, hubLock, warehouseNote } from './forms-and-figures'
import { prepaymentForm } from './prepayments'
import { hub, loadPrepaid, showHub, type Tab, TABS } from './records'

/** How far the user has looked back in each tab. */
const reaches = new Map(TABS.map((tab) => [tab, reach(30)]))

/**
 * Loads the totals, the current tab's records and the sum owed elsewhere into `shown`, which the
 * drawing function reads. Switching tabs replaces `shown` and does not build the page anew.
 */
export async function vPurchase(tab?: Tab) {
  if (!may('prices')) return hubLock()
  // The tab is chosen once: going back to the hub later shows the tab that the user left.
  if (tab) return showHub(tab)
  // The reconciliation with suppliers is a view of its own and has no cards here, so it is sent
  // away before anything is loaded, both here and in `open`.
  if (hub.tab === '供应商对账') return show('vSupAccount')
  // `shown` holds three results in the order in which `loadHub` asks for them. The drawing
  // function takes them apart by place.
  let [shown] = await ready([], loadHub(hub.tab))

  async function open(tab: Tab) {
    if (tab === '供应商对账') return show('vSupAccount')
    // Nothing changes until the reply is in. After a failure the old tab stays marked with its old
    // list, and a message appears.
    const reply = await newest('hub tab', loadHub(tab))
    if (!reply.ok) return toast(reply.msg || '加载失败', false)
    // The tab and its data change together, so that the marked tab and the list below it belong to
    // each other.
    hub.tab = tab
    shown = reply.data
  }

  drawPage(() => {
    // Taken apart inside the drawing function, since values taken outside would remain those of
    // the first tab.
    const [totals, { list, more }, owed] = shown
    // Just these two tabs carry a count. Three prepayments give "预付款 3", while a count of zero
    // leaves the bare name.
    const counts: Partial<Record<Tab, number>> = { 入库单: totals.notes, 预付款: totals.prepayments }
    const labels = TABS.map((tab) => [tab, counts[tab] ? `${tab} ${counts[tab]}` : tab] as const)
    return [
      { ...hubHead(), sub: '采购单 · 验收单 · 付款单 三单匹配' },
      may(BUYING) && adding('＋ 新建采购单', () => orderForm(totals)),
      figures(totals),
      transitPanel(totals.transit),
      warehouseNote(owed),
      html`<div class="pur-tabs">${tabs(labels, hub.tab, open)}</div>`,
      list(),
      reaches.get(hub.tab)!.more('查看更早的记录', more),
    ]
  })
}

/**
 * The totals are asked for again with each tab, so the figures above the list are as fresh as the
 * list.
 */
const loadHub = (tab: Tab) => together(apiGet('/pur/hub'), loadTab(tab), apiGet('/pur/receipt/owed'))

/**
 * What a tab hands to the page once the kind of its records no longer matters. `list` is a
 * function, so the cards are made anew at each drawing.
 */
interface Cards {
  list(): View
  /** There are older records than these. */
  more: boolean
}

async function loadTab(tab: Tab): Promise<Reply<Cards>> {
  // Read at each load, so that a reach widened since the last load takes effect.
  const window = { newest: reaches.get(tab)!.newest }
  if (tab === '验收单') return cards(await windowOf('goodsReceipts', window), receiptCard, '暂无验收单')
  if (tab === '付款单') {
    // Of the two results only the payments in `data[0]` are drawn here. A failed reply goes back
    // as it is, with its message for `open` to show.
    const reply = await together(windowOf('supplierPayments', window), loadPrepaid())
    return reply.ok ? cards({ ok: true, data: reply.data[0] }, paymentCard, '暂无付款单') : reply
  }
  if (tab === '预付款') {
    const reply = await together(windowOf('prepayments', window), loadPrepaid())
    if (!reply.ok) return reply
    // The rows cover just the window, whereas the balance and count in the panel come from `sums`
    // and do not depend on how many rows were loaded.
    const [{ rows, more }, sums] = reply.data
    return { ok: true, data: { list: () => prepayments(rows, Object.values(sums)), more } }
  }
  if (tab === '入库单') {
    const none = empty('暂无入库单', hint('收货时选择仓库仓位，会自动生成入库单'))
    return cards(await windowOf('inboundNotes', window), noteCard, none)
  }
  // The remaining tab, the purchase orders, has its own address and takes the window's size in the
  // query. "供应商对账" would end up here too, but the callers turn it away first.
  const orders = await apiGet(`/pur/po/list?newest=${window.newest}`)
  return cards(orders, orderCard, may(BUYING) ? '暂无采购单，点右上角「＋ 新建采购单」' : '暂无采购单')
}

/**
 * Binds the rows to their card and to the text for an empty list, which hides the row type from
 * the page. A failed reply passes through unchanged.
 */
function cards<Row>(
  reply: Reply<{ rows: Row[]; more: boolean }>,
  draw: (row: Row) => View,
  none: View,
): Reply<Cards> {
  return reply.ok
    ? { ok: true, data: { list: () => rows(reply.data.rows, draw, none), more: reply.data.more } }
    : reply
}

/**
 * Adds up the sums: balances of 500 and 300 with counts 2 and 1 show 800 and 3. Without rows the
 * panel still stands, so the first prepayment can be entered from it.
 */
function prepayments(newest: Prepayment[], sums: PrepaidSum[]) {
  return [
    panel(
      stack(
        spread('预付款余额合计', toned(yuan(sum(sums, ({ balance }) => balance)), 'blue')),
        hint(`共 ${sum(sums, ({ count }) => count)} 笔预付款，可在付款时冲抵货款`),
        may(PAYING) && button('＋ 登记预付款', () => prepaymentForm(), 'main'),
      ),
    ),
    newest.length > 0 && rows(newest, prepaymentCard),
  ]
}

/**
 * Two paid amounts are shown: `settled` beside the orders that can be paid, and `paid` beside the
 * payment orders.
 */
function figures({
  orders,
  awaiting,
  receipts,
  accepted,
  payableOrders,
  paid,
  settled,
  payments,
}: HubTotals) {
  return kpis(
    kpi('采购单', fmt(orders), '', `待验收 ${fmt(awaiting)} 单`),
    kpi('验收单', fmt(receipts), '', `累计验收 ${figuresText(accepted)}`),
    kpi('可付款', fmt(payableOrders), '', `已付 ${yuan(settled)}`, 'wn'),
    kpi('付款单', fmt(payments), '', `合计 ${yuan(paid)}`),
  )
}

function transitPanel({ qty, amt, count, overdue, unshipped }: HubTotals['transit']) {
  // Several amounts in transit get a line each, while one or none is written as a single text. The
  // late orders turn red only above zero, and goods not yet shipped are named apart from the
  // figures in transit.
  return card(
    '🚚 在途货物',
    stack(
      kpisInLine(
        kpi(
          '在途数量',
          qty.length > 1 ? qty.map((each) => html`<div>${amountsText([each])}</div>`) : figuresText(qty),
        ),
        kpi('在途金额', yuan(amt)),
        kpi('逾期未到', overdue, '单', '', overdue ? 'dn' : ''),
      ),
      hint(unshipped.length > 0 && `📦 另有待发货 ${figuresText(unshipped)}（供应商尚未发出，不计入在途）`),
      hint('在途 = 已发货数量 − 已到货验收数量（路上未到货的部分）'),
    ),
    [`${count} 张采购单在途`, !!overdue && tinted(` · ${overdue} 单逾期`, 'red')],
  )
}
