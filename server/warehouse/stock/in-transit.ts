/** Goods that one warehouse has sent and the other hasn't received yet. */
import { round } from '../../../api/money'
import { TRANSFER_STATES } from '../../../api/warehouse/states'
import type { StockRow } from '../../../api/warehouse/stock'
import { type InCompany, list } from '../../base/lists'
import { demoTransfers } from '../demo'
import { inUnitOfRow } from './units'

export const STOCK_TRANSFERS = list('stockTransfers', {
  key: 'no',
  open: ({ st }) => TRANSFER_STATES[st].moving === true,
  read: { module: 'wms' },
  demo: demoTransfers,
})

/** How much of some goods is on its way between two stores, in the unit of that row. */
export async function inTransit(reading: InCompany, row: Pick<StockRow, 'sku' | 'unit'> | undefined) {
  let total = 0
  for (const transfer of await STOCK_TRANSFERS.open(reading))
    if (transfer.sku === row?.sku) total += await inUnitOfRow(reading, transfer.qty, transfer, row)
  return round(total, 6)
}
