/**
 * Payment orders that wait for their money. They follow the receipts for which they were requested, take what was prepaid
 * for their order, and can be withdrawn.
 */
import { round, sum, yuan } from '../../../api/money'
import { REQUESTING } from '../../../api/purchasing/duties'
import { cashOf, invoiceLeft } from '../../../api/purchasing/hub/checks'
import { drawOn, orderFigures, prepaidBalance } from '../../../api/purchasing/hub/figures'
import { ByPayment, type HubApi, type Overpaid } from '../../../api/purchasing/hub/hub'
import type { Order, OrderFile, Payment, Prepayment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { dayText } from '../../../api/times'
import { freeInvoice } from '../../approval/documents/invoices'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { postOffset } from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { fileOf, PREPAYMENTS, saveOrder, SUPPLIER_PAYMENTS } from './records'
import { tellBuyersAndPayers } from './notices'

export const requests: Endpoints<Pick<HubApi, 'POST /pur/pay/withdraw'>> = {
  'POST /pur/pay/withdraw': {
    right: REQUESTING,
    body: ByPayment,
    async run(change) {
      const payment = await unpaid(change, change.body)
      const { no, po, sup, amt, invoice } = payment
      const file = await fileOf(change, po)
      await giveBackOffset(change, payment, payment.offset)
      const payments = file.payments.filter((each) => each.no !== no)
      await SUPPLIER_PAYMENTS.remove(change, no)
      const [sharing] = invoiceLeft(await paymentsTo(change, file.order.supId), invoice.no)
      await freeInvoice(change, invoice.no, no, sharing?.no)
      const order = { ...file.order, pays: payments.map((each) => each.no) }
      // Another one that waits may ask for all that was requested again.
      await saveOrder(change, await followReceipts(change, { ...file, order, payments }))
      await audit(change, '撤回付款单', `${no} ${sup} ${yuan(amt)}`)
      await tellBuyersAndPayers(change, '↩ 付款单已撤回，不用付款', `${po} ${sup} · ${no} ${yuan(amt)}`, po)
    },
  },
}

/**
 * Receipts have come, or were taken back. Payment orders that wait ask for what was requested, as far as the accepted goods
 * are worth that much; the oldest comes first. Answers the order's file with them.
 */
export async function followReceipts(change: Acting, file: OrderFile): Promise<OrderFile> {
  const isPaid = ({ st }: Payment) => PAYMENT_STATES[st].paid
  const { payable, paid } = orderFigures({ ...file, payments: file.payments.filter(isPaid) })
  let left = round(payable - paid)
  const payments: Payment[] = []
  const news = []
  for (const payment of file.payments.toReversed()) {
    const { no, asked = payment.amt } = payment
    const amt = isPaid(payment)
      ? payment.amt
      : Math.max(0, Math.min(asked, left, await invoicedFor(change, payment)))
    if (!isPaid(payment)) left = round(left - amt)
    if (amt === payment.amt) {
      payments.unshift(payment)
      continue
    }
    news.push(`${no} 由 ${yuan(payment.amt)} 改为 ${yuan(amt)}`)
    const kept = await giveBackOffset(change, payment, round(payment.offset - amt))
    const after = await SUPPLIER_PAYMENTS.put(change, {
      ...kept,
      amt,
      asked: amt === asked ? undefined : asked,
    })
    payments.unshift(await offsetOwn(change, after))
  }
  const { no: po, sup } = file.order
  if (news.length)
    await tellBuyersAndPayers(change, '💳 付款单已按验收更正', `${po} ${sup} · ${news.join('；')}`, po)
  return { ...file, payments }
}

/** Its invoice may pay for another order's goods by now. */
async function invoicedFor(reading: InCompany, payment: Payment) {
  const all = await paymentsTo(reading, payment.supId)
  const without = all.map((each) => (each.no === payment.no ? { ...each, amt: 0 } : each))
  return invoiceLeft(without, payment.invoice.no)[1]
}

/** It was paid ahead for the same order, or by the same invoice for goods that never came. */
const isFor = (payment: Payment) => (prepaid: Prepayment) =>
  prepaid.po === payment.po || prepaid.invoice === payment.invoice.no

/** Nobody pays again what was paid ahead. */
export async function offsetOwn(change: InCompany, payment: Payment) {
  const prepaid = (await PREPAYMENTS.all(change, { of: payment.supId })).filter(isFor(payment))
  const amt = Math.min(cashOf(payment), prepaidBalance(prepaid))
  return amt > 0 ? offsetBy(change, payment, prepaid.toReversed(), amt) : payment
}

/** What another order has overpaid by the same invoice is a prepayment for this one. */
export async function takeOverpaid(change: Acting, payment: Payment, overpaid: readonly Overpaid[]) {
  let left = cashOf(payment)
  for (const each of overpaid.filter(({ invoice }) => invoice === payment.invoice.no)) {
    const amt = Math.min(left, each.amt)
    if (amt <= 0) break
    left = round(left - amt)
    await freeOverpaid(change, { ...each, amt }, payment.po)
  }
  return offsetOwn(change, payment)
}

/** What an order has overpaid is there for the supplier's next bill, or for that of the order `to`. */
export async function freeOverpaid(change: Acting, { payment, po, invoice, amt }: Overpaid, to = po) {
  const earlier = await paymentOf(change, payment)
  await SUPPLIER_PAYMENTS.put(change, { ...earlier, moved: round((earlier.moved ?? 0) + amt) })
  const file = await fileOf(change, po)
  const { order } = file
  const memo = `${po} 多付的货款`
  const why = { way: '多付货款', serial: '', memo, invoice, summary: `${memo} ${order.sup}` }
  await keepCredit(change, { ...order, no: to }, amt, why)
  order.credited = round((order.credited ?? 0) + amt)
  await saveOrder(change, file)
}

export async function offsetBy(
  change: InCompany,
  payment: Payment,
  prepayments: readonly Prepayment[],
  amt: number,
) {
  for (const drawn of drawOn(prepayments, amt)) await PREPAYMENTS.put(change, drawn)
  await postOffset(change, { amount: amt, summary: offsetText(payment), party: payee(payment) })
  return SUPPLIER_PAYMENTS.put(change, {
    ...payment,
    offset: round(payment.offset + amt),
    offsetAt: dayText(),
  })
}

/** So much of what prepayments had covered is theirs again, first of those for the same order. */
async function giveBackOffset(change: InCompany, payment: Payment, amt: number): Promise<Payment> {
  if (amt <= 0) return payment
  const all = await PREPAYMENTS.all(change, { of: payment.supId })
  const isOwn = isFor(payment)
  // A refund is one below 0, and the prepayment that it pays back counts it among what was used.
  const drawnFrom = ({ no, used, refunds }: Prepayment) =>
    refunds ? 0 : round(used + sum(all, (each) => (each.refunds === no ? each.amt : 0)))
  let left = amt
  for (const each of [...all.filter(isOwn), ...all.filter((other) => !isOwn(other))]) {
    const back = Math.min(drawnFrom(each), left)
    if (back > 0) await PREPAYMENTS.put(change, { ...each, used: round(each.used - back) })
    left = round(left - back)
  }
  await postOffset(change, {
    amount: -amt,
    date: await dayInBooks(change, payment.offsetAt ?? dayText()),
    summary: `撤回${offsetText(payment)}`,
    party: payee(payment),
  })
  return { ...payment, offset: round(payment.offset - amt) }
}

/** What was paid for goods that the company doesn't keep is there for the supplier's next bill. */
export async function keepCredit(
  change: Acting,
  { no: po, supId, sup }: Order,
  amt: number,
  { summary, ...why }: Pick<Prepayment, 'way' | 'serial' | 'memo' | 'invoice'> & { summary: string },
) {
  const no = await PREPAYMENTS.newKey(change, monthly('PRE'))
  const by = change.session.name
  await PREPAYMENTS.put(change, { no, supId, sup, po, date: dayText(), amt, used: 0, by, ...why, proof: [] })
  await postOffset(change, { amount: -amt, summary, party: payee({ supId, sup }) })
}

const offsetText = ({ no, sup }: Pick<Payment, 'no' | 'sup'>) => `预付款冲抵 ${no} ${sup}`

export const payee = ({ supId: id, sup: name }: Pick<Payment, 'supId' | 'sup'>) => ({ id, name })

export async function paymentOf(reading: InCompany, no: string) {
  return (await SUPPLIER_PAYMENTS.get(reading, no)) ?? refuse('付款单不存在')
}

/** Newest first. A month's invoice may be for several orders. */
export const paymentsTo = async (reading: InCompany, supId: string) =>
  (await SUPPLIER_PAYMENTS.all(reading, { of: supId })).toReversed()

export async function unpaid(reading: InCompany, { no }: { no: string }) {
  const payment = await paymentOf(reading, no)
  if (PAYMENT_STATES[payment.st].paid)
    refuse(`该付款单已于 ${payment.paidDate} 完成付款 ${yuan(payment.amt)}。`)
  return payment
}
