import { mirror } from '../../shell/mirrors'

export const ORDERS = mirror('orders')
