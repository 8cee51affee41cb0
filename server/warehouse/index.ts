/** Warehouses, the one stock, materials and logistics. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../api/demo'
import { joined } from '../../api/joined'
import type { WarehouseApi } from '../../api/warehouse'
import { RAW_STORE } from '../../api/warehouse/rules'
import type { Change } from '../base/database'
import type { Subsystem } from '../base/subsystem'
import { batches, batchTables, demoBatches } from './batches'
import { counts } from './counts'
import { demoDocuments, demoMaterials, demoStock } from './demo'
import { documents } from './documents'
import { ledger, lowStock, stockWarnings } from './ledger'
import { carriers } from './logistics/carriers'
import { shipments } from './logistics/shipments'
import { materials } from './materials'
import { bookStock, documentNumber, stockTables } from './stock'
import { transfers } from './transfers'
import { warehouses } from './warehouses'

export const warehouse: Subsystem<WarehouseApi> = {
  endpoints: joined(
    warehouses,
    documents,
    transfers,
    counts,
    ledger,
    materials,
    batches,
    carriers,
    shipments,
  ),
  tables: { stock: stockTables, batches: batchTables },
  demo: { stock: stockTheDemo, batches: demoBatches },
  waiting: [lowStock],
  figures: [stockWarnings],
}

async function stockTheDemo({ sql }: Change) {
  const { id: user, name } = DEMO_PEOPLE[0]!
  const change = { sql, session: { company: DEMO_COMPANY, user, name } }
  const rows = demoStock()
  const unstocked = demoMaterials()
    .filter(({ sku }) => !rows.some((row) => row.sku === sku))
    .map((material) => ({ ...material, wh: RAW_STORE, qty: 2 * material.min }))
  const lines = [...rows, ...unstocked].map(({ sku, wh, qty, loc, name, unit, cat, min }) => {
    return { sku, wh, qty, loc, fresh: { name, unit, cat, min, demo: true as const } }
  })
  await bookStock(change, lines, ...demoDocuments())
  // The next number follows those of the documents above.
  await documentNumber(change, 'W', 1190)
}
