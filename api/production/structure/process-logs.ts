/** The log of what was completed at each step, with its wage. A report that was a mistake leaves it again. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, ByNumber, Figure, Filled, Newest, Text } from '../../schemas'
import type { Amount } from '../../warehouse/units'
import { WorkedHours, Worker } from '../floor/steps'
import type { PayMode } from './routings'

export interface ProcessLog {
  no: string
  /** The routing's code; the operation's name where a work order has one that no routing knows. */
  rt: string
  /** The number of a work order, of a dispatch or of another record on which it was reported, or "—". */
  wo: string
  /** The work order that has taken the pieces, where `wo` names a dispatch. */
  order?: string
  /** The step's id, or 0. Its number, name and pay are those of the day of the report. */
  stepId: number
  seq: number
  step: string
  mode: PayMode
  rate: number
  qty: number
  unit: string
  wage: number
  /** Nobody had set a price for the work, so it earned what any piece does. */
  unset?: true
  /** Its step pays nothing, as whoever works there has a salary. */
  unpaid?: true
  /** The good output. */
  out?: number
  bad: number
  /** How many pieces have left production by it that nobody had told of on its day. */
  finished: number
  /** These pieces can't be converted to the unit of the work order, so they have moved nothing there. */
  apart?: true
  /**
   * How many of its pieces were counted before, but not paid. After 整单报工 of 40, a worker's report of 60 says that 40 were known:
   * it pays for all 60, and moves the work order by 20.
   */
  known?: KnownPieces
  /**
   * Others had reported some of the pieces that were `entered`. Of 100, of which 60 stand in PR-1, the report holds 40. It holds none
   * where all stand there.
   */
  among?: { entered: number; reports: string[] }
  /** The day on which the worker's shift began. */
  date: string
  /** Nobody has named that day, which was over by then. */
  ofShift?: true
  /** Whose work it was; "—" where it pays nobody. */
  by: string
  /** That worker's id; none where it pays nobody, or a supervisor typed a name that nobody bears. */
  worker?: string
  /** The user who sent the report. */
  filedBy: number
  /** The id of the report, where a manager has confirmed it. */
  report?: number
  /** What it has used of the material that was picked for its work order, by the code or name, in the pick's unit. */
  used?: Record<string, number>
  /** The dispatch on which it has counted. */
  dispatch?: string
  /** When it was entered, and by which request; missing in older reports. */
  at?: string
  road?: string
  /** What it has counted on its work order; nothing where that took none of it. */
  counted?: Counted
}

/** Who enters reports, and by which request: a colleague, or another screen, may tell of the same pieces. */
export type Teller = Pick<ProcessLog, 'filedBy' | 'road'>

/** In the report's unit. */
export interface KnownPieces {
  /** So many of its pieces the work order had counted. */
  onOrder: number
  /** So many of these the day's sums of its step had counted, too: 整单报工 counts only in those of the last step. */
  atStep: number
}

/** In the work order's unit. */
export interface Counted {
  /** The operation's id, or 0 for the work order as a whole. */
  op: number
  good: number
  bad: number
  /** The order's goods had been received already, so the report moved the operation alone. */
  late?: true
}

export interface ProcessSummary {
  all: Reported
  today: Reported
  /** Steps of the same number and name share a row, whatever their routing. The latest reported comes first. */
  steps: { seq: number; step: string; done: Amount[]; wage: number }[]
  people: ({ by: string } & Reported)[]
}

interface Reported {
  reports: number
  wage: number
}

export const StepReport = Adding(
  { newest: Newest },
  Type.Object({
    rt: Filled('工艺路线'),
    /** The step's id. */
    step: Type.Integer({ minimum: 1, title: '工序' }),
    qty: Figure('完成数量'),
    /** Empty for none. Without it, the only one on which the step's pieces can count. */
    wo: Type.Optional(Text('关联工单')),
    by: Worker,
    hours: WorkedHours,
    /** On which it was done, if not today. */
    day: Type.Optional(Text('完成日期', 10)),
  }),
)
export type StepReport = Static<typeof StepReport>

/**
 * A mistyped report, and what is right: how many pieces, by whom, in how many hours and on which day. Without pieces and hours, the
 * work was never done.
 */
export const Correction = Type.Object({
  ...ByNumber.properties,
  qty: Figure('正确的数量'),
  by: Type.Optional(Worker),
  hours: WorkedHours,
  day: Type.Optional(Text('完成日期', 10)),
})
export type Correction = Static<typeof Correction>

/** What a report used of one input, and how much of that the line-side store held. */
export interface Consumed {
  sku: string
  name: string
  unit: string
  used: number
  taken: number
  /** It had been picked for the work order, which bears its cost already. */
  isPicked?: true
}

export interface ProcessLogsApi {
  'POST /proc/report': { body: StepReport; data: { log: ProcessLog; consumed: Consumed[] } }
  /** Takes a mistyped report back, whichever screen it came from, and enters the right quantity in its place. */
  'POST /proc/undo': { body: Correction; data: null }
  'GET /proc/summary': { data: ProcessSummary }
}
