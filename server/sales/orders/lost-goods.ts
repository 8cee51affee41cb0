/** An order whose goods have left the stores for something else, or have burnt there, is to be made again. */
import { round } from '../../../api/money'
import { undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { SELLING } from '../../../api/sales/orders/duties'
import { inUnit } from '../../../api/warehouse/units'
import type { Hears } from '../../base/hears'
import { notify, notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import type { InCompany } from '../../base/lists'
import { postCostOfLost } from '../../finance/ledger/sale-vouchers'
import { asInStock } from './deliver-order'
import { goodsOf, productOf, storeOrder } from './chain-store'
import { costOfGoods } from './cost-share'
import { heldFor, type Shelves } from './goods-for'
import { CHAIN_ORDERS } from './records'

export const missGoods: Hears['goodsLeft'] = async (change, skus, { rel, record, bearer }) => {
  const open = await CHAIN_ORDERS.open(change)
  const concerned = open.filter(
    (order) =>
      order.order_no !== record &&
      order.items.some((line, item) => undeliveredOf(line) && skus.includes(goodsOf(order, item).sku)),
  )
  // What is left goes to those who are due first.
  const inTurn = concerned.toSorted((a, b) => (a.dd || '~').localeCompare(b.dd || '~') || a.id - b.id)
  const shelves: Shelves = new Map()
  for (const before of inTurn) {
    const order = asInStock(before, await heldFor(change, before, shelves))
    const missing = order.items.map((line, item) =>
      Math.max(0, round(unmadeOf(line) - unmadeOf(before.items[item]!), 6)),
    )
    const lost = order.items.flatMap((line, item) =>
      missing[item] ? `${productOf(line)} ${missing[item]} ${line.unit}` : [],
    )
    if (!lost.length) continue
    const { order_no, customer_name, byId } = order
    for (const [item, qty] of missing.entries()) {
      if (!qty) continue
      const only = missing.map((each, at) => (at === item ? each : 0))
      const cents = await postCostOfLost(change, order_no, await costOfGoods(change, before, only), bearer)
      if (bearer && bearer === record) await noteBrought(change, bearer, goodsOf(order, item, qty), cents)
    }
    const items = order.items.map((line, item) =>
      missing[item] ? { ...line, lost_qty: round((line.lost_qty ?? 0) + missing[item], 6) } : line,
    )
    await storeOrder(change, { ...order, items })
    // Whoever was told that the goods are there reads the opposite now.
    await settleNoticesOf(change, '订单', order_no)
    // What went out to be painted comes back, and isn't made again.
    const [title, text] = [
      '⚠️ 订单的货不够了',
      `${order_no} ${customer_name} · ${lost.join('、')} 已出库（${rel}），不会再回来的请重新安排生产`,
    ]
    if (byId) await notify(change, byId, title, text, '订单', order_no)
    else await notifyThoseWho(change, SELLING, title, text, '订单', order_no)
  }
}

/** The order on which the goods have left bears their cost when it is billed. */
async function noteBrought(
  change: InCompany,
  no: string,
  { sku, unit, qty }: ReturnType<typeof goodsOf>,
  cents: number,
) {
  const order = (await CHAIN_ORDERS.open(change)).find(({ order_no }) => order_no === no)
  const item = order?.items.findIndex((_, at) => goodsOf(order, at).sku === sku) ?? -1
  const line = order?.items[item]
  const more = line && inUnit(qty, unit, line.unit)
  if (!cents || !more) return
  const { qty: before, cents: borne } = line.brought ?? { qty: 0, cents: 0 }
  const brought = { qty: round(before + more, 6), cents: borne + cents }
  await CHAIN_ORDERS.put(change, { ...order, items: order.items.with(item, { ...line, brought }) })
}
