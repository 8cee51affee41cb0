/** A form's customer, and the orders that it offers of theirs. */
import type { CustomerName, CustomerOrder } from '../../../api/sales/orders/desk'
import { field } from '../../kit/form'
import { toast } from '../../kit/page'
import { apiGet } from '../../shell/requests/rest'
import { newest } from '../../shell/routing/routing'
import { enteredIn } from '../../shell/words/hints'

/** Every customer, also those whose record the user may not open. */
export const loadCustomerNames = () => apiGet('/sales/customer-names')

/** Newest first. Without an id, those of the first customer. */
export const loadOrdersOf = (id = '') => apiGet(`/sales/customer-orders?${new URLSearchParams({ id })}`)

export function customerField(customers: readonly CustomerName[], chosen = customers[0]?.id) {
  return field.select('客户', customers, {
    value: chosen,
    required: customers.length ? true : '请先新增客户',
    note: enteredIn('客户档案', 'openCustomers', customers),
  })
}

/** A form has got another customer. It offers no orders until theirs are there, so never those of the one before. */
export async function offerOrdersOf(party: string | undefined, offer: (orders: CustomerOrder[]) => void) {
  offer([])
  const { ok, msg, data } = await newest('customer orders', loadOrdersOf(party))
  if (!ok) toast(`该客户的订单没有加载出来：${msg || '加载失败'}`, false)
  else if (party) offer(data)
}
