/** What each state of production's records means. Whoever adds one is led here by the compiler. */
type Tone = 'green' | 'blue' | 'amber' | 'red' | 'gray'

/**
 * What a state of some work means, and to which one it changes when something happens. Where that names none, the work keeps its
 * state: a report on a paused order wouldn't start it again.
 */
export type Work<State> = {
  tone: Tone
  begun?: true
  /** Once somebody has worked on it, or taken material for it. */
  begins?: State
  /** Once all that was done on it turns out to be a mistake. */
  unbegun?: State
} & (
  | {
      /** There is work left to do on it. */
      open: true
      /** Once nothing is left to do. */
      ends: State
      reopens?: undefined
    }
  | {
      open?: undefined
      ends?: undefined
      /** Once something turns out to be missing. */
      reopens: State
    }
)

/** The state that follows when this happens: `after(WORK_ORDER_STATES, order.st, 'ends')`. */
export const after = <State extends string | number>(
  states: Record<State, Work<State>>,
  state: State,
  event: 'begins' | 'unbegun' | 'ends' | 'reopens',
): State => states[state][event] ?? state

export type WorkOrderState = '待开工' | '生产中' | '已完工'
export const WORK_ORDER_STATES: Record<WorkOrderState, Work<WorkOrderState>> = {
  待开工: { tone: 'amber', open: true, begins: '生产中', ends: '已完工' },
  生产中: { tone: 'blue', open: true, begun: true, unbegun: '待开工', ends: '已完工' },
  已完工: { tone: 'green', begun: true, reopens: '生产中' },
}

export type OperationState = '待开始' | '进行中' | '已完成'
export const OPERATION_STATES: Record<OperationState, Work<OperationState>> = {
  待开始: { tone: 'gray', open: true, begins: '进行中', ends: '已完成' },
  进行中: { tone: 'blue', open: true, begun: true, unbegun: '待开始', ends: '已完成' },
  已完成: { tone: 'green', begun: true, reopens: '待开始' },
}

export type StepDispatchState = '待开工' | '进行中' | '已完成'
export const STEP_DISPATCH_STATES: Record<StepDispatchState, Work<StepDispatchState>> = {
  待开工: { tone: 'amber', open: true, begins: '进行中', ends: '已完成' },
  进行中: { tone: 'blue', open: true, begun: true, unbegun: '待开工', ends: '已完成' },
  已完成: { tone: 'green', begun: true, reopens: '进行中' },
}

export type LineDispatchState = '生产中' | '已完工'
export const LINE_DISPATCH_STATES: Record<LineDispatchState, Work<LineDispatchState>> = {
  生产中: { tone: 'blue', open: true, begun: true, ends: '已完工' },
  已完工: { tone: 'green', begun: true, reopens: '生产中' },
}

export type LineState = '运行' | '待机' | '停机维护'
interface LineMeaning {
  tone: Tone
  runs?: true
  /** Somebody has to start it again. */
  stopped?: true
}
export const LINE_STATES: Record<LineState, LineMeaning> = {
  运行: { tone: 'blue', runs: true },
  待机: { tone: 'gray' },
  停机维护: { tone: 'red', stopped: true },
}

interface Request {
  tone: Tone
  /** A storekeeper or a manager has to settle it. */
  waiting?: true
  /** They have turned it down, or it was a mistake, so it counts for nothing. */
  refused?: true
}

export type PickState = '待发料' | '已发料' | '已退回'
export const PICK_STATES: Record<PickState, Request> = {
  待发料: { tone: 'amber', waiting: true },
  已发料: { tone: 'green' },
  已退回: { tone: 'red', refused: true },
}

export type ReportState = '待确认' | '已确认' | '已驳回' | '已撤回'
export const REPORT_STATES: Record<ReportState, Request> = {
  待确认: { tone: 'amber', waiting: true },
  已确认: { tone: 'green' },
  已驳回: { tone: 'red', refused: true },
  已撤回: { tone: 'gray', refused: true },
}

export type FieldRecordState = '待处理' | '已完成' | '已记录' | '已驳回'
export const FIELD_RECORD_STATES: Record<FieldRecordState, Request> = {
  待处理: { tone: 'amber', waiting: true },
  已完成: { tone: 'green' },
  已记录: { tone: 'green' },
  已驳回: { tone: 'red', refused: true },
}

export type LotState = '正常' | '临期' | '过期' | '已处置'
export const LOT_STATES: Record<LotState, { tone: Tone; unusual?: true; waiting?: true }> = {
  正常: { tone: 'green' },
  临期: { tone: 'amber', unusual: true, waiting: true },
  过期: { tone: 'red', unusual: true, waiting: true },
  已处置: { tone: 'red', unusual: true },
}

export type AssemblyState = '已入库' | '工序领用'
export const ASSEMBLY_STATES: Record<AssemblyState, { tone: Tone; made?: true }> = {
  已入库: { tone: 'green', made: true },
  工序领用: { tone: 'blue' },
}

export type ShiftState = '在岗' | '待上报' | '已下工'
export const SHIFT_STATES: Record<ShiftState, { tone: Tone; open?: true }> = {
  在岗: { tone: 'green', open: true },
  待上报: { tone: 'amber', open: true },
  已下工: { tone: 'gray' },
}
