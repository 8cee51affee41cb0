/** What an order's goods cost in the end: their invoice may tell another price than the order, or their payment. */
import { round, sum, toCents, toYuan, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { BUYING } from '../../../api/purchasing/duties'
import { openReceipts, orderFigures } from '../../../api/purchasing/hub/figures'
import { invoiceLeft } from '../../../api/purchasing/hub/checks'
import { ByOrderLine, type HubApi } from '../../../api/purchasing/hub/hub'
import type { OrderFile, Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { PurchasePrice } from '../../../api/purchasing/orders/orders'
import { Editing } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { edited } from '../../base/edits'
import { bookedInvoice } from '../../finance/ledger/invoices/uses'
import type { Posting } from '../../finance/ledger/voucher-draft'
import { correctBought, costMore } from '../../warehouse/costs/bought'
import {
  fileOf,
  INBOUND_NOTES,
  paymentOf,
  paymentsTo,
  receiptKey,
  saveOrder,
  SUPPLIER_PAYMENTS,
} from './records'
import { followReceipts } from './waiting-payments'

export const hubPrices: Endpoints<Pick<HubApi, 'POST /pur/po/price'>> = {
  'POST /pur/po/price': {
    right: BUYING,
    body: Editing(ByOrderLine.properties, PurchasePrice),
    async run(change) {
      const { no, name } = change.body
      const file = await fileOf(change, no)
      const { supId: id, sup, items, contract, dearer = 0 } = file.order
      const line = items.find((each) => each.name === name) ?? refuse(`${no} 没有采购这种物料`)
      const { sku, unit, qty, price: was } = line
      const { price } = edited(PurchasePrice, line, change.body)
      const order = {
        ...file.order,
        items: items.map((each) => (each === line ? { ...line, price } : each)),
        contract: { ...contract, price: round(contract.price + qty * (price - was)) },
      }
      // What went back has lowered the debt by the price that was wrong, too. Anything else is what its invoice has told: that stays.
      const sentBack = (lines: typeof items) => sum(lines, (each) => round((each.back ?? 0) * each.price))
      const isInvoiced = exceeds(Math.abs(dearer + sentBack(items)), 0)
      const priced = { ...file, order }
      order.dearer = isInvoiced
        ? round(dearer + orderFigures(file).payable - orderFigures(priced).payable)
        : round(dearer + sentBack(items) - sentBack(order.items))
      const summary = `更正单价 ${no} ${name} ${sup}`.trim()
      const party = { id, name: sup }
      const goods = { purchase: no, sku, unit, was, price, party }
      await correctBought(change, { ...goods, summary, isTold: isInvoiced })
      for (const note of await INBOUND_NOTES.all(change, { of: no })) {
        const lines = note.lines.map((each) => (each.name === name ? { ...each, price } : each))
        await INBOUND_NOTES.put(change, { ...note, lines })
      }
      await saveOrder(change, await followReceipts(change, priced))
      await audit(change, '更正采购单价', `${no} ${name} ${yuan(was)} → ${yuan(price)}`)
    },
  },
}

/**
 * What was paid by an invoice beyond the price of its deliveries is added to their cost, and what nobody will pay any more is taken off it.
 * While goods are still to come, more may also be paid for those: then the invoice is higher by far, or was paid only in part.
 */
export async function atInvoicedPrice(change: Posting, { no }: Payment) {
  const payment = await paymentOf(change, no)
  const { po, grns, invoice, amt, isFinal } = payment
  const file = await fileOf(change, po)
  const open = openReceipts({ ...file, payments: file.payments.filter((each) => each.no !== no) })
  const own = open.filter((each) => grns.includes(each.no))
  const worth = sum(own.length ? own : open, (each) => each.amt)
  const more = round(amt - worth)
  const [, left] = invoiceLeft(await paymentsTo(change, payment.supId), invoice.no)
  const isWhole = !exceeds(Math.abs(left), 0) && !(await bookedInvoice(change, invoice))
  const tells = isFinal || (isWhole && more > 0 && more <= worth * MUCH)
  const beyond = orderFigures(file).isFull ? round(amt - sum(open, (each) => each.amt)) : 0
  const dearer = tells ? more : Math.max(0, beyond)
  return dearer && worth ? costingMore(change, file, payment, dearer) : file
}

/** By which share a price may rise. */
const MUCH = 0.2

/** By this payment, its deliveries have cost so much more. */
export async function costingMore(change: Posting, file: OrderFile, payment: Payment, dearer: number) {
  const { po, no, grns, sup, supId, paidDate: date = dayText() } = payment
  const summary = `货款差额 ${no} ${sup}`
  const goods = { date, summary, party: { id: supId, name: sup }, purchase: po }
  await costMore(change, goods, toCents(dearer), grns.map(receiptKey))
  await SUPPLIER_PAYMENTS.put(change, { ...payment, dearer: round((payment.dearer ?? 0) + dearer) })
  return withDearer(file, dearer)
}

const withDearer = (file: OrderFile, more: number): OrderFile => ({
  ...file,
  order: { ...file.order, dearer: round((file.order.dearer ?? 0) + more) },
})

/**
 * An invoice in the books tells that so much more, in cents, is owed for an order's goods, or doesn't any more. What was paid by it
 * stays their price.
 */
export async function owedByInvoice(
  change: Posting,
  { hub, record, more }: { hub: string; record: number; more: number },
  number: string,
) {
  const { sql, session } = change
  const file = withDearer(await fileOf(change, hub), toYuan(more))
  const [paper] = await sql<{ undo: string }>`select undo from stock_docs
    where company = ${session.company} and id = ${record}`
  const [, grn = ''] = paper!.undo.split(' ')
  const { told = {} } = file.order
  file.order.told = { ...told, [grn]: round((told[grn] ?? 0) + toYuan(more)) }
  await saveOrder(change, file)
  const own = file.payments.find(({ st, invoice }) => PAYMENT_STATES[st].paid && invoice.no === number)
  if (own) await saveOrder(change, await atInvoicedPrice(change, own))
}
