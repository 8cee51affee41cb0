/** The demonstration company's inspection orders: a week of completed ones, and two that wait. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import { dayText } from '../../../api/times'
import type { Change } from '../../base/database'
import { raiseInspection } from './door'

/**
 * Days ago, source, goods, unit, quantity, then bad pieces and their defect. The last two rows
 * lack these, which is what leaves them waiting; a 0 there means inspected and faultless.
 */
const ORDERS = [
  [6, 'purchase', '157g 铜版纸', '张', 2000, 0, ''],
  [5, 'semi', '大红春联 · 印刷', '件', 1200, 18, '套印不准'],
  [4, 'finish', '大红春联', '件', 1500, 0, ''],
  [3, 'purchase', '烫金纸', '卷', 40, 40, '受潮'],
  [2, 'semi', '精装画册 · 覆膜', '件', 800, 12, '色差'],
  [1, 'finish', '精装画册', '件', 1000, 6, '破损'],
  [0, 'purchase', '157g 铜版纸', '张', 3000],
  [0, 'finish', '大红春联', '件', 600],
] as const

export async function demoInspectionOrders({ sql }: Change) {
  for (const [ago, source_type, mat_name, unit, qty, ng_qty, defect_type] of ORDERS) {
    // Days count back from today, so the orders look recent whenever the demonstration is set up.
    const day = dayText(-ago)
    // The day 2024-05-31 gives the batch B20240531.
    const batch_no = `B${day.replaceAll('-', '')}`
    await raiseInspection(
      { sql, session: { company: DEMO_COMPANY } },
      { source_type, source_no: '', mat_name, unit, qty, batch_no },
      ng_qty === undefined
        ? undefined
        : { ok_qty: qty - ng_qty, ng_qty, defect_type, inspector: DEMO_PEOPLE[1]!.name },
      `${day} 10:30:00`,
    )
  }
}
