/*
 * Creates the mirror of `orders` once, for its importers to share.
 */
import { mirror } from '../../shell/requests/mirrors'

export const ORDERS = mirror('orders')
