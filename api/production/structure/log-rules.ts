import { dayText } from '../../times'
import type { ProcessLog } from './process-logs'

/**
 * Whoever has mistyped a report may take it back by themselves on the same day. Later, and once a manager has confirmed it, a
 * planner does.
 */
export const isOwnOfToday = ({ filedBy, report, at }: ProcessLog, user?: number) =>
  filedBy === user && !report && at?.startsWith(dayText()) === true
