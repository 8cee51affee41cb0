/**
 * What was mistyped in an order shows on its first bill. Once its customer or its price is put right there, the order has the right one,
 * too, and so have later deliveries.
 */
import { figureText, round, toCents, toYuan, yuan } from '../../../../api/money'
import { unsentOf } from '../../../../api/sales/orders/rules'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { dayText } from '../../../../api/times'
import { audit } from '../../../base/endpoints'
import type { Acting } from '../../../base/lists'
import { isMeant } from '../../../base/same-event'
import { dispatchedFor } from '../../../production/orders/chained'
import { WORKORDERS } from '../../../production/orders/records'
import { type Bill, receivableRows } from './bill-rows'
import { earnedBy, productOf, storeOrder } from '../chain/store'
import { awaitGoods, tellSeller } from './invoices'
import { addToTotals, CHAIN_WORK, chainOrderOf, INVOICES, SHIPMENTS } from '../records'

/**
 * A bill goes over to another customer. Only the user knows whether they pay for somebody else, or have ordered it themselves: then the
 * order is theirs, with all that is about it. Answers its other bills, which are still to follow.
 */
export async function correctCustomer(change: Acting, before: Bill, { party, customer: cus }: Bill) {
  const { id, order_no } = before
  const order =
    party === before.party ? undefined : await chainOrderOf(change, { id: order_no, party: before.party })
  if (!order) return []
  const { customer_name: was } = order
  const question = `${order_no} 是 ${was} 的订单。订单的客户也填错了吗？`
  const answers: [string, string] = [`是，订单也改为 ${cus}`, '没有填错，只改应收']
  if (!(await isMeant(change, `customer ${order_no}`, question, answers))) return []
  await storeOrder(change, { ...order, party, customer_name: cus })
  await addToTotals(change, before.party, { amt: -earnedBy(order), cnt: -1 })
  await addToTotals(change, party, { amt: earnedBy(order), cnt: 1 })
  for (const shipment of await SHIPMENTS.all(change, { of: order_no }))
    await SHIPMENTS.put(change, { ...shipment, party, cus })
  for (const work of await CHAIN_WORK.all(change, { of: order.id }))
    await CHAIN_WORK.put(change, { ...work, customer_name: cus })
  for (const work of await dispatchedFor(change, order_no)) await WORKORDERS.put(change, { ...work, cus })
  // What is issued already stays as it was printed.
  for (const invoice of (await INVOICES.open(change)).filter((each) => each.order === order_no))
    await INVOICES.put(change, { ...invoice, party, cus, title: invoice.title === was ? cus : invoice.title })
  const text = `${order_no} ${was} → ${cus}`
  await tellSeller(change, order, '✏️ 订单客户已更正', text, '订单', order_no)
  await audit(change, '更正订单客户', text)
  const bills = await receivableRows(change, before.party)
  return bills.filter((bill) => bill.order_no === order_no && bill.id !== id)
}

/** Only the user knows whether the order has the price of its corrected bill, and which of its products. They are asked about each that can be it. */
export async function correctPrice(
  change: Acting,
  before: Bill,
  { amount }: Pick<Bill, 'amount'>,
  day?: string,
) {
  const { party, order_no } = before
  const order = await chainOrderOf(change, { id: order_no, party })
  if (!order) return
  const { items, billed = 0, credited = 0 } = order
  const isOnly = items.length === 1
  // Where anything else has changed the bills, this one's amount doesn't tell a price.
  if (toCents(credited) !== before.amount - amount) return
  // What somebody typed is a part of the whole order's price.
  const whole = before.typed_by ? toCents(billed) : before.amount
  if (!isOnly && whole !== toCents(billed)) return
  const prices = items.map(({ price, billed_qty }) => {
    const inBill = isOnly ? toYuan(whole) / price : billed_qty
    return inBill ? round(price + toYuan(amount - before.amount) / inBill, 4) : 0
  })
  for (const [item, price] of prices.entries())
    if (price > 0 && (await wasPriceMistyped(change, order, item, price)))
      return awaitGoods(change, await putPriceRight(change, order, item, price), day ?? dayText())
}

async function wasPriceMistyped(change: Acting, order: ChainOrder, item: number, price: number) {
  const { order_no, items } = order
  const isOnly = items.length === 1
  const line = items[item]!
  const { price: was, unit } = line
  const left = unsentOf(line)
  const isOpen = left && SO_STATES[order.status].open
  const goods = `还有${productOf(line)} ${figureText(left)} ${unit}未发，`
  const question = `${order_no} ${isOpen ? goods : isOnly ? '' : productOf(line)}单价 ${yuan(was)}。\n这笔应收改后，单价合 ${yuan(price)}。${isOpen ? '未发的按哪个单价' : '订单单价也填错了吗'}？`
  return isMeant(change, isOnly ? `price ${order_no}` : `price ${order_no} ${item + 1}`, question, [
    `${isOpen ? '也按' : '是，应为'} ${yuan(price)}（更正订单单价）`,
    isOpen ? `仍按 ${yuan(was)}` : '没有填错，只改应收',
  ])
}

async function putPriceRight(change: Acting, order: ChainOrder, item: number, price: number) {
  const { party, order_no, items, billed = 0, credited = 0 } = order
  const line = items[item]!
  const { price: was, billed_qty = 0 } = line
  // An order that was closed early has only what had left.
  const worth = round((line.amount * price) / was)
  const more = round(round(billed_qty * price) - round(billed_qty * was))
  const after = {
    ...order,
    items: items.with(item, { ...line, price, amount: worth }),
    amount: round(order.amount - line.amount + worth),
    billed: round(billed + more),
    // Other bills still have the wrong price.
    credited: round(credited + more),
  }
  await storeOrder(change, after)
  await addToTotals(change, party, { amt: round(earnedBy(after) - earnedBy(order)) })
  for (const shipment of await SHIPMENTS.all(change, { of: order_no }))
    if (items.length === 1 || shipment.served?.line === item)
      await SHIPMENTS.put(change, { ...shipment, amount: round((shipment.amount * price) / was) })
  const text = `${order_no} ${productOf(line)} ${yuan(was)} → ${yuan(price)}`
  await tellSeller(change, order, '✏️ 订单单价已更正', text, '订单', order_no)
  await audit(change, '更正销售单价', text)
  return after
}
