import { dayText } from '../../times'

interface Entered {
  /** The user who entered it; missing in older records. */
  filedBy?: number
  date: string
  at?: string
  /** The report that a manager has confirmed. */
  report?: number
}

/**
 * Whoever has mistyped something may take it back by themselves on the same day. Later, and once a manager has confirmed it, a
 * planner does.
 */
export const isOwnOfToday = ({ filedBy, report, date, at = date }: Entered, user?: number) =>
  filedBy === user && !report && at.startsWith(dayText())
