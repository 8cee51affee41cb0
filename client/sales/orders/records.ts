/** The lists of the sales desk. */
import { inIndustryWords, mirror } from '../../shell/mirrors'
import { apiGet, settled } from '../../shell/rest'

export const SHIPMENTS = mirror('shipments')
export const PAYMENTS = mirror('payments')
export const INVX = mirror('salesInvoices')

/** Every customer's figures, also of those whose record the user may not open. */
export async function loadAccounts() {
  const reply = await settled(apiGet('/sales/accounts'))
  reply.data?.forEach(inIndustryWords)
  return reply
}
