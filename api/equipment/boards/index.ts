/** The energy board and the OEE board: what production has reported, and what was entered beside it by hand. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Filled, Text } from '../../schemas'
import type { Amount } from '../../warehouse/units'

export const NewReading = Type.Object({
  area: Text('区域', 40),
  kwh: Figure('用电量'),
  cost: Figure('电费'),
  note: Text('备注', 200),
})
export interface MeterReading extends Static<typeof NewReading> {
  id: number
  date: string
  /** The user who entered it; missing in older readings. */
  filedBy?: number
}

export interface EnergyBoard {
  days: number
  /** Yuan for a kWh. */
  price: number
  total: {
    month_kwh: number
    month_cost: number
    /** The change of the cost in per cent, against the same days of the month before. */
    mom: number
    kwh: number
    cost: number
    /** For one of the output; 0 where that is nothing, or of several measures. */
    per_pcs: number
    run_h: number
    output: Amount[]
  }
  /** The largest first. */
  by_op: { op: string; kwh: number; cost: number }[]
  /** Oldest first. */
  trend: { d: string; kwh: number }[]
  /** Those that somebody has read in the last months. */
  meters: string[]
  /** Newest first. */
  manual: (Pick<MeterReading, 'id' | 'date' | 'area' | 'kwh' | 'cost'> & { mayUndo: boolean })[]
}

export const NewMachineDay = Type.Object({
  machine: Text('设备', 40),
  plan_min: Figure('计划时间'),
  down_min: Figure('停机时间'),
  output: Figure('产量'),
  good: Figure('良品'),
  unit: Filled('计量单位', 10),
})
/** A downtime record: one machine's planned time, downtime and output on one day. */
export interface MachineDay extends Static<typeof NewMachineDay> {
  id: number
  date: string
  /** The user who entered it; missing in older records. */
  filedBy?: number
}

/** The factors and the OEE are percentages. */
export interface OeeFigures {
  oee: number
  avail: number
  perf: number
  qual: number
  run_h: number
  plan_h: number
  output: Amount[]
  good: Amount[]
  bad: Amount[]
  /** False where time was run but no cycle time is known for any of it. The performance then counts as 100. */
  rated: boolean
}

export interface OeeBoard {
  days: number
  total: OeeFigures
  items: ({ op_name: string; machine: string } & OeeFigures)[]
  /** Oldest first. */
  trend: { d: string; out: Amount[]; qual: number }[]
  /** Newest first. */
  manual: Pick<
    MachineDay,
    'id' | 'date' | 'machine' | 'plan_min' | 'down_min' | 'output' | 'unit' | 'filedBy'
  >[]
}

export interface BoardsApi {
  /** `?days=`: today and the days before it. */
  'GET /energy/board': { data: EnergyBoard }
  'POST /energy/save': { body: Static<typeof NewReading>; data: null }
  /** Takes back a mistyped reading of one's own. */
  'POST /energy/undo': { body: ById; data: null }
  /** `?days=`: today and the days before it. */
  'GET /oee/board': { data: OeeBoard }
  'POST /oee/save': { body: Static<typeof NewMachineDay>; data: null }
  /** Takes back a mistyped downtime record. */
  'POST /oee/undo': { body: ById; data: null }
}
