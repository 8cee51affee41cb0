/** The store edition's costs and stock. */
import { joined } from '../../../api/joined'
import type { StoreApi } from '../../../api/park/store'
import type { Subsystem } from '../../base/subsystem'
import { storeCosts, storeCostTables } from './costs'
import { storeStock, storeStockTables } from './stock'

/**
 * Costs and stock are offered as one set of endpoints, while each of them keeps its tables under a
 * key of its own.
 */
export const store: Subsystem<StoreApi> = {
  endpoints: joined(storeCosts, storeStock),
  tables: { storeCosts: storeCostTables, storeStock: storeStockTables },
}
