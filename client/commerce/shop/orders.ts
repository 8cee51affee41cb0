/** The orders tab: today's figures, and each order with its next steps. */
import { ORDER_STATES, ORDER_STEPS, type OrderStatus } from '../../../api/commerce/rules'
import type { Shop } from '../../../api/commerce/shop/shops'
import type { OrderLine, ShopOrder, ShopStats } from '../../../api/commerce/shop/orders'
import { editOf } from '../../../api/edits'
import { yuan } from '../../../api/money'
import { html, button, link, empty, dotted } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { kpi, kpis, tag, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { together, savedAfterAsking } from '../../shell/requests/service'
import { askWhatCameBack, statusButtons, statusTag } from '../merchant-orders'
import type { Body, Tab } from './office'
import { shWizard } from './wizard'

/**
 * Typed as a record over `OrderStatus`, so a new status won't compile until it has a colour.
 */
const COLOURS: Record<OrderStatus, Colour> = {
  待接单: 'amber',
  已接单: 'blue',
  配送中: 'pur',
  已完成: 'green',
  已取消: 'gray',
}
/**
 * Kept outside `ordersTab`, so how far back the user has gone survives when the tab is made anew.
 */
const ordersReach = reach()

/**
 * Without a shop, the tab shows ways to open one in place of figures and orders, and those ways
 * are left out for a user who may not edit.
 */
export function ordersTab(openTab: (tab: Tab) => unknown): Body<readonly [ShopStats, ShopOrder[]]> {
  return {
    // The same `newest` is the limit here and the measure for offering older orders below. If it
    // were 50, a reply of 50 orders would offer more and one of 49 would not. Exactly 50 in
    // existence also offers more, as the reply can't tell the difference.
    load: () => together(apiGet('/shop/stats'), apiGet(`/shop/orders?limit=${ordersReach.newest}`)),
    content([{ today, month, lastMonth, pending }, orders], shop) {
      if (!shop) {
        const ways = may('shop.edit') && [
          button('✨ 一键开通向导', shWizard, 'main'),
          link('或者手动填写店铺信息', () => openTab('site')),
        ]
        return empty(
          html`<b>还没有网店</b>
            <p>三分钟开一个，客户扫码就能下单</p>`,
          ways,
          '🏪',
        )
      }
      return [
        kpis(
          kpi('今日订单', today.n),
          kpi('今日营业额', yuan(today.amt)),
          kpi('本月营业额', yuan(month.amt), '', `上月 ${yuan(lastMonth.amt)}`),
          kpi('待接单', pending, '', '', pending ? 'dn' : ''),
        ),
        rows(orders, (order) => orderRow(order, shop), '还没有订单'),
        ordersReach.more('更早的订单', orders.length >= ordersReach.newest),
      ]
    },
  }
}

/**
 * Orders of the user's other shops can appear in the same list, so one that isn't from `current`
 * is tagged with its shop's name.
 */
function orderRow(order: ShopOrder, current: Shop) {
  const {
    id,
    shop,
    shop_name,
    customer,
    order_no,
    status,
    items,
    total,
    otype,
    address,
    phone,
    created_at,
    remark,
  } = order
  // A status change hands `editOf` the status on screen together with the chosen one. The request
  // is a function of `confirmed`, so it can carry the user's answer. A pickup order also passes
  // 配送中 to `statusButtons`, as nothing is delivered. Returns are offered in every state that isn't
  // a cancelled one.
  return row({
    key: order_no,
    title: `${customer} ${order_no}`,
    mark: [statusTag(status, COLOURS), shop === current.id ? '' : tag(shop_name)],
    text: [
      items,
      dotted(yuan(total), otype, address),
      `📞 ${phone} · ${created_at}`,
      ...(remark ? [`备注：${remark}`] : []),
    ],
    buttons: may('shop.edit') && [
      statusButtons(
        ORDER_STEPS,
        status,
        ORDER_STATES[status].open,
        (to) =>
          savedAfterAsking((confirmed) =>
            apiPost('/shop/order/update', { id, confirmed, ...editOf({ status }, { status: to }) }),
          ),
        otype === '到店自取' ? '配送中' : undefined,
      ),
      !ORDER_STATES[status].cancelled && button('退货', () => takeBack(order), 'small'),
    ],
  })
}

/**
 * `lines` arrives as JSON text and is parsed on the click, so malformed text would throw before
 * any question is shown. The total goes along as `seen`, which tells the back end what amount the
 * user had before them.
 */
const takeBack = ({ id, order_no, lines, total }: ShopOrder) =>
  askWhatCameBack({ order_no, lines: JSON.parse(lines) as OrderLine[], total, whole: true }, (back) =>
    apiPost('/shop/order/return', { id, seen: { total }, ...back }),
  )
