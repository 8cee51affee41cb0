/** What an order's goods cost in the end: their invoice may tell another price than the order, or their payment. */
import { round, sum, toCents, toYuan, yuan } from '../../../api/money'
import { BUYING } from '../../../api/purchasing/duties'
import { openReceipts, orderFigures } from '../../../api/purchasing/hub/figures'
import { ByOrderLine, type HubApi } from '../../../api/purchasing/hub/hub'
import type { Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { PurchasePrice } from '../../../api/purchasing/orders/orders'
import { Editing } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { edited } from '../../base/edits'
import { isSame } from '../../base/same-event'
import type { Posting } from '../../finance/ledger/voucher-draft'
import { correctBought, costMore } from '../../warehouse/costs/bought'
import {
  fileOf,
  INBOUND_NOTES,
  orderByNumber,
  receiptKey,
  reckonOrder,
  saveOrder,
  SUPPLIER_PAYMENTS,
} from './records'
import { followReceipts } from './waiting-payments'

export const hubPrices: Endpoints<Pick<HubApi, 'POST /pur/po/price'>> = {
  'POST /pur/po/price': {
    right: BUYING,
    body: Editing(ByOrderLine.properties, PurchasePrice),
    async run(change, body) {
      const { no, name } = body
      const { order: old, receipts, payments } = await fileOf(change, no)
      const { supId: id, sup, items, contract } = old
      const line = items.find((each) => each.name === name) ?? refuse(`${no} 没有采购这种物料`)
      const { sku, unit, qty, price: was } = line
      const { price } = edited(PurchasePrice, line, body)
      const order = {
        ...old,
        items: items.map((each) => (each === line ? { ...line, price } : each)),
        contract: { ...contract, price: round(contract.price + qty * (price - was)) },
      }
      // What was paid for a delivery stays its price, whatever the order says. Only what that differs by is another sum.
      const told = payments.filter(({ dearer }) => dearer)
      for (const { dearer = 0, ...payment } of told) {
        const lines = receipts.flatMap((each) => (payment.grns.includes(each.no) ? each.lines : []))
        const came = sum(lines, (each) => (each.name === name ? each.ok : 0))
        await SUPPLIER_PAYMENTS.put(change, { ...payment, dearer: round(dearer + came * (was - price)) })
      }
      const summary = `更正单价 ${no} ${name} ${sup}`.trim()
      const goods = { purchase: no, sku, unit, was, price, party: { id, name: sup }, summary }
      await correctBought(change, { ...goods, stay: told.flatMap(({ grns }) => grns.map(receiptKey)) })
      for (const note of await INBOUND_NOTES.all(change, { of: no })) {
        const lines = note.lines.map((each) => (each.name === name ? { ...each, price } : each))
        await INBOUND_NOTES.put(change, { ...note, lines })
      }
      await saveOrder(change, await followReceipts(change, { ...(await fileOf(change, no)), order }))
      await audit(change, '更正采购单价', `${no} ${name} ${yuan(was)} → ${yuan(price)}`)
    },
  },
}

/**
 * How much more than they were owed for was paid for these deliveries. Of what goes beyond them, only the payer knows whether it is their
 * price, or for other goods of the order.
 */
export async function toldByPayment(change: Posting, { po, no, grns, amt }: Payment, isFinal = false) {
  const file = await fileOf(change, po)
  const open = openReceipts({ ...file, payments: file.payments.filter((each) => each.no !== no) })
  const named = open.filter((each) => grns.includes(each.no))
  const own = named.length ? named : open
  const more = own.length ? round(amt - sum(own, (each) => each.amt)) : 0
  if (isFinal || more <= 0) return isFinal ? more : 0
  if (own.length === open.length && orderFigures(file).isFull) return more
  const question = `比这批到货多付 ${yuan(more)}。是先付其他到货，还是这批货涨价？`
  const asked = {
    id: `ahead ${no}`,
    question,
    same: '先付其他到货',
    other: '这批货涨价',
    again: true,
  } as const
  return (await isSame(change, asked)) ? 0 : more
}

/** By this payment, its deliveries have cost so much more. */
export async function costingMore(change: Posting, payment: Payment, dearer: number) {
  const { po, no, grns, sup, supId, paidDate: date = dayText() } = payment
  const goods = { date, summary: `货款差额 ${no} ${sup}`, party: { id: supId, name: sup }, purchase: po }
  await costMore(change, goods, toCents(dearer), grns.map(receiptKey))
  await SUPPLIER_PAYMENTS.put(change, { ...payment, dearer: round((payment.dearer ?? 0) + dearer) })
}

/** The books have lost an invoice that had told so much more, in cents, of a purchase. What was paid by it stays the price. */
export async function invoiceGone(change: Posting, purchase: string, number: string, more: number) {
  const { payments = [] } = (await orderByNumber(change, purchase)) ? await fileOf(change, purchase) : {}
  const own = payments.find(({ st, invoice }) => PAYMENT_STATES[st].paid && invoice.no === number)
  if (own && more) await costingMore(change, own, toYuan(more))
  await reckonOrder(change, purchase)
}
