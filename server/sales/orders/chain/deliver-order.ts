/** An order of the chain leaves: its goods, its shipments, its bill, and the end of its work. */
import { BOOKKEEPING } from '../../../../api/finance/duties'
import { groupBy } from '../../../../api/groups'
import { round, roundedYuan, sum, figureText, toYuan } from '../../../../api/money'
import {
  type ChainOrder,
  type ChainOrdersApi,
  Delivery,
  type Fitting,
} from '../../../../api/sales/orders/chain'
import { heldBackText, mayLeave, partOfLine } from '../../../../api/sales/orders/goods'
import {
  deliveredWorth,
  undeliveredOf,
  unmadeOf,
  unsentOf,
  worthOf,
} from '../../../../api/sales/orders/rules'
import { SO, SO_STATES, WO, WO_STATES } from '../../../../api/sales/orders/states'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { monthly, nextCount } from '../../../base/numbers'
import { countOn, dayOf } from '../../../base/same-event'
import { dayInBooks } from '../../../finance/ledger/balances'
import { notifyThoseWho, settleNoticesOf } from '../../../messaging/notices'
import { costMade } from '../../../finance/ledger/later-costs'
import { postCostOfBilled, postRestOf } from '../../../finance/ledger/sale-vouchers'
import { ended, questionBefore } from '../../../org/endings'
import { asOwn, openOrders } from '../../../production/orders/chained'
import { stopped, stopWorkFor } from '../../../production/orders/team'
import { bookStock } from '../../../warehouse/stock/stock'
import { CUSTOMERS } from '../../customers/parties'
import { addShipment, dropShipments, orderToSend } from './goods'
import { ownGoods, partFor } from './goods-for'
import { endStages, raiseReceivable } from '../receivables/bills'
import { awaitGoods } from '../receivables/invoices'
import { useRest } from '../receivables/receipts'
import { endReplacing } from '../replacing'
import { endShortage } from '../materials/mrp'
import { addToTotals, CHAIN_EDIT, CHAIN_WORK, SHIPMENTS } from '../records'
import { goodsOf, inUnitsOf, orderOf, productOf, storeOrder, withProduced } from './store'

export const chainDelivery: Endpoints<Pick<ChainOrdersApi, 'POST /so/deliver'>> = {
  'POST /so/deliver': {
    right: CHAIN_EDIT,
    body: Delivery,
    async stands(change, { order_id, goods, seen }) {
      const { items } = await orderOf(change, order_id)
      // Whoever only bills what has left needn't know how much that is.
      return goods?.every((qty) => !qty)
        ? seen
        : { delivered: sum(items, ({ delivered_qty }) => delivered_qty) }
    },
    async run(change, { order_id, goods, close, confirmed, wh, anew }) {
      const { stored, place } = await orderToSend(change, order_id, goods)
      const { name: state, open } = SO_STATES[stored.status]
      if (!open) refuse(`该订单状态为「${state}」，不可发货`)

      const own = await ownGoods(change, stored, wh)
      const held = anew ? own.filter(({ heldBack }) => heldBack !== '别仓') : own
      const order = asInStock(stored, held)
      const { order_no, party, billed = 0 } = order
      const again = madeAgain(stored, order)

      const movable = held.filter(mayLeave)
      const ready = order.items.map((_, item) => partOfLine(movable, item))
      const leaving = goods ? chosenOf(order, ready, goods) : ready
      const isSending = sum(leaving) > 0
      if (!isSending && !isToBill(order) && !close) {
        if (goods) refuse('没有可发的货，已出库的也都已结算')
        if (!again) refuse(heldBackText(held) || `该订单状态为「${state}」，还没有可发的货`)
        await storeOrder(change, order)
        return { amount: 0, again }
      }
      const question = close && !confirmed && (await questionOf(change, order, held))
      if (question) return { amount: 0, ...question }

      const customer = await CUSTOMERS.get(change, party)
      const cus = customer?.name ?? order.customer_name
      await sendGoods(change, order, { movable, leaving, place }, cus)
      const shipments = await SHIPMENTS.all(change, { of: order_no })
      const unbilled = shipments.filter(({ bill }) => bill === undefined)
      // What had left before was sold then. One that was put right stands last, whenever its goods left.
      const [last] = unbilled.map(({ at }) => at).toSorted((one, other) => other.localeCompare(one))
      if (last && !isSending) countOn(change, await dayInBooks(change, last))

      const sent = order.items.map((line, item) => ({
        ...line,
        delivered_qty: round(line.delivered_qty + leaving[item]!, 6),
      }))
      const isWhole = hasAll({ items: sent })
      const isLast = close || isWhole
      // Of an order that is closed early, the customer pays what has left.
      const paid = sent.map((line) => ({ ...line, amount: deliveredWorth(line) }))
      const items = close ? await endReplacing(change, order, paid) : sent
      const worth = sum(items, deliveredWorth)
      const amount = round(worth - billed)
      // The order's work orders end before the bill is raised. That gives back the material that they haven't used, and
      // the bill books what the order has cost by then.
      if (isLast) await closeWork(change, order, isWhole)
      const receivable = amount ? await bill(change, order, { cus, amount }) : 0
      await postCostOfBilled(change, order_no)
      for (const shipment of unbilled) await SHIPMENTS.put(change, { ...shipment, bill: receivable })

      // Of an order that ends early, the rest isn't sold.
      if (isLast) await endStages(change, order, isWhole ? 0 : round(order.amount - worth))
      const isShort = close && !isWhole
      if (isShort) await addToTotals(change, party, { amt: round(worth - order.amount) })
      const after = {
        ...order,
        items: items.map((line) => ({ ...line, billed_qty: line.delivered_qty })),
        billed: worth,
        amount: isShort ? worth : order.amount,
        status: isWhole || (close && worth) ? SO.sent : close ? SO.closed : order.status,
      }
      await storeOrder(change, after)
      await postRestOf(change, order_no)
      await awaitGoods(change, after, dayOf(change))
      if (isLast) await useRest(change, after, isShort)
      // Whoever was told that the goods can leave has nothing more to send.
      if (isLast) await settleNoticesOf(change, '订单', order_no)
      if (close) await endShortage(change)
      const label = `${order_no} ${cus} ${roundedYuan(amount)}`
      await audit(change, '订单发货', `${label}${isWhole ? '' : close ? '（结单）' : '（部分）'}`)
      return { amount, again: close ? undefined : again }
    },
  },
}

/** How much of the order has left for another one, and is to be made again. */
function madeAgain(before: ChainOrder, now: ChainOrder) {
  const more = now.items.map((line, item) => round(unmadeOf(line) - unmadeOf(before.items[item]!), 6))
  return more.some(Boolean) ? inUnitsOf(now, more) : undefined
}

/** Bills what has left of the order's lines. */
async function bill(
  change: Acting,
  { order_no, party }: ChainOrder,
  { cus, amount }: { cus: string; amount: number },
) {
  const sale = { party, customer: cus, order_no, bill_date: dayOf(change) }
  const { id, amount: cents, due_date } = await raiseReceivable(change, sale, amount)
  const owed = `${cus} ${order_no} ${roundedYuan(toYuan(cents))}，${due_date} 到期`
  if (cents) await notifyThoseWho(change, BOOKKEEPING, '💰 新增应收账款', owed, '应收', order_no)
  return id
}

/** The worth of what has left for the order and hasn't been billed yet. */
export const unbilledOf = ({ items, billed = 0 }: ChainOrder) =>
  Math.max(0, round(sum(items, deliveredWorth) - billed))

const hasAll = ({ items }: Pick<ChainOrder, 'items'>) => !items.some(unsentOf)

/** Something has left without a bill. Where that only replaced other goods, the bill is for nothing, and ends the order. */
export const isToBill = (order: ChainOrder) => unbilledOf(order) > 0 || hasAll(order)

/** What the user has chosen to deliver of what is ready. */
const chosenOf = ({ items }: ChainOrder, ready: readonly number[], goods: readonly number[]) =>
  ready.map((most, item) => {
    const line = items[item]!
    const wanted = round(goods[item] ?? 0, 6)
    return wanted <= most ? wanted : refuse(`${productOf(line)} 现在只能发 ${figureText(most)} ${line.unit}`)
  })

/** The order with what the company still holds of its own `goods`. What has left for another order is to be made again. */
export function asInStock(order: ChainOrder, goods: readonly Fitting[]) {
  const items = order.items.map((line, item) => {
    const held = partOfLine(goods, item)
    return held < undeliveredOf(line) ? { ...line, produced_qty: round(line.delivered_qty + held, 6) } : line
  })
  return withProduced(order, items)
}

/** Takes so much of each line out of the stock, with a shipment for each line and store. */
async function sendGoods(
  change: Acting,
  order: ChainOrder,
  { movable, leaving, place }: { place?: number; movable: readonly Fitting[]; leaving: readonly number[] },
  cus: string,
) {
  const goods: Fitting[] = []
  for (const [line, qty] of leaving.entries()) {
    const own = movable.filter(({ item }) => item === line)
    if (qty) goods.push(...(await partFor(change, order, line, qty, own))[0])
  }
  if (!goods.length) return
  const { order_no, party, items } = order
  const paper = monthly('OUT')(await nextCount(change, 'sales issues'))
  const rows = groupBy(goods, ({ sku, wh }) => `${sku} ${wh}`)
  const lines = [...rows.values()].map((same) => {
    const { sku, wh, unit } = same[0]!
    return { sku, wh, unit, qty: -sum(same, ({ qty }) => qty) }
  })
  const { replaced } = await bookStock(change, lines, {
    as: 'sale',
    order: order_no,
    no: paper,
    shipment: paper,
    undo: `delivery ${order_no}`,
    rel: `销售发货 ${order_no} · ${cus}`,
    serves: { kind: 'sale', no: order_no, party, rest: true },
    place,
  })
  await dropShipments(change, replaced)
  for (const [line, ordered] of items.entries()) {
    const stores = groupBy(
      goods.filter(({ item }) => item === line),
      ({ wh }) => wh,
    )
    let sent = 0
    for (const [whId, own] of stores) {
      const part = partOfLine(own, line)
      const { sku, name: item, unit, qty: qtyN } = goodsOf(order, line, part)
      const amount = worthOf({ ...ordered, delivered_qty: ordered.delivered_qty + sent }, part)
      sent = round(sent + part, 6)
      const head = { party, cus, order: order_no, st: '已发货', carrier: '—' } as const
      const taken = { item, sku, qty: `${qtyN} ${unit}`, qtyN, unit, amount, whId, wh: own[0]!.store }
      await addShipment(change, { ...head, ...taken, paper, served: { line, qty: part, unmade: 0 } })
    }
  }
}

/**
 * Ends the work orders that nobody needs any more: the order is closed short, or the stock has served it whole. In the
 * second case, one that has taken its materials goes on.
 */
async function closeWork(change: Acting, { id, order_no, customer_name }: ChainOrder, isWhole: boolean) {
  if (!isWhole) {
    const text = `订单 ${order_no} ${customer_name} 已结单，不再生产`
    await ended(change, 'salesOrder', order_no, { title: '⛔ 订单已结单', text, kind: 'info' })
  }
  await stopWorkFor(change, order_no, { idle: isWhole })
  for (const work of await CHAIN_WORK.all(change, { of: id })) {
    if (!WO_STATES[work.status].open || (work.issued && isWhole)) continue
    await ended(change, 'workOrder', work.wo_no, await stopped(change, asOwn(work)))
    await CHAIN_WORK.put(change, { ...work, status: WO.closed })
    await costMade(change, work.wo_no, dayOf(change))
  }
}

/** What hangs on an order that is closed short, and on its work orders, and which of its goods are still on the road. */
async function questionOf(reading: InCompany, { order_no }: ChainOrder, own: readonly Fitting[]) {
  const work = (await openOrders(reading)).filter(({ order }) => order === order_no)
  const hanging = await questionBefore(
    reading,
    [...work.map(({ no }) => ['workOrder', no] as const), ['salesOrder', order_no]],
    '结单后以上事项一并结束，有关的同事会收到通知。确认结单？',
  )
  const onRoad = heldBackText(own.filter(({ heldBack }) => heldBack === '在途'))
  if (!onRoad) return hanging
  const lost = '结单后不再发给客户，也不生成应收账款。'
  return { question: `${onRoad}。\n${lost}\n\n${hanging?.question ?? '仍要结单？'}` }
}
