/** A planner hands a quantity of one step to some workers. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, type ByNumber, Figure, Newest, Text } from '../../schemas'
import type { WorkOrder } from '../orders/work-orders'
import type { StepDispatchState } from '../states'
import type { PayMode, WorkMode } from '../structure/routings'
import type { Issued } from './material-in-hand'
import type { Worker } from './steps'

export interface StepDispatch {
  no: string
  rt: string
  /** The step's id. Its number, name and pay are those of the day of the dispatch. */
  stepId: number
  seq: number
  stepName: string
  mode: PayMode
  rate: number
  workMode: WorkMode
  line: string
  qty: number
  unit: string
  /** What has been reported for its workers at the step. */
  reported: number
  members: Worker[]
  /** Planned hours and wage. Workers see the wage of their own dispatches only. */
  hours: number
  wage?: number
  /** The work order that takes its pieces, where several fitted. */
  wo?: string
  date: string
  /** The moment at which it was handed out; older ones have only their day. */
  at?: string
  /** The planned start, as YYYY-MM-DD HH:MM. */
  plan: string
  st: StepDispatchState
  by: string
}

export const NewStepDispatch = Adding(
  { newest: Newest },
  Type.Object({
    rt: Text('工艺路线'),
    /** The step's id. */
    step: Type.Optional(Type.Integer({ minimum: 0, title: '工序' })),
    qty: Figure('派工数量'),
    hours: Figure('计划工时'),
    plan: Text('计划开工时间', 20),
    members: Type.Array(Text('人员', 40), { maxItems: 200, title: '人员' }),
    wo: Type.Optional(Text('关联工单')),
  }),
)
export type NewStepDispatch = Static<typeof NewStepDispatch>

/** An unfinished operation of a work order, or a step dispatch, which has its step's `code`. */
export interface Task {
  no: string
  /** The operation's id, where it is one of a work order. */
  op?: number
  prod: string
  step: string
  machine: string
  qty: number
  done: number
  unit: string
  isStarted: boolean
  code?: string
}

/** A work order on which a step's pieces can count. */
export interface StepOrder extends Pick<WorkOrder, 'no' | 'prod'> {
  /** Its plan at the step and what has been reported there, in the step's unit. */
  qty: number
  done: number
  /** The order's unit, where the step's pieces can't be converted to it: they are paid, and don't move the order. */
  apart?: string
  /** What of that is left for somebody to be given: no open dispatch names it. */
  left: number
  /** The caller has a dispatch for it at this step. */
  isOwn?: boolean
  /** What of the step's materials was picked for it and isn't used yet. */
  picked: Issued
  /** Whether its product is made by the step's routing. Of the others, nobody knows. */
  isByRouting: boolean
}

/** Of all there have ever been. The wage is that of those whose wage the caller sees. */
interface StepDispatchTotals {
  count: number
  open: number
  wage: number
  people: number
}

export interface StepDispatchesApi {
  'GET /floor/dispatch/totals': { data: StepDispatchTotals }
  'POST /floor/dispatch/save': { body: NewStepDispatch; data: { no: string } }
  /** What hasn't been reported for its workers goes into the process log. */
  'POST /floor/dispatch/done': { body: ByNumber; data: null }
  'POST /floor/dispatch/withdraw': { body: ByNumber; data: null }
  /** What has been given to the caller. */
  'GET /floor/tasks': { data: Task[] }
  /** `?code=`: those that fit the step, newest first. */
  'GET /floor/step-orders': { data: StepOrder[] }
}
