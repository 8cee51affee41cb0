import type { Tried } from '../../../api/warehouse/units'
import { keep } from '../../shell/storage/lists'

export interface QualityRecord {
  no: number
  batch: string
  product: string
  /** The code of an order of the planner's own schedule, or empty. */
  oid: string
  total: number
  pass: number
  fail: number
  note: string
  date: string
}

/** The quality log, newest first. Like the planner's schedule, it stays on this device. */
export const QUALITY_LOG = keep<QualityRecord>('ly_qc_v1', { key: 'no' })

/** What the back end has counted, and what stands in this device's log. */
export const checkedEver = (counted: readonly Tried[] = []): Tried[] => [
  ...counted,
  ...QUALITY_LOG.map(({ total: all, pass: good }) => ({ unit: '件', all, good, reports: 1 })),
]
