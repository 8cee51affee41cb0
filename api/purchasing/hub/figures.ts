/** What follows from an order, its receipts and its payments. Only accepted goods count as received. */
import { round, sum, takenInTurn } from '../../money'
import { exceeds, rest } from '../amounts'
import type { Figures, OrderFile, Payment, Prepayment, Receipt } from './records'
import { HUB_ORDER_STATES, PAYMENT_STATES } from './states'

/** The order's lines, each with what was shipped and accepted of it. An order that is over awaits nothing more. */
export function orderLines({ order, receipts }: Pick<OrderFile, 'order' | 'receipts'>) {
  const sent = order.shipments.flatMap(({ items }) => items)
  const counted = receipts.flatMap(({ lines }) => lines)
  const { over } = HUB_ORDER_STATES[order.st]
  const awaited = (qty: number, came: number) => (over ? 0 : rest(qty, came))
  return order.items.map((line) => {
    const shipped = sum(sent, ({ name, qty }) => (name === line.name ? qty : 0))
    const received = sum(counted, ({ name, ok }) => (name === line.name ? ok : 0))
    const [toShip, toReceive] = [awaited(line.qty, shipped), awaited(line.qty, received)]
    return {
      ...line,
      shipped,
      received,
      inTransit: awaited(shipped, received),
      toShip,
      toReceive,
      /** Goods that arrived without a registered shipment need no shipping any more. */
      unshipped: Math.min(toShip, toReceive),
      /** What may be entered as received: also goods that were on the road when the order was said to be over. */
      mayCome: order.ended?.mayCome ? rest(shipped, received) : toReceive,
    }
  })
}
export type Line = ReturnType<typeof orderLines>[number]
export type UnpricedLine = Omit<Line, 'price'>

export function orderFigures(file: OrderFile): Figures {
  const lines = orderLines(file)
  const { credited = 0 } = file.order
  return {
    amount: sum(lines, ({ qty, price }) => qty * price),
    payable: sum([...file.receipts.map((receipt) => worthOf(file, receipt)), file.cost?.[''] ?? 0]),
    paid: round(sum(file.payments, ({ amt }) => amt) - credited),
    settled: round(
      sum(file.payments, ({ amt, st, offset }) => (PAYMENT_STATES[st].paid ? amt : offset)) - credited,
    ),
    isFull: lines.every(({ toReceive }) => !toReceive),
    transitQty: sum(lines, ({ inTransit }) => inTransit),
    transitAmt: sum(lines, ({ inTransit, price }) => inTransit * price),
    unshipped: sum(lines, ({ unshipped }) => unshipped),
  }
}

/**
 * What no payment order asks for yet of each delivery, the oldest first. Each has covered those that it names, and with what was left of it,
 * any.
 */
export function openReceipts(file: OrderFile) {
  const open = file.receipts.toReversed().map((receipt) => ({ no: receipt.no, amt: worthOf(file, receipt) }))
  const cover = (amount: number, some = open) => {
    const parts = takenInTurn(
      amount,
      some.map(({ amt }) => amt),
    )
    for (const [at, each] of some.entries()) each.amt = round(each.amt - parts[at]!)
    return round(amount - sum(parts))
  }
  for (const { grns, amt, moved = 0 } of file.payments.toReversed())
    cover(
      cover(
        round(amt - moved),
        open.filter(({ no }) => grns.includes(no)),
      ),
    )
  // Of the whole order, more is known: what went back, and what was credited.
  const [first] = open
  const less = round(sum(open, ({ amt }) => amt) - openAmount(orderFigures(file)))
  if (less > 0) cover(less)
  else if (first) first.amt = round(first.amt - less)
  return open.filter(({ amt }) => amt > 0)
}

/** What was accepted by a receipt. The demonstration's have no papers, so their order tells it. */
const worthOf = ({ order, cost }: OrderFile, { no, lines }: Receipt) =>
  cost?.[no] ??
  round(sum(lines, ({ name, ok }) => ok * (order.items.find((item) => item.name === name)?.price ?? 0)))

/** What of the money for a payment order was for goods that came only later, by the day of their receipt. */
export function paidAhead(file: OrderFile, { no, offset, paidDate = '' }: Payment, cash: number) {
  const others = file.payments.filter((payment) => payment.no !== no)
  let settled = sum([orderFigures({ ...file, payments: others }).settled, offset])
  let left = cash
  return file.receipts
    .toSorted((one, other) => one.date.localeCompare(other.date))
    .flatMap((receipt) => {
      const worth = worthOf(file, receipt)
      const amount = Math.min(left, rest(worth, settled))
      left = round(left - amount)
      settled = rest(settled, worth)
      return amount > 0 && receipt.date > paidDate ? { date: receipt.date, amount } : []
    })
}

/** A receipt that accepts anything has an inbound note. */
export const isStocked = ({ lines }: Receipt) => lines.some(({ ok }) => ok > 0)

/** What a new payment order would be for. */
export const openAmount = ({ payable, paid }: Figures) => round(rest(payable, paid))

type Prepaid = Pick<Prepayment, 'amt' | 'used'>

export const balanceOf = ({ amt, used }: Prepaid) => round(amt - used)
export const prepaidBalance = (prepayments: readonly Prepaid[]) => sum(prepayments, balanceOf)

export function offsetState(prepayment: Prepaid) {
  if (prepayment.amt < 0) return '供应商退款'
  if (!exceeds(balanceOf(prepayment), 0)) return '已冲抵完'
  return prepayment.used > 0 ? '部分冲抵' : '未冲抵'
}

/** Draws an amount from the prepayments in their order. Answers those that it changed, as they stand afterwards. */
export function drawOn<Each extends Prepaid>(prepayments: readonly Each[], amount: number) {
  const changed: Each[] = []
  let left = amount
  for (const each of prepayments) {
    if (left <= 0) break
    if (balanceOf(each) <= 0) continue
    const taken = Math.min(balanceOf(each), left)
    changed.push({ ...each, used: round(each.used + taken) })
    left = round(left - taken)
  }
  return changed
}
