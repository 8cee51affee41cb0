/** An order of the chain as it is stored, in step with its row among all orders. */
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import { rest } from '../../../../api/purchasing/amounts'
import type { ChainOrder, ChainWorkOrder, OrderLine } from '../../../../api/sales/orders/chain'
import type { SalesOrder } from '../../../../api/sales/orders/orders'
import { undoneOf } from '../../../../api/sales/orders/rules'
import { SO, SO_STATES } from '../../../../api/sales/orders/states'
import { timeText } from '../../../../api/times'
import { inEachUnit, inUnit } from '../../../../api/warehouse/units'
import { refuse } from '../../../base/endpoints'
import type { InCompany } from '../../../base/lists'
import { settleNoticesOf } from '../../../messaging/notices'
import type { Booker } from '../../../warehouse/stock/stock'
import { ORDERS } from '../orders'
import { addToTotals, CHAIN_ORDERS, chainOrderOf, tellOfOrder } from '../records'

export async function orderOf(reading: InCompany, id: number) {
  return (await CHAIN_ORDERS.get(reading, id)) ?? refuse('订单不存在')
}

/**
 * A delivery has earned more than it was billed for, or, below 0, less, as for goods that came back or a penalty. So have the
 * order and its customer.
 */
export async function changeEarned(
  change: InCompany,
  { order_no }: Pick<ChainOrder, 'order_no'>,
  amount: number,
) {
  // Its bill may have turned out to be another customer's.
  const row = await ORDERS.get(change, order_no)
  const order = row && (await chainOrderOf(change, row))
  if (!order) return undefined
  const after = { ...order, credited: round((order.credited ?? 0) - amount) }
  await storeOrder(change, after)
  await addToTotals(change, order.party, { amt: amount })
  return after
}

/** The order's timeline. `SO_STATES` says how far it is. */
const STEPS = ['接单', '排产', '生产', '发货']

/** Stores the order, and keeps its row in `ORDERS` in step. */
export async function storeOrder(change: InCompany, order: ChainOrder) {
  await CHAIN_ORDERS.put(change, order)
  const { order_no: id, status, items } = order
  const { st, step: reached } = SO_STATES[status]
  const before = await ORDERS.get(change, id)
  const ordered = sum(items, ({ qty }) => qty)
  const now = timeText().slice(0, 16)
  const taken = now.startsWith(order.od) ? now : order.od
  const tl: SalesOrder['tl'] = STEPS.map((step, at) => {
    if (reached === undefined) return before?.tl[at]?.[2] === 'done' ? before.tl[at] : [step, '', '']
    if (at > reached) return at === reached + 1 ? [step, '进行中', 'cur'] : [step, '', '']
    return before?.tl[at]?.[2] === 'done' ? before.tl[at] : [step, at ? now : taken, 'done']
  })
  const amounts = inEachUnit(items)
  await ORDERS.put(change, {
    id,
    cus: order.customer_name,
    party: order.party || undefined,
    prod: items.map(productOf).join('、') || '—',
    qty: amounts.map(({ qty, unit }) => `${qty} ${unit}`).join('、'),
    ordered: amounts,
    sold: soldOf(order),
    size: '',
    paper: '',
    proc: '',
    note: '',
    amount: earnedBy(order),
    del: order.dd,
    st,
    pg: status === SO.sent ? 100 : madeShare(items),
    unmade: round(ordered - madeOf(items), 6),
    tl,
  })
}

const madeOf = (lines: readonly OrderLine[]) => sum(lines, (line) => line.qty - undoneOf(line))

/** How much of an order is made, in percent. Of 100 本 and 900 kg, half is made when all books are. */
export function madeShare(items: readonly OrderLine[]) {
  const units = [...groupBy(items, ({ unit }) => unit).values()]
  const shares = units.map((own) => madeOf(own) / sum(own, ({ qty }) => qty))
  return Math.floor(round((sum(shares) / shares.length) * 100))
}

/** What its customer pays for the order: less for goods that came back, and for penalties. */
export const earnedBy = ({ amount, credited = 0 }: Pick<ChainOrder, 'amount' | 'credited'>) =>
  Math.max(0, round(amount - credited))

/** How much of each line came back and is paid: the customer gets it once more, or their money. */
export const toReplace = ({ items }: ChainOrder) =>
  items.map(({ returned_qty = 0, refunded = 0, price }) => rest(returned_qty, refunded && refunded / price))

/**
 * What each line earns, and the quantity that pays for it. Of an order that was closed early, that is what has left by then.
 * What was taken off the bills for other reasons than goods that came back is taken off all lines alike.
 */
export function soldOf(order: ChainOrder) {
  const { status, items } = order
  const kept = items.map(({ amount, refunded = 0 }) => rest(amount, refunded))
  const whole = sum(kept)
  return items.map((line, item) => {
    const { qty, delivered_qty, unit, price, replaced = 0, refunded = 0 } = line
    const amount = whole && round((kept[item]! * earnedBy(order)) / whole)
    const sold = SO_STATES[status].open ? qty : Math.min(qty, delivered_qty)
    const paid = rest(sold, replaced + (refunded && refunded / price))
    return { prod: productOf(line) || '—', amount, qty: paid, unit }
  })
}

/**
 * The order with these lines. It waits only for its delivery once, and as long as, nothing of them is left to be done. What the company
 * makes for its own stores has arrived as soon as it lies there.
 */
export function withProduced(order: ChainOrder, items: OrderLine[]): ChainOrder {
  // What had arrived there may turn out not to have come.
  const isMade = !items.some((line) => undoneOf(order.own ? { ...line, delivered_qty: 0 } : line))
  if (order.own) {
    const stored = items.map((line) => ({ ...line, delivered_qty: line.produced_qty }))
    const status = order.status === SO.closed ? order.status : isMade ? SO.sent : SO.making
    return { ...order, items: stored, status }
  }
  const { unmade } = SO_STATES[order.status]
  if (unmade && isMade) return { ...order, items, status: SO.made }
  return { ...order, items, status: order.status === SO.made && !isMade ? SO.making : order.status }
}

/** Goods for the order turned out not to have come into a store, or not to be done. */
export async function storeNotMade(change: InCompany, order: ChainOrder, items: OrderLine[]) {
  if (!order.own && items.some((line) => line.produced_qty < line.delivered_qty))
    refuse(
      '这批货已发给客户，不能撤回\n发货有误的，请先在「出入库管理」撤回发货；客户退回的，请开「入库单」登记',
    )
  const after = withProduced(order, items)
  await storeOrder(change, after)
  const { order_no, byId, customer_name } = order
  if (after.status === order.status || !byId) return
  await settleNoticesOf(change, '订单', order_no)
  const text = `${order_no} ${customer_name}：入库或报工登记有误，已撤回`
  await tellOfOrder(change, order, '↩ 订单的货还没有到齐', text)
}

/** Goods for the order have come into a store, or are done there. Whoever entered it hears once all of them are. */
export async function storeMade(change: Booker, order: ChainOrder, items: OrderLine[]) {
  const after = withProduced(order, items)
  await storeOrder(change, after)
  const { order_no, byId, customer_name } = order
  if (after.status === order.status || !byId || byId === change.session.user) return
  const goods = items.flatMap((line) => {
    const there = round(line.produced_qty - line.delivered_qty, 6)
    return there > 0 ? `${productOf(line)} ${there} ${line.unit}` : []
  })
  const next = order.own ? '自用的货已做完' : `${goods.join('、')}，可以发货`
  await tellOfOrder(change, order, '📦 订单的货已入库', `${order_no} ${customer_name} · ${next}`)
}

/** So much of each line, without adding up 箱 and 瓶. */
export const inUnitsOf = ({ items }: Pick<ChainOrder, 'items'>, quantities: readonly number[]) =>
  inEachUnit(items.map(({ unit }, item) => ({ qty: quantities[item]!, unit }))).filter(({ qty }) => qty > 0)

export const productOf = ({ product_name, product_code }: OrderLine) => product_name || product_code

/** How the stock knows so much of what a work order makes: a part of its line's product, or that itself. */
export const goodsMadeBy = (order: ChainOrder, work: ChainWorkOrder, qty: number) =>
  work.part
    ? { sku: work.part, name: work.product_name, unit: work.unit, qty }
    : goodsOf(order, work.item, qty)

/**
 * How the stock knows so much of a line's product. One without a code is kept under its order's number. What is ordered by
 * weight and made by the piece is counted as production does.
 */
export function goodsOf({ order_no, items }: ChainOrder, item: number, ordered = 0) {
  const line = items[item]!
  const { product_code, dispatched } = line
  const sku = dispatched?.sku ?? (product_code || `${order_no}-${item + 1}`)
  const isAsMade = dispatched && !inUnit(1, dispatched.unit, line.unit)
  const { unit, each } = isAsMade ? dispatched : { unit: line.unit, each: 1 }
  return { sku, name: productOf(line) || sku, unit, qty: round(ordered / each, 6) }
}
