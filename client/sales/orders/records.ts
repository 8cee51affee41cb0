/** The lists of the sales desk. */
import { inWords, mirror } from '../../shell/mirrors'
import { apiGet } from '../../shell/rest'

export const SHIPMENTS = mirror('shipments')
export const PAYMENTS = mirror('payments')

/** Every customer, also those whose record the user may not open. */
export const loadCustomerNames = () => inWords(apiGet('/sales/customer-names'))

/** Newest first. Without an id, those of the first customer. */
export const loadOrdersOf = (id = '') =>
  inWords(apiGet(`/sales/customer-orders?${new URLSearchParams({ id })}`))
