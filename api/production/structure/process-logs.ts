/** The log of what was completed at each step, with its wage. Reports are only ever added. */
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
  /** The user who sent the report. */
  filedBy: number
}

/** All reports of one routing step together. */
export interface StepWages {
  rt: string
  seq: number
  wage: number
}

export interface ProcessLogsApi {
  'GET /proc/wages': { data: StepWages[] }
}
