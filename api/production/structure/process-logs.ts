/** The log of what was completed at each step, with its wage. Reports are only ever added. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, Text } from '../../schemas'
import type { Stamps } from '../../lists'
import type { WorkOrder } from '../orders/work-orders'
import type { PayMode } from './routings'

declare module '../../lists' {
  interface Lists {
    /** Read by `windowOf`: `of` is the work order, `during` goes by the date. */
    procLogs: ProcessLog
  }
}

export interface ProcessLog {
  no: string
  /** The routing's code. */
  rt: string
  /** The number of a work order or of a line dispatch, or "—". */
  wo: string
  /** The step's number, name and pay as they were at the time of the report. */
  seq: number
  step: string
  mode: PayMode
  rate: number
  qty: number
  unit: string
  wage: number
  /** The good output. */
  out?: number
  date: string
  /** Whose work it was. */
  by: string
  /** That worker's id, which tells namesakes apart. None where a supervisor typed the name. */
  worker?: string
  /** The user who sent the report. */
  filedBy: number
}

export interface ProcessSummary {
  all: Reported
  today: Reported
  /** Steps of the same number and name share a row, whatever their routing. The latest reported comes first. */
  steps: ({ seq: number; step: string; qty: number; unit: string; wage: number } & Pick<Stamps, 'demo'>)[]
  people: ({ by: string } & Reported)[]
}

interface Reported {
  reports: number
  wage: number
}

export const StepReport = Type.Object({
  rt: Filled('工艺路线'),
  seq: Type.Integer({ minimum: 1, title: '工序' }),
  qty: Figure('完成数量'),
  wo: Text('关联工单'),
  by: Text('报工人', 40),
})
export type StepReport = Static<typeof StepReport>

/** What a report used of one input, and how much of that the line-side store held. */
export interface Consumed {
  name: string
  unit: string
  used: number
  taken: number
}

export interface ProcessLogsApi {
  'POST /proc/report': { body: StepReport; data: { log: ProcessLog; consumed: Consumed[] } }
  'GET /proc/summary': { data: ProcessSummary }
  /** What a report or a line may be tied to: every unfinished work order and the latest others, newest first. */
  'GET /proc/work-orders': { data: (Pick<WorkOrder, 'no' | 'prod' | 'st'> & Pick<Stamps, 'demo'>)[] }
}
