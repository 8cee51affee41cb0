/** Payment orders that wait for their money. They follow the receipts for which they were requested, and can be withdrawn. */
import { round, yuan } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { BILLED, PAYING, REQUESTING } from '../../../api/purchasing/duties'
import { cashOf, invoiceLeft } from '../../../api/purchasing/hub/faults'
import { orderFigures } from '../../../api/purchasing/hub/figures'
import { ByPayment, type HubApi } from '../../../api/purchasing/hub/hub'
import type { Payment, OrderFile } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { freeInvoice } from '../../approval/documents/invoices'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { firstOf, type Waiting } from '../../base/subsystem'
import { tellBuyersAndPayers } from './notices'
import { offsetOwn, giveBackOffset } from './prepayments'
import { fileOf, saveOrder, SUPPLIER_PAYMENTS, paymentOf, paymentsTo, withCost } from './records'

export const withdrawal: Endpoints<Pick<HubApi, 'POST /pur/pay/withdraw'>> = {
  'POST /pur/pay/withdraw': {
    right: REQUESTING,
    body: ByPayment,
    async run(change, body) {
      const payment = await unpaid(change, body)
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
export async function followReceipts(change: Acting, old: OrderFile): Promise<OrderFile> {
  const file = await withCost(change, old)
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
    const now = { ...kept, amt, asked: amt === asked ? undefined : asked }
    payments.unshift(await offsetOwn(change, await SUPPLIER_PAYMENTS.put(change, now)))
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

export async function unpaid(reading: InCompany, { no }: { no: string }) {
  const payment = await paymentOf(reading, no)
  if (PAYMENT_STATES[payment.st].paid)
    refuse(`该付款单已于 ${payment.paidDate} 完成付款 ${yuan(payment.amt)}。`)
  return payment
}

export const waitingPayments: Waiting<'payment'> = {
  type: 'payment',
  icon: '💳',
  name: '采购付款',
  title: '货已验收、发票已到，等待付款',
  sub: '有付款单待付款',
  right: PAYING,
  async find(reading, most) {
    const waiting = await SUPPLIER_PAYMENTS.open(reading)
    return firstOf(waiting, most, (payment) => {
      const { no, sup, planDate: due } = payment
      return { no, sup, amt: cashOf(payment), due }
    })
  },
}

export const unaskedPayments: Waiting<'payable'> = {
  type: 'payable',
  icon: '🧾',
  name: '待申请付款',
  title: '货已验收，收到供应商发票后申请付款',
  sub: '有已验收的采购单还没有申请付款',
  right: BILLED,
  async find({ sql, session: { company } }, most) {
    const orders = await sql<{ no: string; sup: string; payable: number; paid: number }>`
      select no, sup, payable, paid from hub_orders
      where company = ${company} and payable > paid and notes > 0 order by place`
    const unasked = orders.filter(({ payable, paid }) => exceeds(payable, paid))
    return firstOf(unasked, most, ({ no, sup, payable, paid }) => ({ no, sup, amt: rest(payable, paid) }))
  },
}
