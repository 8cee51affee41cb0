/** An order of the chain leaves: its goods, its shipments, its bill, and the end of its work. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round, roundedYuan, sum } from '../../../api/money'
import { daysOfTerm, USUAL_TERM } from '../../../api/sales/customers/party-rules'
import {
  type ChainOrder,
  type ChainOrdersApi,
  Delivery,
  type OrderLine,
} from '../../../api/sales/orders/chain'
import { deliveredWorth, undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { SO, SO_STATES, WO, WO_STATES } from '../../../api/sales/orders/states'
import { dayText } from '../../../api/times'
import { GOODS_STORE } from '../../../api/warehouse/rules'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { audit } from '../../base/audit'
import { notifyThoseWho } from '../../messaging/notices'
import { postCostOf } from '../../finance/ledger/automatic'
import { ended, questionBefore } from '../../org/endings'
import { WORKORDERS } from '../../production/orders/records'
import { stopped, stopWorkFor } from '../../production/orders/team'
import { freeRowsOf, inStockUnit } from '../../warehouse/stock'
import { warehouseOf } from '../../warehouse/warehouses'
import { CUSTOMERS } from '../customers/parties'
import { addShipment, heldIn, takeGoods } from './goods'
import { raiseReceivable } from './bills'
import { addToTotals, CHAIN_EDIT, CHAIN_WORK } from './records'
import { goodsOf, orderOf, storeOrder } from './chain-store'

export const chainDelivery: Endpoints<Pick<ChainOrdersApi, 'POST /so/deliver'>> = {
  'POST /so/deliver': {
    right: CHAIN_EDIT,
    body: Delivery,
    async run(change) {
      const { order_id, close, confirmed } = change.body
      const stored = await orderOf(change, order_id)
      const { name: state, open } = SO_STATES[stored.status]
      if (!open) refuse(`该订单状态为「${state}」，不可发货`)
      const order = await asInStock(change, stored)
      const { order_no, party } = order
      const again = round(sum(order.items, unmadeOf) - sum(stored.items, unmadeOf), 6) || undefined
      if (again && !isReady(order) && !close) {
        await storeOrder(change, order)
        return { amount: 0, again }
      }
      if (!isReady(order) && !close) refuse(`该订单状态为「${state}」，还没有可发的货`)
      const question = close && !confirmed && (await questionOf(change, order))
      if (question) return { amount: 0, ...question }
      const customer = await CUSTOMERS.get(change, party)
      const cus = customer?.name ?? order.customer_name
      await sendGoods(change, order, cus)

      const sent = order.items.map((line) => ({
        ...line,
        delivered_qty: round(line.delivered_qty + undeliveredOf(line), 6),
      }))
      const isWhole = !sent.some(unmadeOf)
      const items = close ? sent.map((line) => ({ ...line, amount: deliveredWorth(line) })) : sent
      const worth = sum(items, deliveredWorth)
      const amount = round(worth - (order.billed ?? 0))
      // Before the bill, whose cost is what the order bears by then.
      if (close || isWhole) await closeWork(change, order, isWhole)
      if (amount) {
        const due_date = dayText(Math.min(daysOfTerm(customer?.term ?? USUAL_TERM), 3650))
        const rest = round(sum(items, (line) => line.amount) - (order.billed ?? 0))
        await raiseReceivable(change, { party, customer: cus, order_no, due_date }, amount, amount / rest)
        const owed = `${cus} ${order_no} ${roundedYuan(amount)}，${due_date} 到期`
        await notifyThoseWho(change, BOOKKEEPING, '💰 新增应收账款', owed, '应收', order_no)
      } else if (close) await postCostOf(change, order_no)
      const after = { ...order, items, billed: worth }
      if (close && !isWhole) {
        await addToTotals(change, party, { amt: round(worth - order.amount) })
        after.amount = worth
      }
      const status = isWhole || (close && worth) ? SO.sent : close ? SO.closed : order.status
      await storeOrder(change, { ...after, status })
      const told = `${order_no} ${cus} ${roundedYuan(amount)}`
      await audit(change, '订单发货', `${told}${isWhole ? '' : close ? '（结单）' : '（部分）'}`)
      return { amount, again: close ? undefined : again }
    },
  },
}

/** Goods of the order can be delivered, or have left and are to be billed. */
export const isReady = ({ items, billed = 0 }: ChainOrder) =>
  items.some(undeliveredOf) || sum(items, deliveredWorth) > billed

/** The order with what the stock still holds for it. Goods that have left for another order are to be made again. */
async function asInStock(reading: InCompany, order: ChainOrder): Promise<ChainOrder> {
  const items: OrderLine[] = []
  // What the lines so far leave of each code.
  const left = new Map<string, number>()
  for (const [item, line] of order.items.entries()) {
    const wanted = undeliveredOf(line)
    // An older order may count in a unit that its goods don't have. It can be closed all the same.
    if (!wanted) {
      items.push(line)
      continue
    }
    const { sku, unit, qty } = goodsOf(order, item, wanted)
    const rows = await freeRowsOf(reading, sku)
    const held = left.get(sku) ?? heldIn(rows)
    const needed = await inStockUnit(reading, { qty, unit }, rows[0] ?? {})
    left.set(sku, Math.max(0, round(held - needed, 6)))
    const there = line.delivered_qty + wanted * (held / needed)
    items.push(held < needed ? { ...line, produced_qty: round(there, 6) } : line)
  }
  const isOpen = order.status === SO.made && items.some(unmadeOf)
  return { ...order, items, status: isOpen ? SO.making : order.status }
}

/** Takes what is there for the order out of the stock, with a shipment for each line. */
async function sendGoods(change: Acting, order: ChainOrder, cus: string) {
  const { order_no, party, items } = order
  const goods = items.flatMap((line, item) => {
    const qty = undeliveredOf(line)
    return qty ? { ...goodsOf(order, item, qty), amount: round(qty * line.price) } : []
  })
  await takeGoods(change, goods, GOODS_STORE, {
    as: 'sale',
    rel: `销售发货 ${order_no} · ${cus}`,
    serves: { kind: 'sale', no: order_no, party, rest: true },
  })
  const { id: whId, name: wh } = await warehouseOf(change, GOODS_STORE)
  for (const { sku, name, unit, qty, amount } of goods) {
    await addShipment(change, {
      party,
      cus,
      order: order_no,
      item: name,
      qty: `${qty} ${unit}`,
      qtyN: qty,
      unit,
      sku,
      whId,
      wh,
      amount,
      st: '已发货',
      carrier: '—',
    })
  }
}

/**
 * Ends the work orders that nobody needs any more: the order is closed short, or the stock has served it whole. One that
 * has taken its materials has to be finished, in the first case before the order is closed.
 */
async function closeWork(change: Acting, { id, order_no, customer_name }: ChainOrder, isWhole: boolean) {
  if (!isWhole) {
    const text = `订单 ${order_no} ${customer_name} 已结单，不再生产`
    await ended(change, 'salesOrder', order_no, { title: '⛔ 订单已结单', text, kind: 'info' })
  }
  await stopWorkFor(change, order_no, { idle: isWhole })
  for (const work of await CHAIN_WORK.all(change, { of: id })) {
    if (!WO_STATES[work.status].open || (work.issued && isWhole)) continue
    if (work.issued) refuse(`工单 ${work.wo_no} 已领料，请先完工（报废的计入不良）再结单`)
    const { wo_no, product_name } = work
    await ended(change, 'workOrder', wo_no, stopped(wo_no, product_name, order_no))
    await CHAIN_WORK.put(change, { ...work, status: WO.closed })
  }
}

/** What hangs on an order that is closed short, and on its work orders. One that has to be finished first is refused. */
async function questionOf(reading: InCompany, { id, order_no }: ChainOrder) {
  const chained = (await CHAIN_WORK.all(reading, { of: id })).filter(({ status }) => WO_STATES[status].open)
  if (chained.some(({ issued }) => issued)) return undefined
  const own = (await WORKORDERS.open(reading)).filter(({ order }) => order === order_no)
  const work = [...own.map(({ no }) => no), ...chained.map(({ wo_no }) => wo_no)]
  return questionBefore(
    reading,
    [...work.map((no) => ['workOrder', no] as const), ['salesOrder', order_no]],
    '结单后以上事项一并结束，有关的同事会收到通知。确认结单？',
  )
}
