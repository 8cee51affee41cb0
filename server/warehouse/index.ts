/** Warehouses, the one stock, materials and logistics. */
import { joined } from '../../api/joined'
import type { WarehouseApi } from '../../api/warehouse'
import type { Subsystem } from '../base/subsystem'
import { batches, demoBatches } from './stock/batches-by-hand'
import { batchTables } from './stock/batches'
import { countFollows, counts, waitingCounts } from './documents/counts'
import { stockTheDemo } from './demo-rows'
import { documents, handUndo } from './documents/documents'
import { invoicedTables, valueTables } from './costs/tables'
import { ledger } from './documents/ledger'
import { carriers, endingPapers } from './logistics/carriers'
import { shipments } from './logistics/shipments'
import { keptTables } from './stock/kept'
import { stockWarnings } from './stock/levels'
import { materials } from './masters/material-master'
import { originTables } from './stock/origins'
import { priceRights } from './masters/price-rights'
import { shareTables } from './stock/shares'
import { stockTables } from './stock/rows'
import { movingGoods, transfers } from './documents/transfers'
import { outsideGoods, outsideUndo, outsideWork } from './documents/outside'
import { undoing } from './documents/undoing'
import { sellersOfInvoices } from './upgrades'
import { reopenValues } from './costs/values'
import { wanted } from './documents/wanted'
import { warehouses, storeDuty } from './masters/warehouses'

/**
 * Puts the warehouse's parts together into the one subsystem that the base gets to see; a part
 * that is imported but not listed here takes no effect through it. The name `wanted` stands for
 * two things: among the endpoints it is the two queries for the papers, under `hears` it is the
 * warehouse's own answer to them. Those queries gather what every listener says, while `handOut`
 * and `takeBackGoods` ask one listener after another and stop at the first that returns a stock
 * row. So `outsideWork` and `outsideGoods` must return nothing for a number that isn't theirs, or
 * the order's real owner is never asked.
 */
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
    goodsOrigins: originTables,
    keptGoods: keptTables,
  },
  demo: { stock: stockTheDemo, batches: demoBatches },
  upgrades: { sellersOfInvoices },
  waiting: [waitingCounts, movingGoods],
  reminders: [endingPapers],
  figures: [stockWarnings],
  hears: {
    personLeaves: [storeDuty],
    undo: [handUndo, outsideUndo],
    wanted: [outsideWork],
    handedOut: [outsideGoods],
    voucherGone: [reopenValues],
    movedBefore: [countFollows],
  },
}
