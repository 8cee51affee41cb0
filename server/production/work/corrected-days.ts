/** The sums of a day follow when a mistyped report is taken off its work order, or corrected there. */
import type { Stored } from '../../../api/records'
import { exact, round } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import type { Recounted, Taken } from '../orders/recount'
import { countInDay } from './shift-pieces'
import { PROCESS_LOGS } from '../structure/process-logs'
import { type WorkMoves, workMovesOf } from './work-moves'

/** Colleagues' reports may find more room on the order then, or less: they count so much more, or less, on their own days. */
export async function moveOthers(change: InCompany, others: readonly Recounted[]) {
  for (const { log, ...taken } of others) {
    const theirs = await workMovesOf(change, log.no)
    if (!theirs) continue
    const good = await moveInDay(change, log, theirs, taken)
    const finished = round(log.finished + taken.finished, 6)
    await PROCESS_LOGS.put(change, { ...log, good: exact(log.good + good), finished })
  }
}

/** Changes what a report counts on its day, and answers by how much. What a shift has named there as well stays known. */
export async function moveInDay(
  change: InCompany,
  log: Stored<'procLogs'>,
  { step, machine, worker, product }: WorkMoves,
  { newAtStep, finished, bad = 0, reports = 0 }: Taken & { bad?: number; reports?: number },
) {
  const { date, step: op, unit } = log
  const counted = { newAtStep, finished, bad, unit, product }
  const { good } = await countInDay(change, date, counted, { step, op, machine, worker, reports })
  return good
}
