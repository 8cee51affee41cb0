/** Carriers and shipments as this page sees them. The device keeps a copy of both, for the loading bay without a network. */
import { mirror } from '../../shell/mirrors'

export const CARRIERS = mirror('carriers', { copy: 'ly_logi_v1' })
export const LOGISTICS_ORDERS = mirror('logiOrders', { copy: 'ly_logiOrd_v1' })
