/**
 * What production's own work orders and the sales desk's shipments do to a sales order. An order is made either by
 * production or by the chain's work orders, never by both. Either way it is billed in the chain.
 */
import { round, sum } from '../../../api/money'
import { storedEarly, unitPrice } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import type { ChainOrder, ChainWorkOrder, OrderLine } from '../../../api/sales/orders/chain'
import type { Shipment } from '../../../api/sales/orders/desk'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import {
  begunWithout,
  isDispatched,
  leftAfter,
  perPiece,
  undeliveredOf,
  undoneOf,
  unmadeOf,
  unsentOf,
  worthOf,
} from '../../../api/sales/orders/rules'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { SO, SO_STATES, WO, WO_STATES } from '../../../api/sales/orders/states'
import { clearerUnit, inUnit, type Converted } from '../../../api/warehouse/units'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { takeBackRestOf } from '../../finance/ledger/sale-vouchers'
import { calledAlike } from '../../warehouse/stock/moved-lately'
import type { Booker } from '../../warehouse/stock/stock'
import { weightOf } from '../../warehouse/stock/weights'
import { dispatchedFor } from '../../production/orders/chained'
import { goodsOf, productOf, storeMade, storeNotMade, storeOrder, withProduced } from './chain/store'
import { ORDERS } from './orders'
import { addToTotals, CHAIN_WORK, chainOrderOf } from './records'

/** The chain's order, and those of its work orders that nobody has begun. Refuses where production can't make it. */
export async function dispatchable(reading: InCompany, row: SalesOrder) {
  const order = await chainOrderOf(reading, row)
  if (!order) return { idle: [] }
  const { name, open } = SO_STATES[order.status]
  if (!open) refuse(`该订单${name}，不能再派工`)
  const work = isDispatched(order) ? [] : await makersOf(reading, order)
  if (work.some(({ issued, status }) => issued || WO_STATES[status].begun))
    refuse('该订单已在「业务全链路」转生产并开工，不能再派工')
  return { order, idle: work }
}

/**
 * Production dispatches a work order that counts in `unit`, for one of the order's products. It takes over what the chain
 * hasn't begun. Answers what the work order is to know of the product, and whose place it takes.
 */
export async function orderDispatched(
  change: InCompany,
  row: SalesOrder,
  { item: chosen, unit }: { item?: number; unit: string },
): Promise<{ product: Pick<WorkOrder, 'item' | 'prod' | 'price'>; chained: ChainWorkOrder[] }> {
  const { order, idle } = await dispatchable(change, row)
  if (!order) {
    await ORDERS.put(change, { ...row, st: '生产中' })
    return { product: { prod: row.prod, price: unitPrice(row, unit) }, chained: [] }
  }
  const item = chosen ?? (order.items.length > 1 ? refuse('请选择要生产的产品，每种产品一张工单') : 0)
  const line = order.items[item] ?? refuse('订单里没有这种产品')
  for (const work of idle) await CHAIN_WORK.put(change, { ...work, status: WO.closed })
  const { dispatched = { unit, each: await eachOf(change, line, unit) } } = line
  if (inUnit(1, unit, dispatched.unit) !== 1) refuse(`该订单已按「${dispatched.unit}」派工，单位要一致`)
  // An order is taken without a unit, and production knows that chairs are counted in 把.
  const after = { ...line, unit: clearerUnit(line.unit, unit), dispatched }
  const items = order.items.with(item, after)
  await storeOrder(change, { ...order, items, status: order.status || SO.making })
  const price = round((line.amount / line.qty) * dispatched.each, 4)
  const own = await makersOf(change, order)
  return {
    product: { item, prod: productOf(line) || '—', price },
    chained: own.filter((work) => work.item === item),
  }
}

/** The chain's work orders for the order's products. Those for their parts go on, whoever makes the products. */
const makersOf = async (reading: InCompany, { id }: ChainOrder) =>
  (await CHAIN_WORK.all(reading, { of: id })).filter(({ part }) => !part)

/** How many of the line's unit one of production's is. */
async function eachOf(reading: InCompany, line: OrderLine, unit: string) {
  const each = inUnit(1, unit, line.unit, await weightOf(reading, line.product_code))
  return each || refuse(`订单按「${line.unit}」计量，无法换算成「${unit}」\n请按订单的单位派工`)
}

/** The code of what a work order makes: that under which it was stocked before, or ordered. */
export async function codeOrdered(
  reading: InCompany,
  { order: id, item = -1 }: Pick<WorkOrder, 'order' | 'item'>,
) {
  const row = await ORDERS.get(reading, id)
  const order = row && (await chainOrderOf(reading, row))
  const line = order?.items[item]
  return line?.dispatched?.sku ?? line?.product_code
}

/** Production has put goods into stock. An order that the chain doesn't know moves on by a quarter with each receipt. */
export async function orderReceived(
  change: Acting,
  workOrder: WorkOrder,
  { sku, qty }: { sku: string; qty: number },
) {
  const { order: id, item } = workOrder
  const row = await ORDERS.get(change, id)
  if (!row) return
  const order = await chainOrderOf(change, row)
  if (!order || !isDispatched(order)) {
    const pg = Math.min(row.pg + 25, 100)
    await ORDERS.put(change, pg < 100 ? { ...row, pg } : { ...row, pg, st: '已完成' })
    return
  }
  const items = withMade(order.items, qty, item).map((line, at) => {
    const { dispatched } = line
    const isOwn = dispatched && (item ?? at) === at && sku !== line.product_code
    return isOwn ? { ...line, dispatched: { ...dispatched, sku } } : line
  })
  await storeMade(change, order, await withBegun(change, order, items))
}

/** Reports have moved a work order on, or back: so many of its pieces that lie in a store are done. */
export async function orderFollows(change: Booker, { order: id, receipt }: WorkOrder) {
  const row = receipt && (await ORDERS.get(change, id))
  const order = row && (await chainOrderOf(change, row))
  if (!order || !isDispatched(order)) return
  const items = await withBegun(change, order, order.items)
  const more = round(sum(items, begunOf) - sum(order.items, begunOf), 6)
  if (more) await (more > 0 ? storeNotMade : storeMade)(change, order, items)
}

const begunOf = ({ begun_qty = 0, begun_lost = 0 }: OrderLine) => begun_qty + begun_lost

async function withBegun(reading: InCompany, order: ChainOrder, items: readonly OrderLine[]) {
  const begun = items.map(() => 0)
  for (const work of await dispatchedFor(reading, order.order_no))
    for (const [at, part] of partsOf(order, storedEarly(work), work.item).entries()) begun[at]! += part
  return items.map((line, at) => ({ ...line, ...begunWithout(begun[at]!, line.begun_lost ?? 0) }))
}

/** Goods of production turned out not to have come. */
export async function orderNotReceived(
  change: InCompany,
  { order: id, item }: Pick<WorkOrder, 'order' | 'item'>,
  qty: number,
) {
  const row = await ORDERS.get(change, id)
  const order = row && (await chainOrderOf(change, row))
  if (!order || !isDispatched(order)) return
  await storeNotMade(change, order, withMade(order.items, -qty, item))
}

/**
 * The order's lines with so many more pieces of production, which were made for the line `item`. Work orders from before
 * each product had its own fill the lines in turn; the last takes what is over.
 */
export function withMade(lines: readonly OrderLine[], pieces: number, item?: number) {
  const items = [...lines]
  const turns = item === undefined ? [...items.keys()] : [item]
  let left = pieces
  for (const at of turns) {
    const line = items[at]!
    const factor = perPiece(line)
    const part = at === turns.at(-1) ? left : Math.min(left, unmadeOf(line) / factor)
    left -= part
    items[at] = { ...line, produced_qty: round(line.produced_qty + part * factor, 6) }
  }
  return items
}

/** How much of each line so many pieces are. Those of an older work order are shared as the lines were ordered. */
export function partsOf({ items }: ChainOrder, pieces: number, item?: number) {
  const ordered = sum(items, (line) => line.qty / perPiece(line))
  return items.map((line, at) => {
    if (item === undefined) return (pieces * line.qty) / ordered
    return item === at ? pieces * perPiece(line) : 0
  })
}

interface Shipped {
  sku: string
  name: string
  qty: number
  unit: string
}

/**
 * The sales desk has shipped goods for the order. What wasn't made for it came out of the stock, and needn't be made
 * any more. Answers which lines got them, with their worth, and how much of them, in the order's unit, is `beyond` what was
 * ordered: that is billed by itself.
 */
export async function orderShipped(change: InCompany, row: SalesOrder, shipped: Shipped) {
  const order = await chainOrderOf(change, row)
  if (!order) return []
  const { name, open } = SO_STATES[order.status]
  // Nobody could bill the goods any more.
  if (!open && order.status !== SO.sent) refuse(`订单 ${row.id} ${name}，不能再发货`)
  const items = [...order.items]
  const parts = (await sharedOut(change, order, shipped)).map(({ line: at, qty, share }) => {
    const line = items[at]!
    const delivered_qty = round(line.delivered_qty + qty, 6)
    items[at] = { ...line, delivered_qty, produced_qty: Math.max(line.produced_qty, delivered_qty) }
    const unmade = rest(items[at].produced_qty, line.produced_qty)
    const beyond = Math.min(qty, leftAfter(delivered_qty, line.qty))
    return { served: { line: at, qty, unmade }, share, worth: worthOf(line, qty), beyond }
  })
  // An order that was closed early has billed only what had left by then.
  const isOwed = items.some((line) => exceeds(Math.min(line.qty, line.delivered_qty), billedOf(order, line)))
  if (!open && isOwed) await reopen(change, { ...order, items })
  else if (parts.length) await storeOrder(change, withProduced(order, items))
  return parts
}

/**
 * How much of the goods each line gets, where several are for them: first what is made for it, then what it still wants.
 * What is over goes to the first.
 */
async function sharedOut(reading: InCompany, order: ChainOrder, shipped: Shipped) {
  const lines = linesServed(order, shipped)
  const parts = []
  for (const line of lines)
    parts.push({ line, qty: 0, whole: await inLineUnit(reading, order.items[line]!, shipped) })
  let left = 1
  for (const wanted of [undeliveredOf, unsentOf, () => Infinity])
    for (const part of parts) {
      const more = round(Math.min(left * part.whole, wanted(order.items[part.line]!) - part.qty), 6)
      if (!leftAfter(more, 0)) continue
      part.qty = round(part.qty + more, 6)
      left -= more / part.whole
    }
  return parts.flatMap(({ line, qty, whole }) => (qty ? { line, qty, share: qty / whole } : []))
}

/**
 * The customer has sent so many of a shipment's goods back, or, below 0, has kept them after all. What nobody had billed
 * counts as not delivered: the order awaits it again. Answers the shipment with how much of `back` that is.
 */
export async function orderGotBack(change: InCompany, shipment: Shipment, qty: number): Promise<Shipment> {
  const { served, order: id, qtyN = 0, unbilledBack: before = 0, back = 0, bill } = shipment
  const row = served && (await ORDERS.get(change, id))
  const order = row && (await chainOrderOf(change, row))
  const line = order?.items[served!.line]
  if (!order || !line) return shipment
  const unbilledBack = qty < 0 ? Math.min(before, back) : bill === undefined ? round(before + qty, 6) : before
  if (unbilledBack === before) return shipment
  const hasEnded = !SO_STATES[order.status].open
  // What was sent after the order's last bill is billed by itself.
  if (hasEnded && qty > 0) return shipment
  const delivered_qty = round(line.delivered_qty - ((unbilledBack - before) * served!.qty) / qtyN, 6)
  const items = order.items.with(served!.line, { ...line, delivered_qty })
  // An order that ended without these goods awaits their bill.
  const isOwed = hasEnded && exceeds(delivered_qty, billedOf(order, line))
  await (isOwed ? reopen(change, { ...order, items }) : storeOrder(change, { ...order, items }))
  return { ...shipment, unbilledBack: unbilledBack || undefined }
}

/** The customer's order goes on after all. One that was closed early had earned only what had left. */
export async function reopen(change: InCompany, order: ChainOrder) {
  const items = order.items.map((line) => ({
    ...line,
    amount: round((line.qty - (line.replaced ?? 0)) * line.price),
  }))
  const amount = sum(items, (line) => line.amount)
  await addToTotals(change, order.party, { amt: round(amount - order.amount) })
  const isBegun = isDispatched(order) || (await CHAIN_WORK.count(change, order.id)) > 0
  const status = !items.some(undoneOf) ? SO.made : isBegun ? SO.making : SO.taken
  const open = { ...order, items, amount, status }
  await storeOrder(change, open)
  await takeBackRestOf(change, order.order_no)
  return open
}

/** How much of an order's line has been billed. Bills of older versions didn't say so, but told of all that had left. */
export const billedOf = ({ billed }: Pick<ChainOrder, 'billed'>, line: OrderLine) =>
  line.billed_qty ?? (billed ? line.delivered_qty : 0)

/** What is shipped of an order's line, in the line's unit. */
async function inLineUnit(
  reading: InCompany,
  { unit: ordered, dispatched }: OrderLine,
  { qty, unit, sku }: Omit<Shipped, 'name'>,
): Promise<Converted> {
  return (
    inUnit(qty, unit, ordered, await weightOf(reading, sku)) ??
    (dispatched && inUnit(qty * dispatched.each, unit, dispatched.unit)) ??
    refuse(
      `订单按「${ordered}」计量，无法按「${unit}」登记发货\n在原料档案里填写每${unit}的重量后，就能按重量换算`,
    )
  )
}

/**
 * The order's lines that are for these goods, by their code or else their name, to which the store adds 成品 for what production
 * has made. None for what only travels with the order.
 */
export function linesServed(order: ChainOrder, { sku, name }: Pick<Shipped, 'sku' | 'name'>) {
  const places = [...order.items.keys()]
  const coded = places.filter((item) => goodsOf(order, item).sku === sku)
  const called = calledAlike(name.trim())
  return coded.length
    ? coded
    : places.filter((item) => calledAlike(productOf(order.items[item]!).trim()) === called)
}
