/** What the sales chain has made, in the form of production's work orders, so that the traces can follow both. */
import { groupBy } from '../../../api/groups'
import type { MaterialPick } from '../../../api/production/orders/work-orders'
import type { Acting } from '../../base/lists'
import { goodsOf, orderOf } from '../../sales/orders/chain-store'
import { issuedFor } from '../../sales/orders/records'
import { documentsOf } from '../../warehouse/document-log'
import { asOwn, chainedOf } from './chained'
import { forCaller, PICKS } from './records'

export async function chainedTrace(reading: Acting, no = '') {
  const work = await chainedOf(reading, no)
  if (!work) return undefined
  const order = await orderOf(reading, work.order_id)
  const { sku } = goodsOf(order, work.item)
  const last = work.reports.findLastIndex(({ good_qty }) => good_qty)
  const finish = { undo: `finish ${work.id}/${last}`, text: `完工入库 ${no}` }
  const [received] = await documentsOf(reading, [sku], finish)
  const own = forCaller(reading, asOwn(work))
  const { done: qty, unit } = own
  const workOrder = { ...own, receipt: received && { ...received, qty, unit } }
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
