/** Work orders once kept a note of what lay at the line for them. The stock keeps it now. */
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import type { Upgrade } from '../../base/upgrades'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { freeFor, moveShare } from '../../warehouse/shares'
import { stockAt } from '../../warehouse/stock-rows'
import { WORKORDERS } from './records'

type Old = WorkOrder & { atLine?: Record<string, number> }

export const shareWhatLiesAtLine: Upgrade = async (change) => {
  for (const { atLine, ...workOrder } of (await WORKORDERS.open(change)) as Old[]) {
    if (!atLine) continue
    for (const [sku, laid] of Object.entries(atLine)) {
      const row = await stockAt(change, sku, LINE_STORE)
      const qty = row ? Math.min(laid, await freeFor(change, row)) : 0
      if (qty > 0) await moveShare(change, { sku, wo: workOrder.no, qty, order_no: workOrder.order })
    }
    await WORKORDERS.put(change, workOrder)
  }
}
