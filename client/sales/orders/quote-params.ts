import type { QuoteParams } from '../../../api/sales/orders/quote-rules'
import { apiGet, settled } from '../../shell/requests/rest'
import { companyKey, device } from '../../shell/storage/device'

const held = new Map<string, QuoteParams>()

/** The company's pricing coefficients. The device keeps a copy, so that the calculator works without a network. */
export async function quoteParams() {
  const key = companyKey('ly_qp')
  if (held.has(key)) return held.get(key)
  const { data } = await settled(apiGet('/quote/params'))
  if (data) device.write(key, data)
  const params = data ?? device.read<QuoteParams | undefined>(key, undefined)
  if (params) held.set(key, params)
  return params
}
