/** How goods are judged: by an inspection's verdict, or in the device's own quality log by their pass rate. */
import { percent } from '../../money'
import type { InspectionResult } from '../states'

export const DEFECT_TYPES = ['破损', '色差', '尺寸不符', '套印不准', '受潮', '其他'] as const

export function verdictOf(ok: number, ng: number): InspectionResult {
  if (!ng) return '合格'
  return ok ? '部分合格' : '不合格'
}

interface Counted {
  total: number
  pass: number
}

/** The pass rate of a record of the quality log, in whole percent. */
export const passRate = ({ total, pass }: Counted) => percent(pass, total)

/** What becomes of the goods of such a record. */
export function resultOf(record: Counted) {
  const rate = passRate(record)
  if (rate >= 100) return '合格'
  return rate >= 95 ? '待复检' : '返工'
}

/** Goods without a batch number are known by the work order that made them. */
export const batchOf = ({ batch_no, source_no }: { batch_no: string; source_no: string }) =>
  `批次 ${batch_no || source_no}`
