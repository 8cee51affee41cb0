/** Registering what a customer has paid. */
import { may } from '../../../shell/session/user'
import { roundedYuan } from '../../../../api/money'
import { PAY_WAYS } from '../../../../api/sales/orders/rules'
import { ymd } from '../../../kit/dates'
import { seenOf } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { panel } from '../../../kit/page'
import { ready, savedAfterAsking } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { customerField, toCustomers } from '../pieces'
import { loadCustomerNames } from '../records'

const NO_AMOUNT = '请输入有效回款金额'

export async function vPayNew(party?: string) {
  const [customers] = await ready([], loadCustomerNames())
  const entry = form({
    party: customerField(customers, party),
    amount: field.amount('回款金额（元）', {
      hint: '请输入金额',
      required: NO_AMOUNT,
      check: (amount) => amount <= 0 && NO_AMOUNT,
    }),
    way: field.select('回款方式', PAY_WAYS, { value: '银行转账', required: true }),
    at: field.date('日期', { value: ymd(), required: true }),
    note: field.text('说明', { hint: '如 订单 A2026112401 首款 30%', max: 200 }),
  })
  const view = entry.view('确认登记', (payment) => {
    const customer = customers.find(({ id }) => id === payment.party)!
    const send = (confirmed: boolean) =>
      apiPost('/sales/payment/save', { ...payment, confirmed, seen: seenOf(customer, 'back') })
    return savedAfterAsking(send, {
      alert: true,
      done: ({ cus, due }) =>
        `已登记回款 ${roundedYuan(payment.amount)}\n${cus}\n当前应收 ${roundedYuan(due)}`,
      next: () => show(may('erp.view') ? 'vSales' : 'vAR'),
    })
  })
  // The finance office comes from the receivables.
  const back = may('erp.view') ? toCustomers('返回') : backTo('返回应收', 'vAR')
  drawPage({ back, title: '💵 回款登记', sub: '登记到账并更新客户应收' }, panel(view))
}
