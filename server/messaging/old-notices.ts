import { pruning } from '../base/jobs'

const KEPT = 90 * 86_400_000

/** Deletes read notices that are older than ninety days. Unread ones stay. */
export const oldNotices = pruning(
  (sql, now) => sql`delete from notices where is_read = 1 and created_at < ${now - KEPT}`,
)
