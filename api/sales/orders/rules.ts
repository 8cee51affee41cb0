/** The rules of orders, credit, ageing, invoices and material needs. */
import { belowTitles, cellsOf, linesOf } from '../../csv'
import { percent, round, roundedYuan, sum, typedNumber } from '../../money'
import { daysBetween, dayText } from '../../times'
import type { Converted } from '../../warehouse/units'
import type { ChainOrder, ChainWorkOrder, OrderLine } from './chain'
import type { MaterialRow, PlanLine } from './mrp'
import type { SalesOrder } from './orders'

/** The way of a payment that a debt to the customer has settled. */
export const AGAINST_DEBT = '抵应付'
/** By this way, what a customer will never pay leaves their bill as a payment does, and is a loss. */
export const WRITTEN_OFF = '坏账核销'
/** The way of a payment that was typed on its bill as received. */
export const WITH_BILL = '随应收登记'
export const PAY_WAYS = ['银行转账', '承兑汇票', '现金', '微信/支付宝'] as const

/** "义乌市场 · 王记" is a shop of "义乌市场". */
export const marketOf = (name: string) => name.split('·')[0]!.trim()

export const orderedAt = ({ tl }: SalesOrder) => tl[0]?.[1] ?? ''

/** For finding a customer's orders or shipments. */
export const belongsTo =
  ({ id }: { id: string }) =>
  ({ party }: { party?: string }) =>
    party === id

/**
 * Why the amount would take the customer over its credit limit. A customer begins with 0, which stands for no limit. What
 * they have ordered and nobody has billed yet counts as owed, and what they have paid in advance counts for them.
 * Reaching the limit exactly passes.
 */
export function creditCheck(
  { name, credit }: { name: string; credit: number },
  { due, unbilled, advance }: Record<'due' | 'unbilled' | 'advance', number>,
  amount: number,
) {
  const after = round(due + unbilled - advance + amount)
  if (!credit || after <= credit) return undefined
  return [
    '⚠ 信用额度超限',
    `客户：${name}`,
    `当前应收：${roundedYuan(due)}`,
    ...(unbilled ? [`在手订单未开单：${roundedYuan(unbilled)}`] : []),
    ...(advance ? [`已预收：${roundedYuan(advance)}`] : []),
    `本单金额：${roundedYuan(amount)}`,
    `累计将达：${roundedYuan(after)}`,
    `信用额度：${roundedYuan(credit)}`,
    '',
    '需管理层特批，或先催收再下单',
  ].join('\n')
}

/** How much of what a customer was billed is paid, in percent. What hasn't left for them yet isn't owed either. */
export const paidShare = ({ back, due }: Record<'back' | 'due', number>) => percent(back, back + due)

/** How many days ago a bill was due: 0 for a day that hasn't passed, and for none. */
export const daysOverdue = (due: string, today = dayText()) => (due < today && daysBetween(due, today)) || 0

/** What has been owed for up to 30, 60 and 90 days, and for longer. */
export type Bands = [number, number, number, number]

/** The demonstration's ageing: fixed shares, chosen by the customer's id. */
export function cusAging(id: string, due: number): Bands {
  const key = Number(id.replace(/\D/g, '')) || 1
  const [first, second, third] = [0.4 + 0.1 * (key % 3), 0.22, 0.18].map((share) => round(due * share, 0))
  return [first!, second!, third!, Math.max(0, round(due - first! - second! - third!))]
}

/** What a customer owes by its receivables, and how long the oldest has been overdue. */
export interface Owed {
  due: number
  lateDays: number
}

/** A customer's line of the reconciliation. Without `owed`, all is estimated from what has been ordered and paid. */
export function reconciled(ordered: number, back: number, owed?: Owed) {
  const balance = owed?.due ?? Math.max(0, round(ordered - back))
  const billed = owed ? back + owed.due : ordered
  const rate = percent(back, billed)
  const isLate = owed ? owed.lateDays > 0 : rate < 70
  const st = !balance ? '已结清' : isLate ? '逾期 ⚠' : '正常'
  return {
    ordered,
    balance,
    rate,
    days: owed?.lateDays ?? round(Math.max(0, 30 - rate * 0.4), 0),
    st,
  } as const
}

/**
 * The tax on an amount, and both together. That is what an order has left to invoice, or else whole yuan, where the amount before tax
 * is just its part: rounding that to the cent can miss either by one.
 */
export function taxOf(amt: number, taxRate: number, left = 0) {
  const reckoned = round(amt + round((amt * taxRate) / 100))
  const meant = [left, Math.round(reckoned)].find((total) => total && netOf(total, taxRate) === amt)
  const total = meant ?? reckoned
  return { tax: round(total - amt), total }
}

/** The part before tax of an amount with tax. */
export const netOf = (total: number, taxRate: number) => round(total / (1 + taxRate / 100))

/** What so many products need of one material of their bill, with its loss. The bill says how it counts the products. */
export const materialFor = ({ qty, loss_pct }: { qty: number; loss_pct: number }, products: Converted) =>
  round(products * qty * (1 + loss_pct / 100), 6)

/**
 * What is left of a quantity. One 瓶 of 24 is 0.041667 箱, and what only this rounding has left of a 箱 after several of them is
 * nothing.
 */
export function leftAfter(whole: number, taken: number) {
  const left = round(whole - taken, 6)
  return left > 1e-5 ? left : 0
}

/** How much of an order's line is still to be made. */
export const unmadeOf = ({ qty, produced_qty }: Pick<OrderLine, 'qty' | 'produced_qty'>) =>
  leftAfter(qty, produced_qty)

/** How much of it isn't done yet: what is still to be made, and what has come into a store before its last operation. */
export const undoneOf = ({ qty, produced_qty, delivered_qty, begun_qty = 0 }: OrderLine) =>
  leftAfter(qty, Math.max(delivered_qty, produced_qty - begun_qty))

/** Of so many that came into a store before they were done, some were lost there, or by whoever works on them. */
export function begunWithout(begun: number, lost: number): Pick<OrderLine, 'begun_qty' | 'begun_lost'> {
  const gone = Math.min(begun, Math.max(0, lost))
  return { begun_qty: round(begun - gone, 6) || undefined, begun_lost: round(gone, 6) || undefined }
}

/** What is there for an order's line and hasn't left yet. */
export const undeliveredOf = ({ qty, produced_qty, delivered_qty }: OrderLine) =>
  leftAfter(Math.min(qty, produced_qty), delivered_qty)

/** What the customer hasn't got yet. */
export const unsentOf = ({ qty, delivered_qty }: OrderLine) => leftAfter(qty, delivered_qty)

/** How many of those that replace goods which came back have left. */
export const replacementsSent = ({ delivered_qty, replaced = 0, paidFirst = delivered_qty }: OrderLine) =>
  Math.min(replaced, Math.max(0, round(delivered_qty - paidFirst, 6)))

/** What the delivered part of an order's line is worth. What replaces goods that came back is paid for already. */
export const deliveredWorth = (line: OrderLine) =>
  unsentOf(line)
    ? Math.min(line.amount, round((line.delivered_qty - replacementsSent(line)) * line.price))
    : line.amount

/** What so much more of a line is worth, as its bill says to the cent: nothing for what replaces goods that came back. */
export const worthOf = (line: OrderLine, qty: number) =>
  round(deliveredWorth({ ...line, delivered_qty: round(line.delivered_qty + qty, 6) }) - deliveredWorth(line))

/** What the notice of the orders' shortages is about: a newer one replaces it, and so does the purchase. */
export const ORDERS_LACK = 'orders'

/** The material has to be bought. */
export const isShort = ({ suggest_qty }: Pick<MaterialRow, 'suggest_qty'>) => suggest_qty > 0

/** What a work order of the chain has still to make. What it has spoilt isn't made again. */
export const leftOf = ({ qty, done_qty, reports }: ChainWorkOrder) =>
  leftAfter(qty, done_qty + sum(reports, ({ bad_qty }) => bad_qty))

/** How many of an order line's unit one piece of production makes: an order in 万张 is made in 张. */
export const perPiece = ({ dispatched }: Pick<OrderLine, 'dispatched'>) => dispatched?.each ?? 1

/** Whether production makes the order, and not the chain. */
export const isDispatched = ({ items }: Pick<ChainOrder, 'items'>) =>
  items.some(({ dispatched }) => dispatched)

/**
 * A typed or pasted production plan: code, quantity and due date, which several blanks may part, too. A quantity that is
 * no number, or that its own commas have cut to pieces, makes its line `unread`.
 */
export function planLinesOf(text: string) {
  const items: PlanLine[] = []
  const unread: string[] = []
  const isHeading = (cells: string[]) => cells[1]?.includes('数量') === true
  for (const [at, line] of belowTitles(linesOf(text), isHeading).entries()) {
    const [product_code, typed, due] = cellsOf(line).flatMap((cell) => cell.split(/\s{2,}/))
    if (!at && typed?.includes('数量')) continue
    const qty = typed ? typedNumber(typed) : NaN
    if (!product_code || Number.isNaN(qty) || /^\d{1,3}(\.\d*)?$/.test(due ?? '')) unread.push(line)
    else items.push({ product_code, qty, due_date: due || null })
  }
  return { items, unread }
}
