/** Warehouses, the one stock, materials and logistics. */
import { joined } from '../../api/joined'
import type { WarehouseApi } from '../../api/warehouse'
import type { Subsystem } from '../base/subsystem'
import { batches, demoBatches } from './batch-stock'
import { batchTables } from './batches'
import { mistakeTables, pruneMistakes } from './corrected'
import { counts, waitingCounts } from './counts'
import { stockTheDemo } from './demo-rows'
import { documents } from './documents'
import { invoicedTables } from './invoiced'
import { ledger } from './ledger'
import { carriers, endingPapers } from './logistics/carriers'
import { shipments } from './logistics/shipments'
import { stockWarnings } from './low-stock'
import { materials } from './material-master'
import { movedTables, pruneMoves } from './moved-lately'
import { originTables } from './origins'
import { priceRights } from './price-rights'
import { shareTables } from './shares'
import { stockTables } from './stock-rows'
import { movingGoods, transfers } from './transfers'
import { undoing } from './undoing'
import { pricesOfInvoices, recordsOfPapers } from './upgrades'
import { valueTables } from './values'
import { wanted } from './wanted'
import { warehouses } from './warehouses'

export const warehouse: Subsystem<WarehouseApi> = {
  endpoints: joined(
    warehouses,
    documents,
    undoing,
    transfers,
    counts,
    ledger,
    priceRights,
    materials,
    batches,
    carriers,
    shipments,
    wanted,
  ),
  tables: {
    stock: stockTables,
    batches: batchTables,
    stockShares: shareTables,
    stockValues: valueTables,
    uninvoiced: invoicedTables,
    stockMoves: movedTables,
    goodsOrigins: originTables,
    mistakes: mistakeTables,
  },
  jobs: { pruneMoves, pruneMistakes },
  demo: { stock: stockTheDemo, batches: demoBatches },
  upgrades: { recordsOfPapers, pricesOfInvoices },
  waiting: [waitingCounts, movingGoods],
  reminders: [endingPapers],
  figures: [stockWarnings],
}
