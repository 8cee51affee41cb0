import { DAY } from '../../api/times'
import { pruning } from '../base/jobs'

const KEPT = 90 * DAY

/** Deletes read notices that are older than ninety days. Unread ones stay. */
export const oldNotices = pruning(
  (sql, now) => sql`delete from notices where is_read = 1 and created_at < ${now - KEPT}`,
)
