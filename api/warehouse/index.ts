/*
 * Joins the endpoint tables of the warehouse's topics into one type, keyed by method and path.
 * TypeScript rejects two tables that give one key different types, so clashing endpoints surface
 * here.
 */
import type { BatchesApi } from './batches'
import type { CountsApi } from './counts'
import type { LedgerApi } from './ledger'
import type { LogisticsApi } from './logistics'
import type { MaterialsApi } from './materials'
import type { PriceRightsApi } from './price-rights'
import type { DocumentsApi, WarehousesApi } from './stock'
import type { TransfersApi } from './transfers'
import type { WantedApi } from './wanted'

export interface WarehouseApi
  extends
    BatchesApi,
    CountsApi,
    DocumentsApi,
    LedgerApi,
    LogisticsApi,
    MaterialsApi,
    PriceRightsApi,
    TransfersApi,
    WantedApi,
    WarehousesApi {}
