/** An order whose goods have left the stores for something else, or have burnt there, is to be made again. */
import { round } from '../../../api/money'
import { undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { SELLING } from '../../../api/sales/orders/duties'
import { notify, notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import { onGoodsLeft } from '../../warehouse/goods-left'
import { postCostOfLost } from '../../finance/ledger/automatic'
import { asInStock } from './chain-delivery'
import { goodsOf, productOf, storeOrder } from './chain-store'
import { costOfGoods } from './cost-share'
import { CHAIN_ORDERS } from './records'

onGoodsLeft(async (change, skus, { record, bearer }) => {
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
    const missing = order.items.map((line, item) =>
      Math.max(0, round(unmadeOf(line) - unmadeOf(before.items[item]!), 6)),
    )
    const lost = order.items.flatMap((line, item) =>
      missing[item] ? `${productOf(line)} ${missing[item]} ${line.unit}` : [],
    )
    if (!lost.length) continue
    const { order_no, customer_name, byId } = order
    await postCostOfLost(change, order_no, await costOfGoods(change, before, missing), bearer)
    const items = order.items.map((line, item) =>
      missing[item] ? { ...line, lost_qty: round((line.lost_qty ?? 0) + missing[item], 6) } : line,
    )
    await storeOrder(change, { ...order, items })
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
