/** What a work order has paid for its material turns out to have been more, or less. */
import { round, toYuan } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import type { Costing, Figure } from '../../warehouse/costs/document-costs'
import { PICKS } from './records'

/** By the pick of that paper, or by another one of the same work order. */
export async function correctPicked(
  change: InCompany,
  {
    sku,
    no: number,
    record,
    undo,
    cents,
    ...paper
  }: Pick<Costing, 'no' | 'record' | 'undo' | Figure> & { sku: string; cents: number },
  of: Figure = 'cost',
) {
  const picks = record ? await PICKS.all(change, { of: record }) : []
  const own = picks.filter(
    ({ no, report }) => no === number || (undo && [no, report].includes(undo.split(' ')[1])),
  )
  for (const pick of own.length ? own : picks) {
    const { items, costs, works = items.map(() => 0) } = pick
    const at = items.findIndex((item) => item.sku === sku)
    if (at < 0 || !costs) continue
    // What had cost nothing yet was estimated.
    const before = (paper[of] && (of === 'cost' ? costs : works)[at]) || 0
    const now = round(before + toYuan(cents), 6)
    await PICKS.put(
      change,
      of === 'cost' ? { ...pick, costs: costs.with(at, now) } : { ...pick, works: works.with(at, now) },
    )
    return
  }
}
