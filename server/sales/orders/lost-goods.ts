/** An order whose goods have left the stores for something else, or have burnt there, is to be made again. */
import { round } from '../../../api/money'
import { undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { SELLING } from '../../../api/sales/orders/duties'
import { notify, notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import { onGoodsLeft } from '../../warehouse/goods-left'
import { asInStock } from './chain-delivery'
import { goodsOf, productOf, storeOrder } from './chain-store'
import { CHAIN_ORDERS } from './records'

onGoodsLeft(async (change, skus, record) => {
  const open = await CHAIN_ORDERS.open(change)
  const concerned = open.filter(
    (order) =>
      order.order_no !== record &&
      order.items.some((line, item) => undeliveredOf(line) && skus.includes(goodsOf(order, item).sku)),
  )
  // What is left goes to those who are due first.
  const inTurn = concerned.toSorted((a, b) => (a.dd || '~').localeCompare(b.dd || '~') || a.id - b.id)
  const left = new Map()
  for (const before of inTurn) {
    const { order } = await asInStock(change, before, left)
    const lost = order.items.flatMap((line, item) => {
      const qty = round(unmadeOf(line) - unmadeOf(before.items[item]!), 6)
      return qty > 0 ? `${productOf(line)} ${qty} ${line.unit}` : []
    })
    if (!lost.length) continue
    await storeOrder(change, order)
    const { order_no, customer_name, byId } = order
    // Whoever was told that the goods are there reads the opposite now.
    await settleNoticesOf(change, '订单', order_no)
    const [title, text] = [
      '⚠️ 订单的货不够了',
      `${order_no} ${customer_name} · ${lost.join('、')} 已不在库，请重新安排生产`,
    ]
    if (byId) await notify(change, byId, title, text, '订单', order_no)
    else await notifyThoseWho(change, SELLING, title, text, '订单', order_no)
  }
})
