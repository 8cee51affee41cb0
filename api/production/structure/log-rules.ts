import { dayText } from '../../times'
import type { ProcessLog } from './process-logs'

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

/**
 * What another record has counted is taken back with that: 完工 of the sales chain with its goods, and 段末报工 from the log. An
 * operation that was ended by hand, and what a record has taken back, stay.
 */
export const takenBackWith = ({ road = '' }: { road?: string }): 'goods' | 'segment' | 'none' | undefined =>
  (
    ({
      '/wo/finish': 'goods',
      '/prod/seg/report': 'segment',
      '/prod/op/done': 'none',
      '/wms/doc/undo': 'none',
    }) as const
  )[road]

/** The number that was entered, also where some of its pieces stand in other reports. */
export const enteredQty = ({ qty, among }: Pick<ProcessLog, 'qty' | 'among'>) => among?.entered ?? qty
