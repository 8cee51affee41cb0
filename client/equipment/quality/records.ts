import type { Inspected } from '../../../api/equipment/quality'
import { sum } from '../../../api/money'
import { together } from '../../../api/warehouse/units'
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
export function checkedEver(counted: Inspected = { total: 0, pass: 0, amounts: [] }): Inspected {
  const all = [counted, ...QUALITY_LOG]
  const logged = QUALITY_LOG.map(({ total }) => ({ qty: total, unit: '件' }))
  return {
    total: sum(all, ({ total }) => total),
    pass: sum(all, ({ pass }) => pass),
    amounts: together([...counted.amounts, ...logged]),
  }
}
