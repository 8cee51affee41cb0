/** What an order's goods cost in the end: their invoice may tell another price than the order, or their payment. */
import { round, sum, toYuan, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { BUYING } from '../../../api/purchasing/duties'
import { orderFigures } from '../../../api/purchasing/hub/figures'
import { ByOrderLine, type HubApi } from '../../../api/purchasing/hub/hub'
import type { OrderFile, Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { PurchasePrice } from '../../../api/purchasing/orders/orders'
import { Editing } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { edited } from '../../base/edits'
import type { Posting } from '../../finance/ledger/voucher-draft'
import { correctBought, repriceBought } from '../../warehouse/costs/bought'
import { fileOf, INBOUND_NOTES, saveOrder, SUPPLIER_PAYMENTS } from './records'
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
  for (const { sku } of file.order.items)
    await repriceBought(change, { ...head, sku, purchase: po }, 1 + dearer / payable)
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
