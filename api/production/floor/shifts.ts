/** Who is on duty at which step, and the shifts from check-in to report. */
import { type Static, Type } from '@sinclair/typebox'
import type { Question } from '../../question'
import { Adding, type ById, type Editing, Figure, Filled, Newest, OneOf, Text } from '../../schemas'
import type { MaterialKind } from '../../warehouse/material-kinds'
import type { Amount } from '../../warehouse/units'
import type { ShiftState } from '../states'
import type { ProcessLog } from '../structure/process-logs'
import type { ShiftEnergy, Span } from './energy'
import type { Issued } from './material-in-hand'
import type { PickLine } from './picks'
import { AtStep, withInputs, type WorkerChoice } from './steps'

/** Full-time takes one of the step's places; part-time takes none. */
export type DutyMode = '专职' | '兼管'

export interface Duty {
  key: string
  /** The step's code. */
  code: string
  worker: string
  name: string
  mode: DutyMode
  /** The instant of the check-in. */
  ts: number
  /** The device that checked in. */
  dev: string
  /** What the store has issued to the worker at this step, less what their reports have used up. */
  issued?: Issued
}

/** What a worker who has checked out still holds for a step. It is theirs again at the next check-in there. */
export type HeldMaterial = Required<Pick<Duty, 'key' | 'issued'>>

export interface Shift {
  id: number
  code: string
  rt: string
  /** The step's name and number as they were at the check-in. */
  step: string
  seq: number
  worker: string
  by: string
  mode: DutyMode
  /** The answers of the start check. */
  env: boolean[]
  st: ShiftState
  /** Whole time texts. `out` is the check-out, which may come before the report. */
  in: string
  out?: string
  /** The day to which it belongs, where its worker began at another step before midnight. */
  day?: string
  /** None at a step without output. */
  outQty?: number
  bad?: number
  /** In which the output counts; empty where nobody knows the step of an older shift. */
  unit?: string
  consume: Consumption[]
  energy?: ShiftEnergy
  hours?: number
  /** How many hours the step should have taken for the output, by its speed of that day. */
  ideal?: number
}

interface Consumption {
  name: string
  qty: number
  unit: string
  kind: MaterialKind
}

export const CheckIn = Type.Object({
  ...AtStep.properties,
  mode: OneOf('在岗方式', ['专职', '兼管']),
  env: Type.Array(Type.Boolean(), { maxItems: 5, title: '环境检查' }),
  dev: Filled('设备编号', 40),
})
export type CheckIn = Static<typeof CheckIn>

export const EndReport = Type.Object({
  ...withInputs,
  outQty: Figure('产出数量'),
  bad: Figure('不良数'),
  /** What was really used, in the order of the step's energy rows. */
  energy: Type.Array(Figure('能耗用量'), { maxItems: 3, title: '能耗' }),
  /** With false, whoever would leave pieces unpaid is asked first: only who is on duty can report them. */
  confirmed: Type.Optional(Type.Boolean()),
})
export type EndReport = Static<typeof EndReport>

/** What of a report at a shift's end can be corrected. */
export const ShiftOutput = Type.Object({ outQty: Figure('产出数量') })

/** `in` is missing when the worker had no open shift, so that nothing was recorded. */
export type EndedShift = Partial<Pick<Shift, 'in'>> &
  Pick<Shift, 'outQty' | 'bad' | 'consume' | 'energy'> & {
    out: string
    hours: number
    /** So much of the output is in no report, which alone pays for it. */
    unpaid?: number
  }

export const QuickReport = Adding(
  { newest: Newest },
  Type.Object({
    ...withInputs,
    qty: Figure('完成数量'),
    hours: Figure('实际工时'),
    /** The work order on which the pieces count, as in `StepReport`. */
    wo: Type.Optional(Text('关联工单')),
  }),
)
export type QuickReport = Static<typeof QuickReport>

export interface QuickReported {
  log: ProcessLog
  /** `qty` is what the stock gave, `asked` what the worker entered. */
  picks: (PickLine & { asked: number })[]
  /** The number of the dispatch on which the report has counted. */
  dispatch?: string
}

/** Newest first. */
interface ShiftPage {
  list: Shift[]
  more: boolean
}

export interface LedgerTotals {
  today: number
  closed: number
  /** What was named at the end of shifts. */
  outQty: Amount[]
  energyCost: number
  steps: number
  workers: number
}

/**
 * The closed shifts with energy of one step name, or of one worker. At a step, hours that colleagues share count once, as
 * its equipment ran once.
 */
export interface EnergySum {
  name: string
  shifts: number
  hours: number
  kwh: number
  air: number
  cost: number
}

export interface ShiftsApi {
  /** The caller comes first. */
  'GET /floor/workers': { data: WorkerChoice[] }
  'POST /floor/check-in': { body: CheckIn; data: { name: string; taken: number; limit: number } }
  /** Frees the place and ends the shift's hours. The shift stays open for its report. */
  'POST /floor/check-out': { body: AtStep; data: { name: string } }
  'POST /floor/end-report': { body: EndReport; data: EndedShift | Question }
  /** A mistyped output, which counts on the shift's own day. */
  'POST /floor/end-report/correct': { body: Editing<ById, Static<typeof ShiftOutput>>; data: null }
  'POST /floor/quick-report': { body: QuickReport; data: QuickReported }
  /**
   * The shifts that no report has closed, oldest first, and the back end's time. `?code=` names one step, and brings the
   * shifts there whose energy was reported since the oldest of them.
   */
  'GET /floor/shifts/open': { data: { list: Shift[]; now: string; reported: Span[] } }
  /** `?before=` is the id of the last shift that the device has; `?energy=1` asks only for those with energy. */
  'GET /floor/shifts': { data: ShiftPage }
  'GET /floor/ledger': { data: LedgerTotals }
  /** The dearest first. */
  'GET /floor/energy': { data: { bySteps: EnergySum[]; byWorkers: EnergySum[] } }
}
