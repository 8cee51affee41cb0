/** How far a customer's open orders and debts are within its credit limit. */
import { groupBy } from '../../../../api/groups'
import { round, sum, toYuan } from '../../../../api/money'
import type { Customer } from '../../../../api/sales/customers/parties'
import { cusDue, mayOpenParty } from '../../../../api/sales/customers/party-rules'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import { creditCheck, deliveredWorth } from '../../../../api/sales/orders/rules'
import { SO_STATES } from '../../../../api/sales/orders/states'
import type { Acting, InCompany } from '../../../base/lists'
import { receivableRows } from './bill-rows'
import { CHAIN_ORDERS, PAYMENTS } from '../records'

/**
 * Why an order, or a shipment for `order`, would take the customer over its credit limit. Who may not open the customer's
 * record reads no figure of it.
 */
export async function overCredit(reading: Acting, customer: Customer, amount: number, order = '') {
  const advance = sum(await PAYMENTS.all(reading, { of: customer.id }), (payment) => payment.advance)
  const orders = await CHAIN_ORDERS.all(reading, { of: customer.id })
  const billedFor = await billedByOrder(reading, customer.id)
  const own = orders.find(({ order_no }) => order_no === order)
  const others = orders.filter((each) => each !== own)
  const billedAhead = own ? Math.max(0, billedFor(own) - sum(own.items, deliveredWorth)) : 0
  const added = Math.max(0, round(amount - billedAhead))
  const over = creditCheck(
    customer,
    { due: cusDue(customer), unbilled: unbilledAmong(others, billedFor), advance },
    added,
  )
  if (!over || mayOpenParty(customer, reading.session)) return over
  return `⚠ 信用额度超限\n客户：${customer.name}\n\n需管理层特批，或先催收再下单`
}

type BilledFor = (order: ChainOrder) => number

/**
 * Answers a function for how much of an order has been billed, also by bills that were typed before its goods leave.
 */
async function billedByOrder(reading: InCompany, party: string): Promise<BilledFor> {
  const bills = groupBy(await receivableRows(reading, party), ({ order_no }) => order_no.trim())
  return ({ order_no, billed = 0 }) =>
    Math.max(billed, toYuan(sum(bills.get(order_no) ?? [], (bill) => bill.amount)))
}

const unbilledAmong = (orders: readonly ChainOrder[], billedFor: BilledFor) =>
  sum(orders, (each) => (SO_STATES[each.status].open ? Math.max(0, round(each.amount - billedFor(each))) : 0))

/** What each of these customers has ordered and hasn't been billed for. Customers without open orders are left out. */
export async function unbilledOf(reading: InCompany, customers: readonly Customer[]) {
  const orders = groupBy(await CHAIN_ORDERS.open(reading), ({ party }) => party)
  const unbilled = new Map<string, number>()
  for (const { id } of customers) {
    const own = orders.get(id)
    if (own) unbilled.set(id, unbilledAmong(own, await billedByOrder(reading, id)))
  }
  return unbilled
}
