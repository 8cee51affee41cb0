/** 10,000 work orders of three operations a year, one in five over its hours, as many picks, and twenty lines. */
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { demoPicks, demoWorkOrders } from '../../../server/production/orders/demo'
import { PICKS, WORKORDERS } from '../../../server/production/orders/records'
import { demoLines } from '../../../server/production/structure/demo-lines'
import { LINES } from '../../../server/production/structure/records'
import { overYears } from './years'

/** So many of the last year's work orders have been finished. */
const FINISHED = 9000

export async function fillWorkOrders(change: Acting, years = 1) {
  const [workOrder, pick, line] = [demoWorkOrders()[0]!, demoPicks()[1]!, demoLines()[0]!]
  const inTime = workOrder.ops.map((op) => ({ ...op, actH: op.actH && op.stdH }))
  for (const { i, at, day, isOld } of overYears(years, 10_000)) {
    const no = `WO-${2203 + i}`
    const st = isOld ? '已完工' : (['待开工', '生产中', '已完工'] as const)[i % 3]!
    await WORKORDERS.put(change, {
      ...workOrder,
      no,
      order: `SO-${i}`,
      at,
      st,
      ops: i % 5 ? inTime : workOrder.ops,
      ...(isOld && { done: workOrder.qty, inDone: true }),
      plan: isOld ? day : dayText(i % 4),
      due: isOld ? day : dayText(3 + (i % 4)),
      // Only the newest are still worked on.
      ...(i < FINISHED && { st: '已完工', done: workOrder.qty, inDone: true, plan: day, due: day }),
    })
    await PICKS.put(change, { ...pick, no: `PL-${1102 + i}`, wo: no, at })
  }
  for (let i = 0; i < 20; i++)
    await LINES.put(change, { ...line, id: `L-${i}`, wo: `WO-${2203 + FINISHED + i * 3}` })
}
