/** An order whose goods have left for something else, or have burnt, is to be made again. What is out to be worked on is still its own. */
import { round, sum } from '../../../../api/money'
import { rest } from '../../../../api/purchasing/amounts'
import type { OrderLine } from '../../../../api/sales/orders/chain'
import { begunWithout, undeliveredOf, unmadeOf } from '../../../../api/sales/orders/rules'
import type { Hears } from '../../../base/hears'
import type { InCompany } from '../../../base/lists'
import { settleNoticesOf } from '../../../messaging/notices'
import { stockRowOf } from '../../../warehouse/stock/rows'
import { inStockUnit } from '../../../warehouse/stock/units'
import { asInStock } from './deliver-order'
import { goodsOf, orderOf, productOf, storeOrder, withProduced } from './store'
import { heldFor, type Shelves } from './goods-for'
import { CHAIN_ORDERS, tellOfOrder } from '../records'

/** Whoever buys or uses them bears their cost. */
export const missGoods: Hears['goodsLeft'] = async (change, skus, { no, as, rel, record, lines }) => {
  const open = await CHAIN_ORDERS.open(change)
  const concerned = open.filter(
    (order) =>
      order.order_no !== record &&
      order.items.some((line, item) => undeliveredOf(line) && skus.includes(goodsOf(order, item).sku)),
  )
  // What is left goes to those who are due first.
  const inTurn = concerned.toSorted((a, b) => (a.dd || '~').localeCompare(b.dd || '~') || a.id - b.id)
  const shelves: Shelves = new Map()
  const left = new Map(
    skus.map((sku) => [sku, -sum(lines, ({ row, converted }) => (row?.sku === sku ? converted : 0))]),
  )
  for (const before of inTurn) {
    const order = asInStock(before, await heldFor(change, before, shelves))
    const { order_no, customer_name } = order
    const missing: string[] = []
    const items = [...order.items]
    for (const [item, line] of order.items.entries()) {
      const all = round(unmadeOf(line) - unmadeOf(before.items[item]!), 6)
      if (all <= 0) continue
      missing.push(`${productOf(line)} ${all} ${line.unit}`)
      // What has expired is missing, too, and hasn't left by this paper.
      const { sku, ...goods } = goodsOf(before, item, all)
      const there = left.get(sku)
      if (!there) continue
      const wanted = await inStockUnit(change, goods, (await stockRowOf(change, sku))!)
      left.set(sku, rest(there, wanted))
      const qty = round(all * Math.min(1, there / wanted), 6)
      const lostBy = [...(line.lostBy ?? []), { no, qty }]
      // What is spoilt was still being worked on, and what is sold was done.
      items[item] = { ...line, lostBy, ...(as === 'scrap' && begunLost(line, qty)) }
    }
    if (!missing.length) continue
    await storeOrder(change, { ...order, items })
    // Whoever was told that the goods are there reads the opposite now.
    await settleNoticesOf(change, '订单', order_no)
    const text = `${order_no} ${customer_name} · ${missing.join('、')} 已出库（${rel}），请重新生产`
    await tellOfOrder(change, order, '⚠️ 订单的货不够了', text)
  }
}

const begunLost = ({ begun_qty = 0, begun_lost = 0 }: OrderLine, more: number) =>
  begunWithout(begun_qty + begun_lost, begun_lost + more)

/** Of the goods that have left by this paper, so many, or all, are their orders' again: it was a mistake. */
export const findGoods: Hears['goodsBack'] = async (change, papers) => {
  for (const { no, sku, ...goods } of papers) {
    const row = (await stockRowOf(change, sku))!
    let left = await inStockUnit(change, goods, row)
    for (const { id, item, ...lost } of await lostOf(change, sku)) {
      if (lost.no !== no || !left) continue
      const order = await orderOf(change, id)
      const whole = await inStockUnit(change, goodsOf(order, item, lost.qty), row)
      const back = Math.min(left, whole)
      left = rest(left, back)
      const qty = round((lost.qty * back) / whole, 6)
      const still = rest(lost.qty, qty)
      const line = order.items[item]!
      const at = line.lostBy!.findIndex((each) => each.no === no)
      const lostBy = line.lostBy!.toSpliced(at, 1, ...(still ? [{ ...lost, qty: still }] : []))
      const found = {
        ...line,
        produced_qty: round(line.produced_qty + qty, 6),
        lostBy: lostBy.length ? lostBy : undefined,
        ...begunLost(line, -qty),
      }
      await storeOrder(change, withProduced(order, order.items.with(item, found)))
      await settleNoticesOf(change, '订单', order.order_no)
    }
  }
}

/** All of these goods that open orders have lost. */
async function lostOf(reading: InCompany, sku: string) {
  return (await CHAIN_ORDERS.open(reading)).flatMap((order) =>
    order.items.flatMap(({ lostBy = [] }, item) =>
      goodsOf(order, item).sku === sku ? lostBy.map((lost) => ({ ...lost, id: order.id, item })) : [],
    ),
  )
}
