/** A customer's payment. It settles the bills of the orders that its note names, or else what was due first. */
import { round, roundedYuan, toYuan, yuan } from '../../../../api/money'
import { exceeds } from '../../../../api/purchasing/amounts'
import { cusDue } from '../../../../api/sales/customers/party-rules'
import { ByPayment, type DeskApi, NewPayment, Refund, WrongPayment } from '../../../../api/sales/orders/desk'
import { RECEIVING } from '../../../../api/sales/orders/duties'
import { dayText } from '../../../../api/times'
import { chosenDay } from '../../../base/days'
import { audit, type Endpoints, refuse } from '../../../base/endpoints'
import { dayOf } from '../../../base/same-event'
import { settleNoticesOf } from '../../../messaging/notices'
import { CUSTOMERS } from '../../customers/parties'
import { receivablesOf } from './bill-rows'
import { bookPayment, payBack, paymentOf, takeBackPayment } from './receipts'
import { payBills } from './settling'
import { customerOf, PAYMENTS } from '../records'

/**
 * Takes the four requests about customer payments: entering one, taking it back, and keeping or
 * refunding what was paid too much. The checks, questions and replies are made here, while the
 * functions of `receipts` move the payment, its bills, the customer's totals and the vouchers. An
 * advance that is marked to go back ends in one of two ways: `keep` lifts the mark and lets open
 * bills use the money, `refund` books a payment out of it.
 */
export const payments: Endpoints<
  Pick<DeskApi, `POST /sales/payment/${'save' | 'undo' | 'keep' | 'refund'}`>
> = {
  'POST /sales/payment/save': {
    right: RECEIVING,
    body: NewPayment,
    async stands(change, { party }) {
      const customer = await CUSTOMERS.get(change, party)
      return customer && { back: customer.back }
    },
    async run(change, body) {
      const { party, way, note, confirmed } = body
      // `||` takes 0 for missing, so an amount that rounds to 0 is refused as well.
      const amount = round(body.amount) || refuse('请输入有效回款金额')
      const at = chosenDay(change, body.at, '日期')
      if (at > dayText()) refuse('日期不能晚于今天')
      const customer = await customerOf(change, party)
      const due = cusDue(customer)
      // Asks before anything is written. With 400 due, 1000 needs `confirmed`; a customer who owes
      // nothing pays ahead without a question.
      if (due > 0 && amount > due && !confirmed)
        return {
          question: `回款金额 ${roundedYuan(amount)} 大于应收 ${roundedYuan(due)}\n是否继续登记？（将记为预收款）`,
        }
      const payment = { party, cus: customer.name, amount, at, way, note: note.trim() || '—' }
      const { no, advance, settled = {} } = await bookPayment(change, payment)
      const paid = (await receivablesOf(change, party)).flatMap(({ id, order_no, bill_date }) => {
        // `settled` holds cents by the id of the bill. Bills that this payment didn't touch have
        // no entry and drop out.
        const cents = settled[id]
        return cents ? { order_no, bill_date, amount: toYuan(cents) } : []
      })
      // The customer is read again, as `customer` still holds the totals from before the payment.
      return { no, cus: customer.name, due: cusDue(await customerOf(change, party)), paid, advance }
    },
  },

  'POST /sales/payment/undo': {
    right: RECEIVING,
    body: WrongPayment,
    // `paidBack` fits a refund only: the wrong one is replaced by one of that amount on the same
    // day.
    run: (change) => takeBackPayment(change, change.body.no, { paidBack: change.body.paidBack }),
  },

  'POST /sales/payment/keep': {
    right: RECEIVING,
    body: ByPayment,
    async run(change, { no }) {
      // Without `goesBack` the advance no longer waits for a refund. It is stored before
      // `payBills` runs, so that the bills meet the payment without its mark.
      const { goesBack: _, ...payment } = await paymentOf(change, no)
      await PAYMENTS.put(change, payment)
      await settleNoticesOf(change, '应收', payment.no)
      await payBills(change, payment, dayText())
      // `advance` was read before the bills used it, so the log tells how much was kept, not what
      // is left now.
      await audit(change, '预收款留用', `${payment.no} ${payment.cus} ${yuan(payment.advance)}`)
    },
  },

  'POST /sales/payment/refund': {
    right: RECEIVING,
    body: Refund,
    async stands(change, { no }) {
      const { advance } = await paymentOf(change, no)
      return { advance, why: `这笔回款多收的金额已变为 ${yuan(advance)}` }
    },
    async run(change, { no, amount, way }) {
      const payment = await paymentOf(change, no)
      const { advance } = payment
      if (!advance) refuse('这笔回款没有多出的款项可退。退货的，请先在「应收账款」里调低应收金额')
      // The whole advance may go back: of 600, a refund of 600 passes and 601 is refused.
      if (exceeds(amount, advance)) refuse(`这笔回款只多收了 ${yuan(advance)}，退款不能更多`)
      await settleNoticesOf(change, '应收', no)
      await payBack(change, payment, { amount, way, at: dayOf(change) })
      await audit(change, '退款', `${no} ${payment.cus} ${roundedYuan(amount)}`)
    },
  },
}
