/** The lists of the sales desk and of the chain. */
import { MOST_IN_WINDOW } from '../../../api/lists'
import { round } from '../../../api/money'
import type { Customer } from '../../../api/sales/customers/parties'
import { cusDue } from '../../../api/sales/customers/party-rules'
import { SEES_INVOICES, SELLING } from '../../../api/sales/orders/duties'
import type { ChainOrder, ChainWorkOrder, WorkOrderSummary } from '../../../api/sales/orders/chain'
import type { Payment } from '../../../api/sales/orders/desk'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { belongsTo, WRITTEN_OFF } from '../../../api/sales/orders/rules'
import { INVOICE_STATES, SHIPMENT_STATES, SO_STATES, WO_STATES } from '../../../api/sales/orders/states'
import { refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import { type InCompany, type List, list } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { memberById, membersWho, whoSeesTo } from '../../org/people'
import { CUSTOMERS } from '../customers/parties'
import { demoInvoices, demoPayments, demoShipments } from './demo'
import { ORDERS } from './orders'

export const ERP = { module: 'erp' } as const
export const ERP_EDIT = { module: 'erp', edit: true } as const
export const CHAIN = { module: 'chain' } as const
export const CHAIN_EDIT = SELLING

export const SHIPMENTS = list('shipments', {
  key: 'no',
  read: ERP,
  of: ({ order }) => order,
  open: ({ st }) => !SHIPMENT_STATES[st].gone,
  demo: demoShipments,
})
export const PAYMENTS = list('payments', {
  key: 'no',
  read: ERP,
  of: ({ party }) => party,
  at: ({ at }) => at,
  demo: demoPayments,
})
export const shippedTo = SHIPMENTS.derived(({ party, st }) => ({ party, st }))
/** What is written off leaves a bill as a payment does, but nobody has paid it. */
export const isPaid = ({ way }: Pick<Payment, 'way'>) => way !== WRITTEN_OFF
/** What customers have paid, and what of it no receivable has taken yet. */
export const paid = PAYMENTS.derived((payment) => {
  return isPaid(payment) ? { amount: payment.amount, advance: payment.advance } : undefined
})
/** Those of which the customer is to get something back. */
export const refundsDue = PAYMENTS.derived((payment) =>
  payment.goesBack && payment.advance ? payment : undefined,
)

export const INVOICES = list('salesInvoices', {
  read: SEES_INVOICES,
  open: ({ st }) => INVOICE_STATES[st].waiting === true,
  demo: demoInvoices,
})

export const CHAIN_ORDERS = list('chainOrders', {
  read: CHAIN,
  of: ({ party }) => party,
  open: ({ status }) => SO_STATES[status].open === true,
})
export const CHAIN_WORK = list('chainWorkOrders', {
  read: CHAIN,
  of: ({ order_id }) => order_id,
  open: ({ status }) => WO_STATES[status].open === true,
})

export function workSummary(work: ChainWorkOrder): WorkOrderSummary {
  const { id, wo_no, order_no, part, product_name, customer_name, line_name } = work
  const { ps, pe, qty, done_qty, unit, status } = work
  const unissued = !work.issued && work.mats.length > 0
  const named = { id, wo_no, order_no, part, product_name, customer_name, line_name }
  return { ...named, ps, pe, qty, done_qty, unit, status, unissued }
}

/** The rows that the request asks for by `newest`, and all that are open, newest first. `more` tells of older ones. */
export async function newestAndOpen<Row>(reading: InCompany, rows: List<Row>, asked: string | undefined) {
  const found = (await rows.newestAndOpen(reading, limitOf(asked, MOST_IN_WINDOW))).toReversed()
  return { rows: found, more: found.length < (await rows.count(reading)) }
}

/** The order of the chain for which the sales order stands, if it came from there. */
export async function chainOrderOf(reading: InCompany, { id, party = '' }: Pick<SalesOrder, 'id' | 'party'>) {
  return (await CHAIN_ORDERS.all(reading, { of: party })).find(({ order_no }) => order_no === id)
}

/** Any customer can be sold to, also one whose record the caller may not open. */
export async function customerOf(reading: InCompany, party: string) {
  return (await CUSTOMERS.get(reading, party)) ?? refuse('客户不存在')
}

/** The order that a shipment or an invoice cites. It has to be this customer's. */
export async function citedOrder(reading: InCompany, customer: Pick<Customer, 'id' | 'name'>, id: string) {
  if (!id) return undefined
  const order = (await ORDERS.get(reading, id)) ?? refuse('订单不存在')
  return belongsTo(customer)(order) ? order : refuse(`订单 ${id} 不是「${customer.name}」的订单`)
}

/**
 * Who hears what becomes of an order or invoice, by user id: whoever entered it. Once they have left, it is the colleague who
 * keeps the customer now.
 */
export async function whoSells(reading: InCompany, { byId = 0, party }: { byId?: number; party: string }) {
  if (await memberById(reading, byId)) return [byId]
  const keeper = (await CUSTOMERS.get(reading, party))?.ownerId
  const own = (await membersWho(reading, SELLING)).filter(({ id }) => id === keeper).map(({ id }) => id)
  return own.length ? own : whoSeesTo(reading, SELLING)
}

/** They hear this of their order, also where they have done it themselves. */
export const tellOfOrder = async (change: InCompany, order: ChainOrder, title: string, text: string) =>
  notify(change, await whoSells(change, order), title, text, '订单', order.order_no)

/** Adds to the totals on a customer's record, which every screen of credit and sales reads. */
export async function addToTotals(change: InCompany, party: string, { amt = 0, cnt = 0, back = 0, due = 0 }) {
  const customer = await CUSTOMERS.get(change, party)
  if (!customer || !(amt || cnt || back || due)) return
  await CUSTOMERS.put(change, {
    ...customer,
    amt: round(customer.amt + amt),
    cnt: customer.cnt + cnt,
    back: Math.max(0, round(customer.back + back)),
    realDue: Math.max(0, round(cusDue(customer) + due)),
  })
}
