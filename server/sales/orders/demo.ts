/** The demonstration company's quotes, shipments, receipts, invoices and receivables, oldest first. */
import { DEMO_COMPANY, DEMO_CUSTOMERS, DEMO_STAFF } from '../../../api/demo'
import { round, toCents } from '../../../api/money'
import { cusDue, daysOfTerm } from '../../../api/sales/customers/party-rules'
import type { Invoice, Payment, Shipment } from '../../../api/sales/orders/desk'
import type { Quote } from '../../../api/sales/orders/quotes'
import { taxOf } from '../../../api/sales/orders/rules'
import { dayText } from '../../../api/times'
import { type Change, newId } from '../../base/database'
import { monthly } from '../../base/numbers'
import { demoCustomers } from '../customers/demo-parties'
import { demoOrders } from './orders'

/** One row for each of the first three orders. */
function ofOrders() {
  // The index in this list stands for the same order in shipments, payments and invoices. The
  // shipments hold just three quantity texts, so a longer slice needs more of them.
  return demoOrders()
    .slice(0, 3)
    .map(({ id: order, party = '', cus, prod, amount = 0 }, place) => {
      // Places 0, 1 and 2 give day offsets of -3, -2 and -1, which keeps the rows oldest first.
      return { head: { party, cus, at: dayText(place - 3) }, order, prod, amount }
    })
}

/**
 * Numbers 1 and 2 come from the place in the list; demoWaitingQuote takes 3, so a third entry here
 * would clash with it.
 */
export function demoQuotes(): Quote[] {
  const all = [
    [1, '烫金福字 35cm', 68_000, 96_000, '已通过'],
    [3, '窗花 20cm', 42_000, 43_000, '已驳回'],
  ] as const
  // The suggested price is cost plus 35%: 68,000 gives 91,800, which the passed quote's 96,000
  // exceeds, while 42,000 gives 56,700, well above the rejected 43,000.
  return all.map(([customer, prod, cost, real, st], at) => {
    const cus = DEMO_CUSTOMERS[customer]
    return {
      no: monthly('Q')(at + 1),
      cus,
      prod,
      cost,
      sug: round(cost * 1.35),
      real,
      st,
      by: DEMO_STAFF.sales,
    }
  })
}

export const demoShipments = () =>
  ofOrders().map(({ head, order, prod, amount }, at): Shipment => ({
    ...head,
    no: `S-${2199 + at}`,
    order,
    item: prod,
    qty: ['3.2 万张', '8 万副', '6000 套'][at]!,
    amount: amount * 0.4,
    st: at < 2 ? '已发货' : '待发货',
    carrier: at < 2 ? `顺达物流 SD8820${at}` : '—',
  }))

/**
 * The note states the 30% in words, so it has to change together with the factor.
 */
export const demoPayments = () =>
  ofOrders().map(({ head, order, amount }, at): Payment => ({
    ...head,
    no: `R-${1086 + at}`,
    amount: round(amount * 0.3),
    advance: 0,
    way: at === 1 ? '承兑汇票' : '银行转账',
    by: DEMO_STAFF.accountant,
    note: `订单 ${order} 首款 30%`,
  }))

/**
 * Each invoice covers half of its order. The rate given to taxOf must equal taxRate, or the tax
 * would contradict the rate shown.
 */
export const demoInvoices = () =>
  ofOrders().map(({ head, order, amount }, at): Invoice => ({
    ...head,
    ...taxOf(amount / 2, 13),
    id: `IV-${1099 + at}`,
    order,
    amt: amount / 2,
    taxRate: 13,
    title: head.cus,
    st: at < 2 ? '已开票' : '待开票',
  }))

/** Two bills for each customer who owes something. Together they are what the customer's record says is due. */
export async function demoReceivables({ sql }: Change) {
  // Customers who owe nothing get no bills. The shares must add up to 1 to match the customer's
  // record.
  for (const customer of demoCustomers().filter(cusDue)) {
    const { id: party, rid, name, term } = customer
    for (const [share, age] of [
      [0.4, 20 + 30 * rid],
      [0.6, 3 * rid],
    ] as const) {
      // Amounts are stored in cents. With rid 1 and a term of 30 days, the bills are 50 and 3 days
      // old, so one fell due 20 days ago and the other has 27 days left.
      await sql`insert into receivables
        (company, id, party, customer, amount, received, order_no, invoice_no, bill_date, due_date)
        values (${DEMO_COMPANY}, ${newId()}, ${party}, ${name}, ${toCents(cusDue(customer) * share)}, 0,
          ${`A${dayText(-age - 10).replaceAll('-', '')}01`}, '', ${dayText(-age)}, ${dayText(daysOfTerm(term) - age)})`
    }
  }
}
