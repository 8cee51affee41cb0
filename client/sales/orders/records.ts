/** What the screens of sales ask for. */
import { inWords } from '../../shell/mirrors'
import { apiGet } from '../../shell/rest'

/** Every customer, also those whose record the user may not open. */
export const loadCustomerNames = () => inWords(apiGet('/sales/customer-names'))

/** Newest first. Without an id, those of the first customer. */
export const loadOrdersOf = (id = '') =>
  inWords(apiGet(`/sales/customer-orders?${new URLSearchParams({ id })}`))
