/** The sales orders that the device holds. */
import { mirror } from '../../shell/requests/mirrors'

export const ORDERS = mirror('orders')
