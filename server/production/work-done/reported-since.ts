/** Reports that came in while somebody else filled in the form for the same step. */
import type { Worker } from '../../../api/production/floor/steps'
import type { InCompany } from '../../base/lists'
import { type AtStep, NOBODY } from '../orders/at-step'
import { PROCESS_LOGS } from '../structure/process-logs'

/**
 * For the `stands` of a report at a step: whether the same worker's pieces, or nobody's, were reported since its form was opened.
 * Colleagues don't stop each other.
 */
export const reportedSince = (
  change: InCompany & { body: { wo?: string; seen: { newest: number } } },
  { routing, step }: AtStep,
  worker: Worker,
) =>
  PROCESS_LOGS.sameSince(change, (log) => {
    const { no, rt, stepId, order = log.wo, qty, unit, by } = log
    const isHere = rt === routing.code && stepId === step.id && qty > 0
    const isForOther = change.body.wo && order !== change.body.wo
    const isTheirs = by === NOBODY || (worker.id ? log.worker === worker.id : by === worker.name)
    return isHere && !isForOther && isTheirs && `这道工序刚有人报过工：${no}（${by} ${qty}${unit}）`
  })
