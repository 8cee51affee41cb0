import { sum } from '../../../api/money'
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

/** The pieces that the back end has counted, and those of this device's log. */
export function checkedPieces(counted = { total: 0, pass: 0 }) {
  const all = [counted, ...QUALITY_LOG]
  return { total: sum(all, ({ total }) => total), pass: sum(all, ({ pass }) => pass) }
}
