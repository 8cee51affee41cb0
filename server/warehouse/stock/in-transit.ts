/** Goods that one warehouse has sent and the other hasn't received yet. */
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

/** What of some goods is on its way between two stores, in the unit of that row. */
export async function underway(reading: InCompany, row: Pick<StockRow, 'sku' | 'unit'> | undefined) {
  const moving = (await STOCK_TRANSFERS.open(reading)).filter(({ sku }) => sku === row?.sku)
  return Promise.all(
    moving.map(async (each) => ({ ...each, qty: await inUnitOfRow(reading, each.qty, each, row) })),
  )
}
