/** Reports that came in while somebody else filled in the form for the same step. */
import type { Worker } from '../../api/production/floor/steps'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import type { InCompany } from '../base/lists'
import { type AtStep, NOBODY, onlyOrderAt, orderNamed, paidAt } from './orders/at-step'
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
  const isHere = ({ rt, stepId, qty }: ProcessLog) =>
    rt === at.routing.code && stepId === at.step.id && qty > 0
  // Where nobody has reported meanwhile, as is usual, it doesn't matter which work order is meant.
  const since = await PROCESS_LOGS.sameSince(change, (log) => isHere(log) && log.no)
  if (!since.why) return since
  const { order, wo: no } =
    wo === undefined ? await onlyOrderAt(change, at) : wo ? await orderNamed(change, wo) : {}
  const isPaid = order && !(await paidAt(change, order, { at })).room
  return PROCESS_LOGS.sameSince(change, (log) => {
    const { qty, unit, by } = log
    if (!isHere(log) || (no && (log.order ?? log.wo) !== no)) return undefined
    const isTheirs = worker.id ? log.worker === worker.id : by === worker.name
    const label = `${log.no}（${by} ${qty}${unit}）`
    if (isTheirs || by === NOBODY) return `这道工序刚有人报过工：${label}`
    return isPaid && `工单 ${order.no} 的这道工序已报满：${label}`
  })
}
