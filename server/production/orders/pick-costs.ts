/** What a work order has paid for its material turns out to have been more, or less. */
import { round, toYuan } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import type { Costing } from '../../warehouse/costs/document-costs'
import { PICKS } from './records'

/** By the pick of that paper, or by another one of the same work order. */
export async function correctPicked(
  change: InCompany,
  {
    sku,
    no: paper,
    record,
    undo,
    cents,
  }: Pick<Costing, 'no' | 'record' | 'undo'> & { sku: string; cents: number },
) {
  const picks = record ? await PICKS.all(change, { of: record }) : []
  const own = picks.filter(
    ({ no, report }) => no === paper || (undo && [no, report].includes(undo.split(' ')[1])),
  )
  for (const pick of own.length ? own : picks) {
    const { items, costs = [] } = pick
    const at = items.findIndex((item, place) => item.sku === sku && place < costs.length)
    if (at < 0) continue
    await PICKS.put(change, { ...pick, costs: costs.with(at, round((costs[at] ?? 0) + toYuan(cents), 6)) })
    return
  }
}
