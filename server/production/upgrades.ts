/** Brings the reports of older versions into today's form. */
import { sum } from '../../api/money'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { renewRows, type Upgrade } from '../base/upgrades'
import { PROCESS_LOGS } from './structure/process-logs'

interface OldLog extends ProcessLog {
  /** Pieces that were entered with these, but stand in earlier reports, by their numbers. */
  within?: Record<string, number>
  /** Who else had told of these pieces. */
  told?: unknown
}

/** Reports say how many pieces were entered, also where some of them stand in others. */
export const enteredPieces: Upgrade = (change) =>
  renewRows(change, PROCESS_LOGS, ({ within, told, ...log }: OldLog) => {
    if (!within) return told ? log : undefined
    const entered = sum([log.qty, ...Object.values(within)])
    return { ...log, among: { entered, reports: Object.keys(within) } }
  })

/** A log of what was issued, which nobody read. */
export const forgetPickLogs: Upgrade = async ({ sql, session }) => {
  await sql`delete from list_rows where company = ${session.company} and list = 'pickLogs'`
  await sql`delete from list_versions where company = ${session.company} and list = 'pickLogs'`
}
