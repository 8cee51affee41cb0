/** Work that was reported on a work order of the sales chain, before production dispatched the same product itself. */
import { sum } from '../../../api/money'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import type { Booker } from '../../warehouse/stock/stock'
import { CHAIN_WORK } from '../../sales/orders/records'
import { STEP_DISPATCHES } from '../floor/records'
import { stepAt } from '../orders/at-step'
import { addedTo } from '../orders/progress'
import { PICKS, workOrderOf, WORKORDERS } from '../orders/records'
import { PROCESS_LOGS } from '../structure/process-logs'
import { LINE_DISPATCHES } from '../structure/records'
import { countOnOrder } from './count-on-order'
import { operationOf } from './target'

/** How many of the newest line dispatches are looked through for those that name it. */
const LATELY = 200

/** Its pieces, wages, material and dispatches go on to the work order that has taken its place. */
export async function takeOver(change: Booker, chained: ChainWorkOrder, to: string) {
  const from = chained.wo_no
  const ops = new Map<string, number>()
  for (const log of await PROCESS_LOGS.all(change, { of: from })) {
    const order = await workOrderOf(change, to)
    const at = await stepAt(change, log.rt, log.stepId)
    const by = log.worker ? { id: log.worker, name: log.by } : undefined
    const op = operationOf(order, { at, by })
    ops.set(log.step, op?.id ?? 0)
    const { date: day, unit, qty, bad, step: name } = log
    await countOnOrder(change, order, { at, op, name }, { day, unit, qty, bad })
    await PROCESS_LOGS.put(change, log.order ? { ...log, order: to } : { ...log, wo: to })
  }
  for (const pick of await PICKS.all(change, { of: from })) await PICKS.put(change, { ...pick, wo: to })
  for (const each of await STEP_DISPATCHES.open(change))
    if (each.wo === from) await STEP_DISPATCHES.put(change, { ...each, wo: to })
  for (const each of await LINE_DISPATCHES.all(change, { newest: LATELY }))
    if (each.wo === from) await LINE_DISPATCHES.put(change, { ...each, wo: to })

  let { wages, hours, ...order } = await workOrderOf(change, to)
  for (const [step, wage] of Object.entries(chained.wages ?? {}))
    wages = addedTo(wages, ops.get(step) ?? 0, wage)
  for (const [step, worked] of Object.entries(chained.hours ?? {}))
    hours = addedTo(hours, ops.get(step) ?? 0, worked)
  // Several of the chain's work orders may have become this one.
  const entered = [order.whole ?? [], chained.whole ?? []].flat()
  const whole = entered.length
    ? { stdH: sum(entered, ({ stdH = 0 }) => stdH), actH: sum(entered, ({ actH = 0 }) => actH) }
    : undefined
  const rates = { ...order.rates, ...chained.rates }
  await WORKORDERS.put(change, { ...order, wages, hours, whole, rates })
  // Costing would count them on both.
  const { wages: _wages, hours: _hours, whole: _whole, ...left } = chained
  await CHAIN_WORK.put(change, left)
}
