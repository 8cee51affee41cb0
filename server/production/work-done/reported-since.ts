/** Reports that came in while somebody else filled in the form for the same step. */
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { Worker } from '../../../api/production/floor/steps'
import type { InCompany } from '../../base/lists'
import { NOBODY } from '../orders/at-step'
import { PROCESS_LOGS } from '../structure/process-logs'

/**
 * For the `stands` of a report at a step: whether the same worker's pieces, or nobody's, were reported since its form was opened.
 * Colleagues don't stop each other, unless no more is left to do than `anybodys`.
 */
export const reportedSince = (
  change: InCompany & { body: { wo?: string; seen: { newest: number } } },
  at: Pick<ProcessLog, 'rt' | 'stepId'>,
  worker: Worker,
  anybodys = false,
) =>
  PROCESS_LOGS.sameSince(change, (log) => {
    const { no, rt, stepId, order = log.wo, qty, unit, by } = log
    const isHere = rt === at.rt && stepId === at.stepId && qty > 0
    const isForOther = change.body.wo && order !== change.body.wo
    const isTheirs = by === NOBODY || (worker.id ? log.worker === worker.id : by === worker.name)
    return (
      isHere && !isForOther && (isTheirs || anybodys) && `这道工序刚有人报过工：${no}（${by} ${qty}${unit}）`
    )
  })
