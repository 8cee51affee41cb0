/** How many work orders are being made, as every screen that says so counts them. */
import { WO } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { CHAIN_WORK } from '../../sales/orders/records'
import { WORKORDERS } from './records'

/** Production's own, and those of the chain. */
export async function countRunning(reading: InCompany) {
  const chained = (await CHAIN_WORK.open(reading)).filter(({ status }) => status === WO.making)
  return (await WORKORDERS.count(reading, '生产中')) + chained.length
}
