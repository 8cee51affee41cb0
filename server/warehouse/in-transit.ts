/** Goods that one warehouse has sent and the other hasn't received yet. */
import { sum } from '../../api/money'
import { TRANSFER_STATES } from '../../api/warehouse/states'
import { type InCompany, list } from '../base/lists'
import { demoTransfers } from './demo'

export const STOCK_TRANSFERS = list('stockTransfers', {
  key: 'no',
  open: ({ st }) => TRANSFER_STATES[st].moving === true,
  read: { module: 'wms' },
  demo: demoTransfers,
})

export async function inTransit(reading: InCompany, sku: string) {
  const moving = await STOCK_TRANSFERS.open(reading)
  return sum(moving, (transfer) => (transfer.sku === sku ? transfer.qty : 0))
}
