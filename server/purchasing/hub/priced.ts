/** What an order's goods cost in the end: their invoice may tell another price than the order, or their payment. */
import { round, toYuan } from '../../../api/money'
import { orderFigures } from '../../../api/purchasing/hub/figures'
import type { OrderFile, Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { dayText } from '../../../api/times'
import { correctCosts } from '../../finance/ledger/later-costs'
import type { Posting } from '../../finance/ledger/vouchers'
import { repriceBought } from '../../warehouse/invoiced'
import { fileOf, saveOrder, SUPPLIER_PAYMENTS } from './records'

/**
 * Once an order has come in full, its goods cost what is paid for them. What was paid beyond the price that the books know is
 * added to their cost, and what nobody will pay any more is taken off it.
 */
export async function atInvoicedPrice(change: Posting, payment: Payment, isFinal = false) {
  const file = await fileOf(change, payment.po)
  const { payable, paid, isFull } = orderFigures(file)
  const dearer = isFull && payable ? round(paid - payable) : 0
  return !dearer || (dearer < 0 && !isFinal) ? file : costingMore(change, file, payment, dearer)
}

/** By this payment, the goods of its order have cost so much more. */
export async function costingMore(change: Posting, file: OrderFile, payment: Payment, dearer: number) {
  const { po, no, sup, supId, paidDate: date = dayText() } = payment
  const { payable } = orderFigures(file)
  const summary = `货款差额 ${no} ${sup}`
  const head = { date, summary, party: { id: supId, name: sup } }
  for (const { sku } of file.order.items) {
    const more = await repriceBought(change, { sku, purchase: po }, 1 + dearer / payable)
    if (more.size) await correctCosts(change, { ...head, sku, more })
  }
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
export async function owedByInvoice(change: Posting, po: string, cents: number) {
  await saveOrder(change, withDearer(await fileOf(change, po), toYuan(cents)))
  const { payments } = await fileOf(change, po)
  const last = payments.find(({ st }) => PAYMENT_STATES[st].paid)
  if (last) await saveOrder(change, await atInvoicedPrice(change, last))
}
