import { type Static, Type } from '@sinclair/typebox'
import type { Status } from '../approval/documents/record'
import type { PayMode } from '../production/structure/routings'
import type { SubjectCode } from '../finance/ledger/subjects'
import { Adding, type Editing, Filled, OneOf, Text } from '../schemas'
import type { AutoPay, FigureKey, Figures, Named, Reckoned } from './pay-rules'
import type { PayslipState } from './states'

export interface Payslip extends Reckoned {
  /** The employee number. */
  no: string
  name: string
  dept: string
  pos: string
  month: string
  st: PayslipState
  paidAt: string
  confirmAt: string
  note: string
  /** The account to which it was booked as it was paid. */
  subject?: SubjectCode
  /** The part of its other deductions that has paid back what the employee owed. */
  repaid?: number
}

/** A department's pay as it was submitted for approval. Its document has the same number. */
export interface Calculation {
  no: string
  month: string
  /** A department, or 全部部门. */
  dept: string
  by: string
  st: Status
}

export interface PaySheet {
  month: string
  /** The months that can be chosen, newest first. */
  months: string[]
  /**
   * `payable` tells that the slip stands as a passed calculation has it, and `why` for what reason it has to be submitted
   * by itself, beside its department's calculation. `outdated` tells which typed figures hide what the month's work has
   * brought since, and `since` what has changed in months that are paid. The caller doesn't pay or change one that is `own`.
   */
  slips: (Payslip & { payable: boolean; why?: string; outdated?: string; since: string; own: boolean })[]
  /** Newest first, each with how far its document has come and why it was rejected. */
  calcs: (Calculation & { cur: number; nodes: number; op: string })[]
  hasFlow: boolean
  /** The month before this one, where nobody has been paid for it yet. */
  late?: string
}

export interface PayChange {
  id: number
  no: string
  month: string
  at: string
  by: string
  changes: { k: FigureKey; from: number; to: number }[]
}

/** What somebody has earned at a step, at the same price. */
interface StepWages {
  /** Empty where no routing knows the work. */
  prod: string
  step: string
  mode: PayMode
  /** Yuan for one unit, or for an hour. */
  rate: number
  unit: string
  qty: number
  wage: number
}

export interface MyPay {
  month: string
  months: string[]
  /** Its figures are told once it is paid. */
  slip?: Payslip
  isWaiting: boolean
  /** The month's reported work. `others` lead from its wages to what the slip has `paid` for pieces. */
  pieces?: {
    made: StepWages[]
    wages: number
    others: { why: string; amount: number }[]
    /** None where the slip pays a salary, or isn't paid yet. */
    paid?: number
  }
  /** The last three paid months up to this one, oldest first. */
  recent: { month: string; net: number }[]
}

const month = Filled('月份', 7)
/** A department, or 全部部门. */
const dept = Filled('部门', 50)
const no = Filled('工号', 20)
const Yuan = (title: string) => Type.Number({ minimum: -1e8, maximum: 1e8, title })

export const OfMonth = Type.Object({ month })
export const OfDept = Type.Object({ month, dept })
export const OfSlip = Type.Object({ month, no })
/** What the slips come to that the user pays, confirms or adjusts, as they saw it. */
const seen = { net: Yuan('实发') }
export const Payment = Adding(seen, Type.Object({ month, no: Type.Optional(no) }))
export const Receipt = Adding(seen, OfMonth)
/** With `nos`, only these employees' slips, whatever their department, as after a correction. */
export const Submission = Type.Object({
  month,
  dept,
  nos: Type.Optional(Type.Array(no, { minItems: 1, maxItems: 10_000, title: '员工' })),
  note: Text('核算说明', 500),
})
export const SlipFields = Type.Object({
  base: Yuan('基本工资'),
  ot: Yuan('加班费'),
  perf: Yuan('绩效奖金'),
  bonus: Yuan('其他奖励'),
  ins: Yuan('社保'),
  fund: Yuan('公积金'),
  tax: Yuan('个税'),
  deduct: Yuan('其他扣款'),
  note: Text('备注', 200),
})
export const Adjustment = Adding(
  seen,
  Type.Object({
    month,
    dept,
    field: OneOf('调整类型', ['bonus', 'deduct']),
    amount: Yuan('金额'),
    note: Text('备注', 200),
  }),
)

interface Counted {
  count: number
}

/** Each GET takes `?month=`, and means this month without it. */
export interface PayrollApi {
  'GET /hr/pay/sheet': { data: PaySheet }
  /** What attendance and reported work come to, by employee number. */
  'GET /hr/pay/basis': { data: (AutoPay & { no: string })[] }
  /** `?no=` */
  'GET /hr/pay/slip': { data: Payslip }
  /**
   * `?no=&base=&bonus=&deduct=`: what the month's facts come to now, with these rewards and deductions. `base` counts for
   * who has no salary on record.
   */
  'GET /hr/pay/reckoned': { data: Figures }
  /** `?no=`: the changes of all months, newest first. */
  'GET /hr/pay/log': { data: { name: string; dept: string; entries: PayChange[] } }
  'GET /hr/pay/mine': { data: MyPay }
  /** Adds the flow of salary calculations where it is missing. */
  'POST /hr/pay/flow': { data: null }
  /** Takes back what was typed over the month's work, and names those whose work is worth a look. */
  'POST /hr/pay/auto': { body: Static<typeof OfDept>; data: Counted & Partial<Named> }
  'POST /hr/pay/submit': {
    body: Static<typeof Submission>
    data: Counted & { no: string; dept: string; gross: number; cut: number; net: number; chain: string[] }
  }
  'POST /hr/pay/tax': { body: Static<typeof OfMonth>; data: Counted & { change: number } }
  'POST /hr/pay/edit': {
    body: Editing<Static<typeof OfSlip>, Static<typeof SlipFields>>
    data: { net: number }
  }
  /** `less` names those whose pay was too low for the whole deduction, with what was taken. */
  'POST /hr/pay/batch': {
    body: Static<typeof Adjustment>
    data: Counted & { less: { name: string; amount: number }[] }
  }
  /** Pays one slip, or without `no` all that are payable. */
  'POST /hr/pay/pay': { body: Static<typeof Payment>; data: Counted }
  'POST /hr/pay/revoke': { body: Static<typeof OfSlip>; data: null }
  'POST /hr/pay/confirm': { body: Static<typeof Receipt>; data: null }
}
