/** What the screens of sales ask for. */
import { mirror } from '../../shell/requests/mirrors'
import { apiGet } from '../../shell/requests/rest'

export const ORDERS = mirror('orders')

/** Every customer, also those whose record the user may not open. */
export const loadCustomerNames = () => apiGet('/sales/customer-names')

/** Newest first. Without an id, those of the first customer. */
export const loadOrdersOf = (id = '') => apiGet(`/sales/customer-orders?${new URLSearchParams({ id })}`)
