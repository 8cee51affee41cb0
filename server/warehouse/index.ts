import type { WarehouseApi } from '../../api/warehouse'
import type { Subsystem } from '../base/subsystem'

export const warehouse: Subsystem<WarehouseApi> = { endpoints: {} }
