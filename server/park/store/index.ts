/** The store edition's costs and stock. */
import { joined } from '../../../api/joined'
import { storeCosts, storeCostTables } from './costs'
import { storeStock, storeStockTables } from './stock'

export const store = joined(storeCosts, storeStock)
export const storeTables = { storeCosts: storeCostTables, storeStock: storeStockTables }
