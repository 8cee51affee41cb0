/** What the sales chain has made, in the form of production's work orders, so that the traces can follow both. */
import { groupBy } from '../../../api/groups'
import type { MaterialPick, WorkOrder } from '../../../api/production/orders/work-orders'
import type { WorkOrderState } from '../../../api/production/states'
import type { ChainWorkStatus } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { goodsOf, orderOf } from '../../sales/orders/chain-store'
import { issuedFor } from '../../sales/orders/records'
import { documentsOf } from '../../warehouse/document-log'
import { chainedOf } from './chained'
import { PICKS } from './records'

const STATES: Record<ChainWorkStatus, WorkOrderState> = { 0: '待开工', 1: '生产中', 2: '已完工', 3: '已完工' }

export async function chainedTrace(reading: InCompany, no = '') {
  const work = await chainedOf(reading, no)
  if (!work) return undefined
  const order = await orderOf(reading, work.order_id)
  const { sku, unit } = goodsOf(order, work.item)
  const last = work.reports.findLastIndex(({ good_qty }) => good_qty)
  const finish = { undo: `finish ${work.id}/${last}`, text: `完工入库 ${no}` }
  const [received] = await documentsOf(reading, [sku], finish)
  const workOrder: Omit<WorkOrder, 'team' | 'matDone' | 'inDone' | 'at'> = {
    no,
    order: order.order_no,
    item: work.item,
    cus: work.customer_name,
    prod: work.product_name,
    qty: work.qty,
    done: work.done_qty,
    unit,
    machine: '—',
    plan: work.ps,
    due: work.pe,
    st: STATES[work.status],
    receipt: received && { ...received, qty: work.done_qty, unit },
    ops: [],
  }
  // Its materials leave the store by one paper, and what its steps took besides has picks like any other.
  const issued = await issuedFor(reading, work, [...new Set(work.mats.map((need) => need.sku))])
  const papers = [...groupBy(issued, (paper) => paper.no).values()].map((items) => {
    const { no, by, at } = items[0]!
    return { no, by, at, items: items.map(({ mat: name, ...item }) => ({ ...item, name })) }
  })
  const picks: Omit<MaterialPick, 'wo' | 'st'>[] = [
    ...(await PICKS.all(reading, { of: no })).toReversed(),
    ...papers,
  ]
  return { workOrder, picks }
}
