/** The board of one operation: what waits for it, and what was reported. */
import type { Amount } from '../../warehouse/units'
import type { ListedReport } from '../floor/reports'

export interface WaitingOrder {
  wo_no: string
  product: string
  qty: number
  /** That of its step, in which its form counts, too. */
  unit: string
  due: string
  /** The operation's number in this work order. */
  op_seq: number
  /** It is paid by the hour, and nobody has said how long it should take. */
  asksForHours?: true
  /** A percentage. */
  progress: number
  rep_good: number
  rep_bad: number
}

export interface OperationBoard {
  /** `rate` is the percentage of good ones; none without a report. */
  today: { cnt: number; good: Amount[]; bad: Amount[]; rate?: number }
  orders: WaitingOrder[]
  recent: ListedReport[]
}

export interface OperationBoardsApi {
  /** `?op=烫金` */
  'GET /prod/op/board': { data: OperationBoard }
}
