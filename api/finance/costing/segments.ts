/** A work order runs through the line's segments. Each is reported once, at its end, and inspected before the next. */
import { type Static, Type } from '@sinclair/typebox'
import type { InspectionResult } from '../../equipment/states'
import type { Question } from '../../question'
import { Figure, Filled } from '../../schemas'
import type { CostConfig } from './choices'
import type { Step } from './config'

export const NewSegmentReport = Type.Object({
  wo_no: Filled('工单号'),
  /** The segment's `checkpoint_seq`. */
  op_seq: Type.Integer({ minimum: 0, maximum: 10_000, title: '工序号' }),
  good_qty: Figure('合格件数'),
  bad_qty: Figure('不良数量'),
  run_hours: Type.Number({ minimum: 0, maximum: 100_000, title: '开机时长' }),
  man_count: Type.Number({ minimum: 0, maximum: 10_000, title: '实际人数' }),
  meters: Type.Optional(Figure('走料米数')),
  confirmed: Type.Optional(Type.Boolean()),
})
export type NewSegmentReport = Static<typeof NewSegmentReport>

export interface SegmentReport extends Required<Omit<NewSegmentReport, 'wo_no' | 'op_seq' | 'confirmed'>> {
  seg_no: number
  /** The id of the inspection order for its good pieces. */
  inspection?: number
  qc_status: InspectionResult
  /** The pieces that wait beside the line: the good ones, and after the inspection those that passed. */
  line_qty: number
  by: number
  at: string
}

export interface Segment {
  seg_no: number
  seg_name: string
  steps: Step[]
  checkpoint_name: string
  /** The reporting step's place in the whole line, from 1. */
  checkpoint_seq: number
  done: boolean
  qc_status?: InspectionResult
  /** It is the first segment, or the output of the one before has been released. */
  can_start: boolean
  good_qty: number
  bad_qty: number
  line_qty: number
}

export interface SegmentCost {
  seg_no: number
  hours: number
  /** From the segment's report, from the hours booked on the work order's operations, or estimated by the speeds. */
  hours_src: 'report' | 'booked' | 'est'
  material: number
  labor: number
  energy: number
  total: number
  unit: number
}

export interface Flow {
  wo: { wo_no: string; product: string; qty: number; unit: string }
  segs: Segment[]
  step_count: number
  checkpoint_count: number
  /** The log's number of the newest report, where the caller may take it back. */
  undo?: string
}

export interface FlowCosts {
  material_total: number
  labor_total: number
  energy_total: number
  /** The work order's share at the last recalculation. It is part of `total`. */
  overhead_total: number
  mat_pct: number
  lab_pct: number
  en_pct: number
  total: number
  unit_cost: number
  cfg: Pick<CostConfig, 'cost_method' | 'alloc_base' | 'meter_unit' | 'energy_price'>
  segs: SegmentCost[]
}

export interface SegmentsApi {
  /** Both take `?wo_no=`. */
  'GET /prod/op/list': { data: Flow }
  'GET /prod/op/cost': { data: FlowCosts }
  'POST /prod/seg/report': {
    body: NewSegmentReport
    /** The cost is only for who may see prices. */
    data: Question | { meters: number; kwh: number; seg_cost?: number }
  }
}
