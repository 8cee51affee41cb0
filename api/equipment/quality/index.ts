/** Inspection orders, manual samplings, and the board that adds both up. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, OneOf, Text } from '../../schemas'
import type { Amount, Tried } from '../../warehouse/units'
import type { InspectionResult } from '../states'
import { DEFECT_TYPES } from './rules'

export interface InspectionOrder extends Pick<Findings, 'id' | 'note'> {
  qc_no: string
  mat_name: string
  sku: string
  unit: string
  result: InspectionResult
  /** Incoming goods, semi-finished goods, finished work, or what a customer has sent back. */
  source_type: 'purchase' | 'semi' | 'finish' | 'return'
  source_no: string
  /** The day on which it was raised. */
  idt: string
  batch_no: string
  qty: number
  ok_qty: number
  ng_qty: number
  defect_type: string
  inspector: string
  /** When the inspection was completed. */
  hat: string
}

export const Findings = Type.Object({
  id: Type.Integer({ title: '检验单' }),
  ok_qty: Text('合格数量', 20),
  ng_qty: Text('不合格数量', 20),
  defect_type: OneOf('缺陷类型', ['', ...DEFECT_TYPES]),
  note: Text('备注', 500),
})
export type Findings = Static<typeof Findings>

const Pieces = (title: string) => Type.Integer({ minimum: 0, maximum: 1e9, title })

export const NewSampling = Type.Object({
  batch: Text('批次号', 50),
  product: Text('产品'),
  checked: Pieces('抽检数'),
  defects: Pieces('不良数'),
  defect_type: Text('不良类型', 50),
  note: Text('备注', 500),
})
export type NewSampling = Static<typeof NewSampling>

/**
 * How much was inspected, and how much of it was bad, over all units: 3 pieces and 2 kilograms count as 5. Rates are percentages
 * with one decimal, and 0 where nothing was inspected.
 */
interface Rates {
  rate: number
  checked: number
  ok: number
  ng: number
  ng_rate: number
}

export interface QualityBoard {
  days: number
  total: Rates & { batches: number; checkedOf: Amount[]; okOf: Amount[]; ngOf: Amount[] }
  /** The pass rate that production has reported; none without a report. */
  prod: { rate?: number }
  /** The most pieces first. `cnt` is how often the type was found. */
  defects: { type: string; qty: number; amounts: Amount[]; cnt: number }[]
  /** Oldest first. */
  trend: { d: string; checked: Amount[]; rate: number }[]
  recent: {
    mat: string
    sku: string
    d: string
    batch: string
    defect: string
    by: string
    ok: number
    qty: number
    ng: number
    result: string
  }[]
  manual: {
    id: number
    date: string
    batch: string
    product: string
    checked: number
    defects: number
    mayUndo: boolean
  }[]
}

export interface InspectionsApi {
  /** Newest first; `?result=` filters, `?limit=` asks for more than 200. */
  'GET /qc/insp/list': { data: { list: InspectionOrder[]; more: boolean } }
  'GET /qc/insp/stats': {
    data: {
      pending: number
      passed: number
      rejected: number
      month: { rate: number; checked: number }
      /** All that was ever inspected or sampled. */
      ever: Tried[]
    }
  }
  'POST /qc/insp/submit': { body: Findings; data: { result: InspectionResult } }
  /** Takes back mistyped findings of one's own, so that the order waits again. */
  'POST /qc/insp/undo': { body: ById; data: null }
}

export interface QualityBoardApi {
  /** `?days=30`, or `?month=2026-03` */
  'GET /aiqc/board': { data: QualityBoard }
  'POST /aiqc/save': { body: NewSampling; data: null }
  /** Takes back a mistyped sampling of one's own. */
  'POST /aiqc/undo': { body: ById; data: null }
}

export interface QualityApi extends InspectionsApi, QualityBoardApi {}
