import type { SalesOrdersApi } from '../../../api/sales/orders'
import type { Subsystem } from '../../base/subsystem'
import './orders'
import './quotes'

export const salesOrders: Subsystem<SalesOrdersApi> = { endpoints: {} }
