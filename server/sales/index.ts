/** Customers with their contracts, and their orders from the quote to the receipt. */
import type { SalesApi } from '../../api/sales'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { customers } from './customers'
import { salesOrders } from './orders'

export const sales: Subsystem<SalesApi> = joinedTopics(customers, salesOrders)
