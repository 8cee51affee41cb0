/** What an order's goods cost in the end: their invoice may tell another price than the order, or their payment. */
import { round, sum, toCents, toYuan, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { BUYING } from '../../../api/purchasing/duties'
import { openReceipts, orderFigures } from '../../../api/purchasing/hub/figures'
import { invoiceLeft } from '../../../api/purchasing/hub/checks'
import { ByOrderLine, type HubApi } from '../../../api/purchasing/hub/hub'
import type { OrderFile, OrderLine, Payment } from '../../../api/purchasing/hub/records'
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
      const summary = `更正单价 ${no} ${name} ${sup}`.trim()
      const goods = { purchase: no, sku, unit, was, price, party: { id, name: sup } }
      const stay = file.payments.flatMap((each) => (each.dearer ? each.grns.map(receiptKey) : []))
      const anew = toYuan(await correctBought(change, { ...goods, summary, stay }))
      const kept = await keepTold(change, file, { ...line, now: price })
      // What went back has lowered the debt by the price that was wrong, too.
      const sentBack = backAt(line, was) - backAt(line, price)
      order.dearer = round(dearer + anew + kept + sentBack)
      for (const note of await INBOUND_NOTES.all(change, { of: no })) {
        const lines = note.lines.map((each) => (each.name === name ? { ...each, price } : each))
        await INBOUND_NOTES.put(change, { ...note, lines })
      }
      await saveOrder(change, await followReceipts(change, { ...(await fileOf(change, no)), order }))
      await audit(change, '更正采购单价', `${no} ${name} ${yuan(was)} → ${yuan(price)}`)
    },
  },
}

const backAt = ({ back = 0 }: OrderLine, price: number) => round(back * price)

/**
 * What invoices and payments have told of deliveries, and of what went back, stays. From the price that their order has `now`, it differs by
 * something else. Answers by how much.
 */
async function keepTold(
  change: Posting,
  { order: { no, told = {} }, receipts, payments }: OrderFile,
  line: OrderLine & { now: number },
) {
  const { sku, name, price, now } = line
  const gaps = new Map([[no, backAt(line, now) - backAt(line, price)]])
  for (const receipt of receipts) {
    const ok = sum(receipt.lines, (each) => (each.name === name ? each.ok : 0))
    gaps.set(receipt.no, round(ok * price) - round(ok * now))
  }
  let all = 0
  const take = (key: string) => {
    const gap = gaps.get(key) ?? 0
    gaps.delete(key)
    all += gap
    return gap
  }
  const { company } = change.session
  for (const key of Object.keys(told)) {
    const gap = take(key)
    told[key] = round(told[key]! + gap)
    await change.sql`update fin_invoiced set more = more + ${toCents(gap)}
      where company = ${company} and hub = ${no} and more <> 0 and record in (select id from stock_docs
        where company = ${company} and record = ${no} and sku = ${sku} and undo = ${receiptKey(key)})`
  }
  for (const { dearer, ...each } of payments)
    if (dearer) await SUPPLIER_PAYMENTS.put(change, { ...each, dearer: round(dearer + sum(each.grns, take)) })
  return all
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
