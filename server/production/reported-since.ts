/** Whether somebody else has told the same pieces. */
import type { Stored } from '../../api/lists'
import { sum } from '../../api/money'
import type { Worker } from '../../api/production/floor/steps'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { operationsAt, stepUnit } from '../../api/production/structure/routing-rules'
import { inUnit } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import { type AtStep, isLoggedAt, type Meant, NOBODY, onlyOrderAt, piecesOf } from './orders/at-step'
import { chainedOf } from './orders/chained'
import { workOrderOf } from './orders/records'
import { PROCESS_LOGS } from './structure/process-logs'

/**
 * For the `stands` of a report at a step: whether the same pieces were reported since its form was opened. Colleagues don't
 * stop each other until the work order's plan there is paid.
 */
export async function reportedSince(
  change: InCompany & { body: { wo?: string; seen: { newest: number } } },
  at: AtStep,
  worker: Worker,
) {
  const { wo } = change.body
  const isHere = ({ rt, stepId }: ProcessLog) => rt === at.routing.code && stepId === at.step.id
  // Where nobody has reported meanwhile, as is usual, it doesn't matter which work order is meant.
  const since = await PROCESS_LOGS.sameSince(change, (log) => isHere(log) && log.no)
  if (!since.why) return since
  const { order, chained } = await orderNamed(change, at, wo)
  const no = order?.no ?? chained?.wo_no
  const isPaid = order && (await isPaidAt(change, order, at))
  return PROCESS_LOGS.sameSince(change, (log) => {
    const { qty, unit, by } = log
    if (!isHere(log) || (no && (log.order ?? log.wo) !== no)) return undefined
    const isTheirs = worker.id ? log.worker === worker.id : by === worker.name
    const told = `${log.no}（${by} ${qty}${unit}）`
    if (isTheirs || by === NOBODY) return `这道工序刚有人报过工：${told}`
    return isPaid && `工单 ${order.no} 的这道工序已报满：${told}`
  })
}

async function orderNamed(reading: InCompany, at: AtStep, wo?: string): Promise<Meant> {
  if (wo === undefined) return onlyOrderAt(reading, at)
  const chained = await chainedOf(reading, wo)
  return chained ? { chained } : { order: wo ? await workOrderOf(reading, wo) : undefined }
}

async function isPaidAt(reading: InCompany, order: Stored<'workOrders'>, { routing, step }: AtStep) {
  const logs = await PROCESS_LOGS.all(reading, { of: order.no })
  const unit = stepUnit(routing, step)
  const plan = sum(operationsAt(order.ops, routing, step), ({ qty }) => qty) || order.qty
  const paid = logs.filter((log) => isLoggedAt(log, step) && log.by !== NOBODY)
  return piecesOf(paid, unit) >= (inUnit(plan, order.unit, unit) ?? plan)
}
