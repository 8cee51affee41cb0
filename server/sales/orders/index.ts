import type { SalesOrdersApi } from '../../../api/sales/orders'
import type { Subsystem } from '../../base/subsystem'

export const salesOrders: Subsystem<SalesOrdersApi> = { endpoints: {} }
