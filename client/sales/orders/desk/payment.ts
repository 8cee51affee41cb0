/** Registering what a customer has paid. */
import { may } from '../../../shell/session/user'
import { roundedYuan, yuan } from '../../../../api/money'
import type { CustomerOrder } from '../../../../api/sales/orders/desk'
import { PAY_WAYS } from '../../../../api/sales/orders/rules'
import { ORDER_STATES } from '../../../../api/sales/orders/states'
import { shortDay } from '../../../../api/times'
import { ymd } from '../../../kit/dates'
import { seenOf } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { panel } from '../../../kit/page'
import { ready, savedAfterAsking } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { money } from '../tables'
import { loadCustomerNames, customerField, offerOrdersOf } from '../customer-choice'

/** A monthly payment may settle dozens of bills. */
const MOST_NAMED = 8
/**
 * Shared by the check for a missing amount and the one for zero or less, so both mistakes read
 * alike.
 */
const NO_AMOUNT = '请输入有效回款金额'

export async function vPayNew(party?: string) {
  const [customers] = await ready([], loadCustomerNames())
  let orders: CustomerOrder[] = []
  let offered: string | undefined
  const entry = form(
    {
      party: customerField(customers, party),
      amount: field.amount('回款金额（元）', {
        hint: '请输入金额',
        required: NO_AMOUNT,
        // Yields false for a valid amount, which stands for no complaint.
        check: (amount) => amount <= 0 && NO_AMOUNT,
      }),
      way: field.select('回款方式', PAY_WAYS, { value: '银行转账', required: true }),
      at: field.date('日期', { value: ymd(), required: true }),
      note: field.text('说明', {
        hint: '如 订单 A2026112401 首款 30%',
        max: 200,
        // A function, because `orders` is replaced whenever a customer's orders arrive; a list
        // built here would stay empty.
        suggest: () =>
          orders.map(({ id, prod, amount }) => [`订单 ${id}`, `${prod} ${money(amount)}`] as const),
      }),
    },
    (draft) => offerOrders(draft.party),
  )
  /** What the note names is paid first, and nobody has to type a number. */
  function offerOrders(customer?: string) {
    // The form calls this on changes to its draft, so without the comparison typing an amount or a
    // note would request the orders again.
    if (customer === offered) return
    // Remembered before the answer arrives, so further edits in the meantime don't repeat the
    // request.
    offered = customer
    void offerOrdersOf(customer, (own) => (orders = own.filter(({ st }) => ORDER_STATES[st].open)))
  }
  const view = entry.view('确认登记', (payment) => {
    // The customer is looked up among the loaded names, and the payment must belong to one of
    // them. Its `back` from that time is sent along as what the user had seen.
    const customer = customers.find(({ id }) => id === payment.party)!
    const send = (confirmed: boolean) =>
      apiPost('/sales/payment/save', { ...payment, confirmed, seen: seenOf(customer, 'back') })
    return savedAfterAsking(send, {
      alert: true,
      // With 10 bills settled, the first 8 are named and a line with the total of 10 follows; with
      // 8 or fewer that line is missing. The filter drops parts that are false, zero or blank,
      // such as an advance of 0.
      done: ({ cus, due, paid, advance }) =>
        [
          `已登记回款 ${roundedYuan(payment.amount)}`,
          cus,
          `当前应收 ${roundedYuan(due)}`,
          ...paid.slice(0, MOST_NAMED).map(({ order_no, bill_date, amount }) => {
            // A bill is named by its order, failing that by its day, and failing both just as a
            // receivable.
            return `抵 ${order_no || (bill_date ? `${shortDay(bill_date)} 的应收` : '应收')} ${yuan(amount)}`
          }),
          paid.length > MOST_NAMED && `等 ${paid.length} 笔应收`,
          advance && `预收款 ${yuan(advance)}`,
        ]
          .filter(Boolean)
          .join('\n'),
      // Those who may not see the sales pages return to the receivables, in step with the back
      // link below.
      next: () => show(may('erp.view') ? 'vSales' : 'vAR'),
    })
  })
  // The finance office comes from the receivables.
  const back = may('erp.view') ? backTo('返回', 'openCustomers') : backTo('返回应收', 'vAR')
  drawPage({ back, title: '💵 回款登记', sub: '登记到账并更新客户应收' }, panel(view))
  // The callback reacts to edits, so the first customer's orders have to be requested here. The
  // draft is asked instead of the parameter, since it holds what the form really shows.
  offerOrders(entry.draft.party)
}
