/** Work orders that ended before they were complete: nobody waits for the rest any more. */
import { spoiltOf } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { ORDER_STATES, WO_STATES } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { ORDERS } from '../../sales/orders/orders'

async function isStopped(reading: InCompany, order: WorkOrder) {
  const isComplete = order.done + spoiltOf(order) >= order.qty
  if (WORK_ORDER_STATES[order.st].open || isComplete) return false
  const sold = await ORDERS.get(reading, order.order)
  return order.inDone || Boolean(sold && !ORDER_STATES[sold.st].open)
}

/** An older page may still hand out work or material for such an order. What was made for it can be reported all the same. */
export async function refuseStopped(
  reading: InCompany,
  { order, chained }: { order?: WorkOrder; chained?: ChainWorkOrder },
) {
  const isOver = order ? await isStopped(reading, order) : chained && !WO_STATES[chained.status].open
  if (isOver) refuse(`工单 ${order?.no ?? chained!.wo_no} 已结束，不用再做了`)
}
