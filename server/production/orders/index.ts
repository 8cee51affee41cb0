import type { WorkOrdersApi } from '../../../api/production/orders'
import type { Subsystem } from '../../base/subsystem'

export const workOrders: Subsystem<WorkOrdersApi> = { endpoints: {} }
