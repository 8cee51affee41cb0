import type { CountsApi } from './counts'
import type { LedgerApi } from './ledger'
import type { MaterialsApi } from './materials'
import type { DocumentsApi, WarehousesApi } from './stock'
import type { TransfersApi } from './transfers'

export interface WarehouseApi
  extends CountsApi, DocumentsApi, LedgerApi, MaterialsApi, TransfersApi, WarehousesApi {}
