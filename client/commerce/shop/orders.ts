/** The orders tab: today's figures, and each order with its next steps. */
import { html, nothing } from 'lit-html'
import { ORDER_STATES, ORDER_STEPS, type OrderStatus } from '../../../api/commerce/rules'
import type { Shop } from '../../../api/commerce/shop/shops'
import type { OrderLine, ShopOrder, ShopStats } from '../../../api/commerce/shop/orders'
import { editOf } from '../../../api/edits'
import { round, sum, yuan } from '../../../api/money'
import { button, link } from '../../kit/buttons'
import type { Colour } from '../../kit/colours'
import { sheet } from '../../kit/dialogs'
import { kpi, kpis, tag } from '../../kit/figures'
import { field, form } from '../../kit/form'
import { empty } from '../../kit/page'
import { row, rows } from '../../kit/rows'
import { dotted } from '../../kit/texts'
import { toast } from '../../kit/toast'
import { ifMay } from '../../shell/may'
import { reach } from '../../shell/reach'
import { apiGet, apiPost } from '../../shell/rest'
import { together } from '../../shell/service'
import { saved, savedAfterAsking } from '../../shell/saving'
import { statusButtons, statusTag } from '../pieces'
import type { Around, Body, Tab } from './office'
import { shWizard } from './wizard'

const COLOURS: Record<OrderStatus, Colour> = {
  待接单: 'amber',
  已接单: 'blue',
  配送中: 'pur',
  已完成: 'green',
  已取消: 'gray',
}
const ordersReach = reach()

export function ordersTab(
  { reload }: Around,
  openTab: (tab: Tab) => unknown,
): Body<readonly [ShopStats, ShopOrder[]]> {
  return {
    load: () => together(apiGet('/shop/stats'), apiGet(`/shop/orders?limit=${ordersReach.newest}`)),
    content([{ today, month, lastMonth, pending }, orders], shop) {
      if (!shop) {
        const ways = ifMay('shop.edit', [
          button('✨ 一键开通向导', shWizard, 'main'),
          link('或者手动填写店铺信息', () => openTab('site')),
        ])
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
        rows(orders, (order) => orderRow(order, shop, reload), '还没有订单'),
        ordersReach.more('更早的订单', orders.length >= ordersReach.newest),
      ]
    },
  }
}

function orderRow(order: ShopOrder, current: Shop, next: () => unknown) {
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
  return row({
    key: order_no,
    title: `${customer} ${order_no}`,
    mark: [statusTag(status, COLOURS), shop === current.id ? '' : tag(shop_name)],
    text: [
      items,
      dotted(`¥${total}`, otype, address),
      `📞 ${phone} · ${created_at}`,
      ...(remark ? [`备注：${remark}`] : []),
    ],
    buttons: ifMay('shop.edit', [
      statusButtons(ORDER_STEPS, status, ORDER_STATES[status].open, (to) =>
        savedAfterAsking(
          (confirmed) =>
            apiPost('/shop/order/update', { id, confirmed, ...editOf({ status }, { status: to }) }),
          { next, refused: next },
        ),
      ),
      ORDER_STATES[status].cancelled ? nothing : button('部分退货', () => takeBack(order, next), 'small'),
    ]),
  })
}

/** A part of the order comes back. What is proposed for it has the order's coupon taken off. */
function takeBack({ id, order_no, lines, total }: ShopOrder, next: () => unknown) {
  const ordered: OrderLine[] = JSON.parse(lines)
  const goods = sum(ordered, ({ price, qty }) => round(price * qty))
  const worth = (back: Record<string, number | undefined>) =>
    round(sum(ordered, (line) => line.price * (back[line.id] ?? 0)) * Math.min(1, goods && total / goods))
  const counts = Object.fromEntries(
    ordered.map((line) => [
      line.id,
      field.number(`${line.name}（共 ${line.qty} 份）`, {
        hint: '退回数量',
        min: 0,
        max: line.qty,
        whole: true,
      }),
    ]),
  )
  const refunded = form({ refund: field.amount('退款', { required: true, above: 0, max: total }) })
  const counted = form(counts, (back) => void refunded.set({ refund: worth(back) }))
  sheet(`部分退货 · ${order_no}`, (box) => [
    counted.fields(),
    refunded.view('确认退货', async ({ refund }) => {
      const back = await counted.complete()
      if (!back) return
      const lines = ordered.flatMap(({ id }) => (back[id] ? { id, qty: back[id] } : []))
      if (!lines.length) return toast('请填写退回数量', false)
      await saved(apiPost('/shop/order/return', { id, lines, refund, seen: { total } }), {
        done: '已退货，库存和营业额已更正',
        next: () => (box.close(), next()),
        refused: next,
      })
    }),
  ])
}
