import type { CustomersApi } from '../../../api/sales/customers'
import type { Subsystem } from '../../base/subsystem'
import './parties'

export const customers: Subsystem<CustomersApi> = { endpoints: {} }
