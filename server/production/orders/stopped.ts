/** Work orders that ended before they were complete: nobody waits for the rest any more. */
import { endedShort } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { ORDER_STATES, WO_STATES } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { ORDERS } from '../../sales/orders/orders'

const NOT_NEEDED = '不用再做了'

/** Why nobody goes on with a work order; nothing where they may. What its sales order still lacks is planned anew. */
async function whyStopped(reading: InCompany, order: WorkOrder) {
  if (!endedShort(order)) return undefined
  const sold = await ORDERS.get(reading, order.order)
  if (sold && !ORDER_STATES[sold.st].open) return NOT_NEEDED
  return order.inDone ? (sold ? '还要做的，请管理层在「待安排生产」另派工单' : NOT_NEEDED) : undefined
}

/** An older page may still hand out work or material for such an order. What was made for it can be reported all the same. */
export async function refuseStopped(
  reading: InCompany,
  { order, chained }: { order?: WorkOrder; chained?: ChainWorkOrder },
) {
  const isOver = chained && !WO_STATES[chained.status].open
  const why = order ? await whyStopped(reading, order) : isOver && NOT_NEEDED
  if (why) refuse(`工单 ${order?.no ?? chained!.wo_no} 已结束，${why}`)
}
