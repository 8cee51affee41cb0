/**
 * The orders, receipts, receivables and purchases of a customer or supplier, for the archive, the contracts and the
 * CRM. A customer's totals aren't summed here: `addToTotals` of the sales orders keeps them on the customer's record.
 */
import { groupBy } from '../../../api/groups'
import type { Customer, Party, Supplier } from '../../../api/sales/customers/parties'
import { isCustomer } from '../../../api/sales/customers/party-rules'
import type { Dealings } from '../../../api/sales/customers/trade'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { orderedAt } from '../../../api/sales/orders/rules'
import { ORDER_STATES, SO } from '../../../api/sales/orders/states'
import { documentsNaming } from '../../approval/documents/related'
import type { Acting } from '../../base/lists'
import { purchased } from '../../purchasing/orders/orders'
import { orderSummary } from '../orders/chain/orders'
import { ordered, ordersOf } from '../orders/orders'
import { receivablesOf } from '../orders/receivables/bill-rows'
import { CHAIN_ORDERS, PAYMENTS } from '../orders/records'

/** For a caller who may see the customer: that includes the amounts of its orders. */
export async function dealingsOf(reading: Acting, customer: Customer): Promise<Dealings> {
  const orders = await ordersOf(reading, customer)
  const own = { of: customer.id }
  const chained = (await CHAIN_ORDERS.all(reading, own)).toReversed().map(orderSummary)
  const numbers = new Set(chained.map(({ order_no }) => order_no))
  const receivables = await receivablesOf(reading, customer.id)
  return {
    orders,
    receipts: (await PAYMENTS.all(reading, own)).toReversed(),
    chainOrders: [...chained, ...orders.filter(({ id }) => !numbers.has(id)).map(unchained)],
    receivables: receivables.map((each) => ({ ...each, bd: each.bill_date, dd: each.due_date })),
  }
}

/** The demonstration has orders that never went through the chain. They are shown here as if they had. */
function unchained(order: SalesOrder): Dealings['chainOrders'][number] {
  const { id, st, amount = 0 } = order
  const status = !ORDER_STATES[st].open ? SO.sent : order.pg ? SO.making : SO.taken
  return { order_no: id, od: orderedAt(order).slice(0, 10), item_count: 1, status, amount }
}

/** Answers how many sales orders a customer has, or how many purchase orders a supplier. */
export async function linkedOrderCounts(reading: Acting) {
  const byCustomer = groupBy(await ordered(reading), ({ party }) => party)
  const byVendor = [...groupBy(await purchased(reading), ({ vendor }) => vendor)]
  function purchasesFrom(supplier: Supplier) {
    const stems = namesOf(supplier).flatMap((name) => name.split(/[ ·]/)[0] || [])
    const lines = byVendor.flatMap(([vendor, lines]) =>
      stems.some((stem) => vendor.includes(stem)) ? lines : [],
    )
    return new Set(lines.map(({ oid }) => oid)).size
  }
  return (party: Party) =>
    isCustomer(party) ? (byCustomer.get(party.id)?.length ?? 0) : purchasesFrom(party)
}

/** Newest first. */
export async function purchaseDocuments(reading: Acting, supplier: Supplier) {
  const found = await Promise.all(namesOf(supplier).map((name) => documentsNaming(reading, '采购', name)))
  const documents = new Map(found.flat().map((document) => [document.no, document]))
  return [...documents.values()].toSorted((a, b) => b.date.localeCompare(a.date))
}

const namesOf = ({ name, formerly = [] }: Supplier) => [name, ...formerly]
