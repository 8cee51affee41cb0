/** A worker reports pieces on an operation of a work order, and a manager confirms them. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Filled, OneOf, Text } from '../../schemas'
import type { Operation, WorkOrder } from '../orders/work-orders'
import type { ReportState } from '../states'
import type { ProcessLog } from '../structure/process-logs'
import { WorkedHours } from './steps'

export const NewReport = Type.Object({
  wo_no: Filled('工单号'),
  /** The operation's id, where the screen has chosen one. */
  op_id: Type.Optional(Type.Integer({ minimum: 0, title: '工序' })),
  /** 0 when only the operation's name is known. */
  op_seq: Type.Integer({ minimum: 0, maximum: 10_000, title: '工序号' }),
  op_name: Text('工序'),
  machine: Type.Optional(Text('机台')),
  good_qty: Figure('完成数量'),
  bad_qty: Figure('不良数'),
  remark: Text('备注', 200),
  hours: WorkedHours,
  /** In which its form has counted: the step's. Without it, the work order's. */
  unit: Type.Optional(Text('单位', 20)),
})
export type NewReport = Static<typeof NewReport>

export interface Report extends Required<Omit<NewReport, 'op_id' | 'hours'>> {
  id: number
  user_name: string
  /** The day and the time of day. */
  wd: string
  hm: string
  status: ReportState
}

/** Once it is confirmed, its good pieces are those that no earlier report holds, and `among` tells what was entered. */
export interface ListedReport extends Report, Pick<ProcessLog, 'among'> {
  /** How many pieces the operation was planned with, and the hours that were typed. */
  plan?: number
  hours?: number
  /** What it earns once it is confirmed, for whoever may know that. */
  wage?: number
  /** Why its figures may be mistyped, though its worker has said that they are right. */
  doubt?: string
  /** It waits, and is the caller's own. */
  mayWithdraw?: boolean
  /** Its entry in the log of work, where the caller may take that back. */
  log?: Pick<
    ProcessLog,
    'no' | 'wo' | 'order' | 'by' | 'worker' | 'step' | 'mode' | 'qty' | 'unit' | 'among' | 'road' | 'date'
  >
}

/** A manager's word on something that waits. */
export const Decision = Type.Object({ id: Type.Integer(), action: OneOf('操作', ['pass', 'reject']) })
export type Decision = Static<typeof Decision>

/** What the reporting screen shows of a work order. */
export interface Reportable extends Pick<WorkOrder, 'no' | 'prod' | 'unit'> {
  /** They count in the unit of their step. `isMine` marks the caller's own that are still open. */
  ops: (Pick<Operation, 'id' | 'seq' | 'name' | 'machine' | 'qty' | 'done'> & {
    unit: string
    isMine?: true
    /** Who is responsible for it, if anybody. */
    owner?: string
    isDone?: true
    /** It is paid by the hour, and nobody has said how long it should take. */
    asksForHours?: true
  })[]
}

export interface ReportsApi {
  /** The newest work orders, as many as `?newest` says, and those that aren't finished. */
  'GET /prodreport/orders': { data: { orders: Reportable[]; more: boolean } }
  'POST /prodreport/save': { body: NewReport; data: null }
  /** `?pending=1`: those that wait for the caller, oldest first. Otherwise the caller's own of today, newest first. */
  'GET /prodreport/list': { data: { list: ListedReport[] } }
  /** Its worker has mistyped a report that still waits. */
  'POST /prodreport/withdraw': { body: ById; data: null }
  /** `isKnown`: the manager has said that all of it was reported elsewhere, so it pays nothing more. */
  'POST /prodreport/confirm': {
    body: Decision
    data: Pick<Report, 'status'> & { isKnown?: boolean }
  }
}
